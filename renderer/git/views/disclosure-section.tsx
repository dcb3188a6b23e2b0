import { ChevronDown } from 'lucide-react';
import { useId, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import './disclosure-section.css';

interface GitLocalSectionProps {
  readonly title: string;
  readonly count?: number | undefined;
  /** What the count says in words. */
  readonly context?: string | undefined;
  /** Stands at the end of the header. */
  readonly action?: ReactNode;
  readonly expanded: boolean;
  readonly onToggle: () => void;
  readonly children: ReactNode;
}

/** A list below a header that opens and closes it. */
export function GitLocalSection({
  title,
  count,
  context,
  action,
  expanded,
  onToggle,
  children,
}: GitLocalSectionProps): ReactNode {
  const { formatNumber } = useLocalization();
  const bodyId = useId();
  return (
    <>
      <div className="git-section-header">
        <h3>
          <button
            type="button"
            aria-expanded={expanded}
            aria-controls={bodyId}
            title={context}
            onClick={onToggle}
          >
            <ChevronDown className="git-section-chevron" size={12} strokeWidth={1.75} aria-hidden />
            {title}
            {count !== undefined && <span className="git-section-count">{formatNumber(count)}</span>}
          </button>
        </h3>
        {action}
      </div>
      <div id={bodyId} className="git-section-body" inert={!expanded} aria-hidden={!expanded || undefined}>
        {children}
      </div>
    </>
  );
}
