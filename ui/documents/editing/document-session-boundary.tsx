/*
 * Shows editors around the text of a document, and an empty busy element while that text cannot be
 * had. The outer component asks for the text and hands it down by context; the inner one registers
 * a view through which the session can finish a composition and switch input off and on. Key,
 * notice and button share one save function, which turns to the session or, when the file is
 * missing, to the document.
 */
import {
  useEffect,
  useLayoutEffect,
  useReducer,
  useRef,
  useState,
  type KeyboardEvent,
  type ReactNode,
} from 'react';
import { failureOf, type Failure } from '#shared/coded-error.ts';
import type { OpenDocument } from '../open-document.ts';
import { EditedTextProvider } from '../open-document-context.tsx';
import type { DocumentEditingSession } from './document-editing-session.ts';
import './document-session-boundary.css';
import { DocumentSessionNotices } from './document-session-notices.tsx';
import type { EditorSaveMode } from './document-session-types.ts';
import { EarlyInput } from './early-input.ts';
import { EditorSaveButton } from './editor-save-button.tsx';
import { useDocumentSessionState } from './use-document-session-state.ts';

interface DocumentSessionBoundaryProps {
  readonly document: OpenDocument;
  readonly saveMode: EditorSaveMode;
  /**
   * Even when true, the button is hidden while the status is `error`.
   */
  readonly showSaveStatus?: boolean;
  readonly children: ReactNode;
}

const ASK_AGAIN_MS = 250;

/**
 * Connects the editors inside with the text of the document, which stays open when they leave. While the document is
 * being moved or closed there are none.
 */
export function DocumentSessionBoundary({
  document,
  children,
  ...saving
}: DocumentSessionBoundaryProps): ReactNode {
  // The count itself is not read; changing it forces a render, which calls `document.edit()`
  // again.
  const [, askAgain] = useReducer((count: number) => count + 1, 0);
  const text = document.edit();
  const isBusy = text === null;
  useEffect(() => {
    // The effect depends on the boolean alone, so renders that are still busy keep the same timer.
    // A text that is back after 600 ms is picked up by the third tick, at 750 ms.
    if (!isBusy) return;
    const timer = setInterval(askAgain, ASK_AGAIN_MS);
    return () => clearInterval(timer);
  }, [isBusy]);
  return text ? (
    <EditedTextProvider value={text}>
      <EditedDocument session={text.session} onSaveAgain={() => document.saveAgain()} {...saving}>
        {children}
      </EditedDocument>
    </EditedTextProvider>
  ) : (
    <div className="editor-document-session-boundary" aria-busy="true" />
  );
}

function EditedDocument({
  session,
  onSaveAgain,
  saveMode,
  showSaveStatus = false,
  children,
}: Omit<DocumentSessionBoundaryProps, 'document'> & {
  readonly session: DocumentEditingSession;
  readonly onSaveAgain: () => Promise<void>;
}): ReactNode {
  const { status } = useDocumentSessionState(session);
  const element = useRef<HTMLDivElement>(null);
  // A ref, since `prepare` needs the value of the moment and no render depends on it.
  const isComposing = useRef(false);
  const earlyInput = useRef<EarlyInput | null>(null);
  // The cleanup reads the ref when it runs, so it finds an instance that was created after the
  // first render.
  useEffect(() => () => earlyInput.current?.forget(), []);
  useLayoutEffect(() => session.setSaveMode(saveMode), [session, saveMode]);

  // React runs what `registerView` returns as the cleanup, when the session changes or the
  // component leaves.
  useLayoutEffect(
    () =>
      session.registerView({
        prepare() {
          const focused = document.activeElement;
          if (isComposing.current && focused instanceof HTMLElement && element.current?.contains(focused)) {
            focused.blur(); // takes over what is being composed
          }
          // Losing the focus can fire `compositionend`, which clears the flag. If it is still set,
          // the error stops the caller before unfinished text is left behind.
          if (isComposing.current) {
            throw new Error('Finish the current text composition before closing this document.');
          }
        },
        setInputEnabled(enabled) {
          const boundary = element.current;
          if (!boundary) return;
          earlyInput.current ??= new EarlyInput(boundary);
          // The order matters: `inert` takes the focus out of the boundary, so `begin` comes
          // before it is set and `end` after it is lifted.
          if (!enabled) earlyInput.current.begin();
          boundary.inert = !enabled;
          if (enabled) earlyInput.current.end();
        },
      }),
    [session],
  );

  const [remakeFailure, setRemakeFailure] = useState<Failure | null>(null);
  const save = () => {
    setRemakeFailure(null);
    // Read at the moment of saving, not from the last render.
    if (session.getState().isFileMissing) {
      onSaveAgain().catch((failure: unknown) => setRemakeFailure(failureOf(failure)));
      return;
    }
    session.requestSave().catch((failure: unknown) => {
      console.warn('Document Session manual save failed:', failure); // its state shows it
    });
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // With Caps Lock on the key arrives as `S`, hence the lower case.
    const isSave = event.key.toLowerCase() === 's' && (event.ctrlKey || event.metaKey);
    // AltGr can report Ctrl and Alt together, and such a key types a character.
    if (!isSave || event.altKey || event.shiftKey) return;
    // Keeps the browser from opening its own save dialog.
    event.preventDefault();
    save();
  };
  // The capture handlers run before those of the editors inside, so an editor that stops an event
  // cannot hide it from here.
  return (
    <div
      ref={element}
      className="editor-document-session-boundary"
      role="presentation"
      onKeyDownCapture={onKeyDown}
      onCompositionStartCapture={() => void (isComposing.current = true)}
      onCompositionEndCapture={() => void (isComposing.current = false)}
    >
      {children}
      <DocumentSessionNotices session={session} onSave={save} remakeFailure={remakeFailure} />
      {showSaveStatus && status !== 'error' && (
        <div className="editor-save-overlay">
          <EditorSaveButton status={status} manual={saveMode === 'manual'} onSave={save} />
        </div>
      )}
    </div>
  );
}
