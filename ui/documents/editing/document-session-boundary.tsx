import {
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useSyncExternalStore,
  type KeyboardEvent,
  type ReactNode,
} from 'react';
import { focusQuietly } from '../../kit/overlays/focus.ts';
import { DocumentModelProvider, EditableDocumentSourceProvider } from './document-contexts.tsx';
import { createDocumentIdentity } from './document-identity.ts';
import './document-session-boundary.css';
import {
  findDocumentWorkingCopy,
  getOrCreateDocumentWorkingCopy,
  subscribeDocumentWorkingCopyStatuses,
  type OpenedDocument,
  type WorkingCopyBinding,
} from './document-working-copies.ts';
import { DocumentSessionNotices } from './document-session-notices.tsx';
import { EditorSaveButton } from './editor-save-button.tsx';
import { useDocumentSessionState } from './use-document-session-state.ts';

export interface DocumentSessionBoundaryProps extends OpenedDocument {
  readonly showSaveStatus?: boolean;
  readonly children: ReactNode;
}

/** After it the host has had time to take away a document that it has closed. */
const ASK_AGAIN_MS = 500;

/**
 * Connects the editors inside with the one open instance of the document, which stays open when they leave. While the
 * document is being moved or closed there are none.
 */
export function DocumentSessionBoundary(props: DocumentSessionBoundaryProps): ReactNode {
  return <Boundary key={props.documentId} {...props} />;
}

function Boundary(props: DocumentSessionBoundaryProps): ReactNode {
  const workingCopy = useWorkingCopy(props);
  return workingCopy ? (
    <DocumentModelProvider owner={workingCopy.models}>
      <EditableDocumentSourceProvider source={workingCopy.session}>
        <OpenDocument workingCopy={workingCopy} {...props} />
      </EditableDocumentSourceProvider>
    </DocumentModelProvider>
  ) : (
    <div className="editor-document-session-boundary" aria-busy="true" />
  );
}

function useWorkingCopy(document: OpenedDocument): WorkingCopyBinding | undefined {
  const { documentId, persistence, initialContent, initialVersion = null, saveMode, onPersisted } = document;
  const workingCopy = useSyncExternalStore(subscribeDocumentWorkingCopyStatuses, () =>
    findDocumentWorkingCopy(createDocumentIdentity(persistence, documentId)),
  );
  const wasOpen = useRef(false);
  const open = useEffectEvent(() => void getOrCreateDocumentWorkingCopy(document));

  useLayoutEffect(() => {
    if (workingCopy) {
      wasOpen.current = true;
      return;
    }
    let timer: ReturnType<typeof setTimeout> | undefined;
    const tryToOpen = (): void => {
      try {
        open();
      } catch {
        timer = setTimeout(tryToOpen, ASK_AGAIN_MS); // something else is happening to the document
      }
    };
    if (wasOpen.current) timer = setTimeout(tryToOpen, ASK_AGAIN_MS);
    else tryToOpen();
    return () => clearTimeout(timer);
  }, [workingCopy]);

  useLayoutEffect(() => workingCopy?.session.setSaveMode(saveMode), [workingCopy, saveMode]);
  useLayoutEffect(() => workingCopy?.setOnPersisted(onPersisted), [workingCopy, onPersisted]);
  useLayoutEffect(
    () => workingCopy?.offerBaseline(initialContent, initialVersion),
    [workingCopy, initialContent, initialVersion],
  );
  return workingCopy;
}

function OpenDocument({
  workingCopy: { session },
  saveMode,
  showSaveStatus = false,
  children,
}: DocumentSessionBoundaryProps & { readonly workingCopy: WorkingCopyBinding }): ReactNode {
  const { status } = useDocumentSessionState(session);
  const element = useRef<HTMLDivElement>(null);
  const isComposing = useRef(false);
  /** What had the focus when the document stopped taking input. */
  const interrupted = useRef<HTMLElement | null>(null);

  useLayoutEffect(
    () =>
      session.registerView({
        prepare() {
          const focused = document.activeElement;
          if (isComposing.current && focused instanceof HTMLElement && element.current?.contains(focused)) {
            focused.blur(); // takes over what is being composed
          }
          if (isComposing.current) {
            throw new Error('Finish the current text composition before closing this document.');
          }
        },
        setInputEnabled(enabled) {
          const boundary = element.current;
          if (!boundary) return;
          const { activeElement, body } = document;
          if (!enabled && boundary.contains(activeElement))
            interrupted.current = activeElement as HTMLElement;
          boundary.inert = !enabled;
          if (!enabled) return;
          if (activeElement === body && interrupted.current) focusQuietly(interrupted.current);
          interrupted.current = null;
        },
      }),
    [session],
  );

  const save = () => {
    session.requestSave().catch((failure: unknown) => {
      console.warn('Document Session manual save failed:', failure); // its state shows it
    });
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const isSave = event.key.toLowerCase() === 's' && (event.ctrlKey || event.metaKey);
    if (!isSave || event.altKey || event.shiftKey) return;
    event.preventDefault();
    save();
  };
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
      <DocumentSessionNotices session={session} onSave={save} />
      {showSaveStatus && status !== 'error' && (
        <div className="editor-save-overlay">
          <EditorSaveButton status={status} manual={saveMode === 'manual'} onSave={save} />
        </div>
      )}
    </div>
  );
}
