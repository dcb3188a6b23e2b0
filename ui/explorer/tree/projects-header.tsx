/*
 * Draws a header from its props and keeps no state of its own: an optional back button, then the
 * path as an ordered list, then an optional container for the host's actions.
 */
import { ArrowLeft } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { IconButton } from '../../kit/controls/button.tsx';
import './projects-header.css';

export interface BreadcrumbSegment {
  /**
   * A plain string also becomes the title of its list item; any other content gets no title.
   */
  readonly label: ReactNode;
  /** The address of the segment; this header draws it as text without a link. */
  readonly href?: string | undefined;
}

export interface ProjectsHeaderProps {
  /** The outermost place first. */
  readonly pathSegments: readonly BreadcrumbSegment[];
  /**
   * Without it no back button is drawn.
   */
  readonly onBack?: (() => void) | undefined;
  /**
   * Only undefined leaves the container out; null still draws an empty one.
   */
  readonly actionSlot?: ReactNode;
}

export function ProjectsHeader({ pathSegments, onBack, actionSlot }: ProjectsHeaderProps): ReactNode {
  const { t } = useLocalization();
  return (
    <header className="projects-header">
      {onBack && (
        <IconButton
          className="projects-header-back"
          label={t('shared-ui.navigation.back')}
          icon={<ArrowLeft size={15} strokeWidth={1.75} aria-hidden />}
          onClick={onBack}
        />
      )}
      <ol className="projects-header-path">
        {pathSegments.map(({ label }, index) => (
          <li key={index} title={typeof label === 'string' ? label : undefined}>
            {label}
          </li>
        ))}
      </ol>
      {actionSlot !== undefined && <div className="projects-header-actions">{actionSlot}</div>}
    </header>
  );
}
