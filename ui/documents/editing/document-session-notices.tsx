/*
 * Turns the session's state into up to two alert rows and a question. The error row chooses its
 * text and buttons by whether the file is missing and whether the newest revision is the stored
 * one; the other row lets the user choose between two texts. Saving goes out through onSave, while
 * discarding and both answers about the replaced text go straight to the session. Discarding waits
 * until the dialog is confirmed.
 */
import { useState, type MouseEvent, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { Failure } from '#shared/coded-error.ts';
import { Button } from '../../kit/controls/button.tsx';
import { ConfirmDialog } from '../../kit/overlays/confirm-dialog.tsx';
import type { DocumentEditingSession } from './document-editing-session.ts';
import { EditorSaveButton } from './editor-save-button.tsx';
import { formatDocumentSessionError } from './format-document-session-error.ts';
import { useDocumentSessionState } from './use-document-session-state.ts';

/**
 * What the user has to know of their text: that it is not saved, or that another one has taken its place. It stands
 * below the document, so that nothing moves while they type.
 */
export function DocumentSessionNotices({
  session,
  onSave,
  remakeFailure,
}: {
  readonly session: DocumentEditingSession;
  readonly onSave: () => void;
  /** Why a file that has vanished could not be made anew. */
  readonly remakeFailure: Failure | null;
}): ReactNode {
  const { t } = useLocalization();
  const { error, isFileMissing, hasReplacedText, ...state } = useDocumentSessionState(session);
  // Two equal revisions, also two nulls, mean that nothing is unsaved. With a missing file, that
  // takes away both the button to save again and the one to discard.
  const hasChanges = state.currentRevision !== state.persistedRevision;
  // Kept apart from the error: a dialog that is open stays when the error goes away meanwhile.
  const [isAsking, setAsking] = useState(false);
  return (
    <>
      {error && (
        <div className="editor-notice editor-inline-error" role="alert">
          <span dir="auto">
            {isFileMissing && remakeFailure === null
              ? t('editor.session.fileMissing')
              : formatDocumentSessionError({ ...error, detail: remakeFailure ?? error.detail }, t)}
          </span>
          {isFileMissing && hasChanges && (
            <Button isCompact onMouseDown={stayInText} onClick={onSave}>
              {t('editor.session.saveAgain')}
            </Button>
          )}
          <EditorSaveButton status="error" manual={false} retryable={!isFileMissing} onSave={onSave} />
          {(hasChanges || !isFileMissing) && (
            <Button isCompact tone="quiet" onClick={() => setAsking(true)}>
              {t('editor.session.discard')}
            </Button>
          )}
        </div>
      )}
      {hasReplacedText && (
        <div className="editor-notice" role="alert">
          <span>{t('editor.session.textReplaced')}</span>
          <Button isCompact onMouseDown={stayInText} onClick={() => session.bringBackReplacedText()}>
            {t('editor.session.bringBackText')}
          </Button>
          <Button
            isCompact
            tone="quiet"
            onMouseDown={stayInText}
            onClick={() => session.dismissReplacedText()}
          >
            {t('editor.session.keepFileText')}
          </Button>
        </div>
      )}
      {isAsking && (
        <ConfirmDialog
          question={t('editor.session.discardQuestion')}
          detail={t('editor.session.discardDetail')}
          confirmLabel={t('editor.session.discard')}
          destructive
          onConfirm={() => {
            // Closed first, so that the question goes away even if discarding throws.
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
  // Stops only the move of the focus that comes with pressing the mouse; the click still follows
  // and runs the button's action.
  event.preventDefault();
}
