/*
 * Connects React to a document editing session and draws the alerts that its state calls for. A
 * session error brings a notice with a save status button and a way to discard, which asks for
 * confirmation first; replaced text brings another, whose buttons call straight back into the
 * session. The two hang on separate fields of the state, so both can stand at once.
 */
import { useState, useSyncExternalStore, type MouseEvent, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import { Button } from '../controls/button.tsx';
import { ConfirmDialog } from '../overlays/confirm-dialog.tsx';
import type { DocumentEditingSession } from './document-editing-session.ts';
import type { DocumentSessionError, DocumentSessionState } from './document-session-types.ts';
import { SaveStatusButton } from './save-status-button.tsx';

/**
 * React compares snapshots by identity, so getState has to return the same object until something
 * has changed; a fresh object on each call would make the component render without end.
 */
export function useDocumentSessionState(session: DocumentEditingSession): DocumentSessionState {
  return useSyncExternalStore(
    (listener) => session.subscribe(listener),
    () => session.getState(),
  );
}

/**
 * What the user has to know of their text: that it is not saved, or that another one has taken its place. It stands
 * below the document, so that nothing moves while they type.
 */
export function DocumentSessionNotices({
  session,
  onSave,
}: {
  readonly session: DocumentEditingSession;
  readonly onSave: () => void;
}): ReactNode {
  const { t } = useLocalization();
  const { error, hasReplacedText } = useDocumentSessionState(session);
  // The dialog hangs on this flag alone, so it stays open even if the error goes away while the
  // question is shown.
  const [isAsking, setAsking] = useState(false);
  return (
    <>
      {error && (
        <div className="editor-notice editor-inline-error" role="alert">
          <span dir="auto">{describeError(error, t)}</span>
          <SaveStatusButton
            status="error"
            manual={false}
            retryable={error.code === 'persistence-failed'}
            onSave={onSave}
          />
          <Button tone="quiet" onClick={() => setAsking(true)}>
            {t('editor.session.discard')}
          </Button>
        </div>
      )}
      {hasReplacedText && (
        <div className="editor-notice" role="alert">
          <span>{t('editor.session.textReplaced')}</span>
          <Button onMouseDown={stayInText} onClick={() => session.bringBackReplacedText()}>
            {t('editor.session.bringBackText')}
          </Button>
          <Button tone="quiet" onMouseDown={stayInText} onClick={() => session.dismissReplacedText()}>
            {t('editor.session.keepFileText')}
          </Button>
        </div>
      )}
      {isAsking && (
        <ConfirmDialog
          question={t('editor.session.discardQuestion')}
          confirmLabel={t('editor.session.discard')}
          destructive
          onConfirm={() => {
            // The dialog is closed first, so it goes away even when discarding throws.
            setAsking(false);
            session.discardChanges();
          }}
          onCancel={() => setAsking(false)}
        />
      )}
    </>
  );
}

/** The notice goes away with the click, and its button would take the focus along. */
function stayInText(event: MouseEvent): void {
  // Cancelling the mousedown leaves the focus where it was; the click still follows.
  event.preventDefault();
}

/**
 * A missing file ignores the detail. Otherwise a null or empty detail gives the plain message, and
 * the explanation is isolated so that its writing direction cannot reorder the sentence around it.
 */
function describeError({ code, detail }: DocumentSessionError, t: MessageFormatter): string {
  if (code === 'file-missing') return t('editor.session.fileMissing');
  return detail
    ? t('editor.session.saveFailedDetail', { detail: bidiIsolate(explainFailure(detail, t)) })
    : t('editor.session.saveFailed');
}
