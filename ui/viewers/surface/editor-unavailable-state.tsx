/*
 * Puts an alert with the caller's message where the document would have been, and offers up to two
 * ways on: trying again, and opening the path outside. Each button appears only if its callback
 * was passed; with neither, the empty state gets no action, not an empty row.
 */
import { FileX } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '../../kit/controls/button.tsx';
import { EmptyState } from '../../kit/controls/empty-state.tsx';

interface EditorUnavailableStateProps {
  readonly message: string;
  readonly documentPath: string;
  /**
   * The click hands over `documentPath` and does not wait for the promise, so its outcome changes
   * nothing here.
   */
  readonly openExternalFile?: ((path: string) => Promise<void>) | undefined;
  /** Where another try may help. */
  readonly onRetry?: () => void;
}

/** In place of a document that can't be shown here; another program may be able to. */
export function EditorUnavailableState({
  message,
  documentPath,
  openExternalFile,
  onRetry,
}: EditorUnavailableStateProps): ReactNode {
  const { t } = useLocalization();
  return (
    <div className="editor-state editor-state--stacked danger" role="alert">
      <EmptyState
        icon={<FileX size={22} strokeWidth={1.75} aria-hidden />}
        title={t('editor.unavailable.title')}
        description={message}
        action={
          (onRetry || openExternalFile) && (
            <>
              {onRetry && <Button onClick={onRetry}>{t('common.action.retry')}</Button>}
              {openExternalFile && (
                <Button data-mv-interaction="navigation" onClick={() => void openExternalFile(documentPath)}>
                  {t('editor.openDefaultApp')}
                </Button>
              )}
            </>
          )
        }
      />
    </div>
  );
}
