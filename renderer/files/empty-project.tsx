/*
 * Fills the place of a document with a title and one button, and leaves the creating itself to the
 * caller.
 */
import { FilePlus } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import { EmptyState } from '#ui/kit/controls/empty-state.tsx';

interface EmptyProjectProps {
  /**
   * Gets the element that carries the click handler, not the one that was hit, so a click on the
   * icon inside the button passes the same element as one on its label.
   */
  readonly onCreateDocument: (button: HTMLElement) => void;
}

/** In place of a document while the project has no files. */
export function EmptyProject({ onCreateDocument }: EmptyProjectProps): ReactNode {
  const { t } = useLocalization();
  return (
    <EmptyState
      title={t('workspace.empty.title')}
      action={
        <Button
          tone="primary"
          leadingIcon={<FilePlus size={14} strokeWidth={1.75} aria-hidden />}
          onClick={({ currentTarget }) => onCreateDocument(currentTarget)}
        >
          {t('workspace.node.newKind.markdown')}
        </Button>
      }
    />
  );
}
