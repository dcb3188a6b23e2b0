/*
 * Shows an editing session in a sandboxed frame and lays the selection, the text input and the
 * tools over it. News from the frame arrives in onMessage, which hands it on to begin, choose,
 * dismiss, moveHistory or the open input. Edits pass through change into the session, and the
 * patches it returns go back to the frame. Text still in the input has to be written before
 * another element is chosen or the history moves. State holds what is drawn; refs hold what
 * callbacks must read at once. The succession carries scroll, caret and the moved place over to
 * the next page.
 */
import { useEffect, useLayoutEffect, useRef, useState, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { useLocalization } from '#localization/localization-provider.tsx';
import { findTextChange } from '#shared/files/text-changes.ts';
import { useStableEventCallback } from '../../../kit/hooks/use-stable-event-callback.ts';
import { isInOpenList } from '../../../kit/overlays/overlay-order.ts';
import { DocumentSurfacePending } from '../../surface/document-surface-pending.tsx';
import { resolveHtmlBase } from '../preview/preview-document.ts';
import type { PageSource } from '../preview/use-page-source.ts';
import type { HtmlEditOperation } from '../source/compile-edit.ts';
import { HtmlBlockActionRail } from './block-action-rail.tsx';
import type { HtmlBox, HtmlPoint, HtmlSelectionMessage } from './bridge-messages.ts';
import { HtmlFloatingToolbar } from './floating-toolbar.tsx';
import type { PageSuccession } from './page-succession.ts';
import { HtmlTextInput, type TextInputPort } from './text-input.tsx';
import { useHtmlEditPresence } from './use-edit-presence.ts';
import { useFrameBridge, type HtmlFrameNews } from './use-frame-bridge.ts';
import { useImageImport } from './use-image-import.ts';
import type { HtmlTextChange, HtmlVisualSession } from './visual-session.ts';
import './html-visual.css';

interface EditedPageProps {
  readonly session: HtmlVisualSession;
  readonly source: PageSource;
  readonly path: string;
  readonly title: string;
  readonly fileUrl: string | null;
  readonly canEdit: boolean;
  readonly succession: PageSuccession;
  readonly registerPrepare: (prepare: (() => Promise<void>) | null) => void;
}

/**
 * The text is the one read on opening. It is not renewed while the user writes: that goes through
 * apply into the session.
 */
interface TypedText {
  readonly id: string;
  readonly text: string;
  /** Where the user has pressed, or was writing; null when the keyboard led there. */
  readonly caretAt: HtmlPoint | number | null;
}

/** One frame with the page, and the tools over it. */
export function EditedPage(props: EditedPageProps): ReactNode {
  const { session, source, path, title, fileUrl, canEdit, succession, registerPrepare } = props;
  const { t } = useLocalization();
  const pane = useRef<HTMLDivElement>(null);
  const frame = useRef<HTMLIFrameElement>(null);
  // Where the pencil is, as the rail reports it through onHandle. It is a ref because the presence
  // hook reads it and nothing is drawn from it, so a move costs no render.
  const handle = useRef<HtmlBox | null>(null);
  const input = useRef<TextInputPort | null>(null);
  /** For the text that opens next. */
  const caret = useRef<number | null>(null);
  /** Set while the page is asked whether it understands a style. */
  const styling = useRef<Promise<void> | null>(null);
  // Set by the callbacks of the input and the toolbar, and read by isBusy and prepare. A ref gives
  // them the present value without waiting for a render.
  const busy = useRef({ isComposing: false, hasNativeControl: false });

  const [isReady, setReady] = useState(false);
  const [selection, setSelection] = useState<HtmlSelectionMessage | null>(null);
  /** The element with its tools. */
  const [activeId, setActiveId] = useState<string | null>(null);
  const [typing, setTyping] = useState<TypedText | null>(null);
  /** The picture whose description is open. */
  const [describedId, setDescribedId] = useState<string | null>(null);
  const [error, setError] = useState<string | null>(null);
  // All three must hold before an edit is taken; target below depends on it too, so the overlay
  // goes when one of them fails.
  const isUsable = session.valid && canEdit && isReady;

  const silence = useStableEventCallback(() => {
    if (succession.noteMade(session)) setError(t('editor.html.bridgeFailed'));
  });
  const receive = useStableEventCallback((message: HtmlFrameNews) => onMessage(message));
  const { send, onFrameLoad, understandsStyle } = useFrameBridge(
    frame,
    session.id,
    session.index.targets,
    receive,
    silence,
  );
  const images = useImageImport(session, path, change, setError);
  const presence = useHtmlEditPresence(pane, selection, handle, isBusy, dismiss);

  // Counts a style that is still being asked about and a picture that is still being imported, not
  // just typing, so the tools do not leave under an edit that has yet to land.
  function isBusy(): boolean {
    // Whoever types may move the pointer anywhere.
    return (
      typing !== null ||
      busy.current.isComposing ||
      busy.current.hasNativeControl ||
      images.running.current !== null ||
      styling.current !== null
    );
  }

  const sendBase = useStableEventCallback((address: string | null) =>
    send({ type: 'base', value: resolveHtmlBase(address, session.index.baseHref) }),
  );

  // Writes what the input still holds. A failure is shown and answered with false, and callers
  // then stop, so the input stays open with its text. Without an open input there is nothing to
  // write and the answer is true.
  function finishInput(): boolean {
    try {
      input.current?.write();
      return true;
    } catch (failure) {
      setError((failure as Error).message);
      return false;
    }
  }

  // The text is written first, because clearing the typing state takes the input away.
  function dismiss(): void {
    if (!finishInput()) return;
    setTyping(null);
    setSelection(null);
    setActiveId(null);
    send({ type: 'clear' });
  }

  // Undo or redo. While a text is open the move goes through its input, so that the user can write
  // on in place; otherwise the input closes and a new page is expected.
  function moveHistory(direction: 'undo' | 'redo'): void {
    if (!finishInput()) return;
    const { model } = session;
    // Kept so that the place of the change can be found by comparison after the move.
    const before = model.editorState.doc.toString();
    const move = (): void => void model.moveHistory(direction);
    if (typing && input.current) {
      const { id } = typing;
      const readStyle = () => session.read(id)?.attrs.get('style');
      const style = readStyle();
      // The input answers for its text alone. When it says false, the style is read again: a
      // difference means the move took back a style of this same element, and the input can stay
      // open.
      if (input.current.moveHistory(move) || readStyle() !== style) {
        // Either may have changed, so both are shown anew.
        send({ type: 'patch', patches: [session.showText(id), session.showAttribute(id, 'style')] });
        return; // whoever has taken back a word or a style writes on there
      }
    } else {
      move();
    }
    setTyping(null);
    frame.current?.focus(); // a new page follows
    // Nothing is found when the history had no further step, and then no place is noted. Otherwise
    // the start of the change is noted for the succession.
    const moved = findTextChange(before, model.editorState.doc.toString());
    if (moved) succession.noteMoved(moved.from);
  }

  // Calls without a gesture each get a fresh one, as the default is worked out per call; the text
  // input passes its own. An edit that yields no patches sends nothing to the frame.
  function change(id: string, operation: HtmlEditOperation, gesture: string = crypto.randomUUID()): void {
    const patches = session.apply(id, operation, gesture);
    if (patches.length > 0) send({ type: 'patch', patches });
  }

  /** False when it was refused. */
  function apply(id: string, operation: HtmlEditOperation, gesture?: string): boolean {
    if (!isUsable) return false;
    try {
      // A style with a value is only asked about here: session.validate may refuse it at once, and
      // the page then says whether it understands it. So true means that the question is out, not
      // that the style is written. An empty value needs no question and is applied directly.
      if (operation.kind === 'style' && operation.value !== '') {
        session.validate(id, operation);
        const asked = understandsStyle(id, operation.property, operation.value).then((isUnderstood) => {
          // Null is no answer: the style is neither written nor reported as failed.
          if (isUnderstood !== null) finishStyle(id, operation, isUnderstood);
          // Only the latest question may clear the ref. If A is asked and then B, the end of A
          // finds B here and leaves it, so isBusy and prepare still wait for B.
          if (styling.current === asked) styling.current = null;
        });
        styling.current = asked;
      } else {
        change(id, operation, gesture);
        setError(null);
      }
      return true;
    } catch {
      setError(t('editor.html.editFailed'));
      return false;
    }
  }

  // Runs after a wait in which the session or the permission may have changed, so isUsable is
  // tested again. A style not understood is thrown into the same catch as a refused edit, for one
  // message.
  const finishStyle = useStableEventCallback(
    (id: string, operation: HtmlEditOperation, isUnderstood: boolean) => {
      try {
        if (!isUnderstood || !isUsable) throw new Error('unsupported');
        change(id, operation);
        setError(null);
      } catch {
        setError(t('editor.html.editFailed'));
      }
    },
  );

  // Opens the tools for the element and, where its text can be edited in place, the input as well.
  function activate(chosen: HtmlSelectionMessage): void {
    // Taken once and cleared before any return, so that a caret meant for this element can't turn
    // up in another one later.
    const writtenAt = caret.current;
    caret.current = null;
    presence.keep();
    setActiveId(chosen.id);
    send({ type: 'active', id: chosen.id });
    // The tools are open by now. A turned element gets no input over it, and an input already open
    // on this element keeps its text and caret.
    if (chosen.styles.transformed || typing?.id === chosen.id) return;
    const target = session.read(chosen.id);
    if (!target?.textEditable) return;
    // When the frame tells no anchor, decodeSelection puts the same object in both fields. The
    // test is therefore for identity, not equal numbers, and a copy of either box on the way would
    // break it. Without an anchor the remembered caret is used, which may be null.
    const caretAt = chosen.anchor === chosen.rect ? writtenAt : chosen.anchor;
    setTyping({ id: chosen.id, text: target.text, caretAt });
  }

  // Takes a selection from the frame. For the same element only the box and styles are renewed,
  // and typing goes on.
  function choose(chosen: HtmlSelectionMessage): void {
    const isAnother = chosen.id !== selection?.id;
    if (chosen.reason === 'measure' && isAnother) return; // it was dismissed meanwhile
    if (isAnother) {
      // If the text can't be written, the old element stays chosen with its input open.
      if (!finishInput()) return;
      setTyping(null);
      setActiveId(null);
      presence.keep();
    }
    setSelection(chosen);
    if (chosen.edit) activate(chosen);
  }

  /** The page can be shown now, and takes the place of the one before. */
  function begin(): void {
    // Both this and silence go on only if noteMade agrees.
    if (!succession.noteMade(session)) return;
    const { scroll, moved, written } = succession.takePlace();
    // Whoever works with the keyboard on the page before, or waits for this one, goes on here. What can't be seen takes no
    // focus.
    const focused = document.activeElement!;
    // The body holds the focus when nothing else does, and it contains every pane, so it must not
    // count as waiting for this page.
    const isAwaited = focused !== document.body && focused.contains(pane.current);
    const isFocused = isAwaited || pane.current?.parentElement?.contains(focused);
    // Renders at once, so that the page is already shown when the next line moves the focus; an
    // ordinary update would come too late.
    flushSync(() => setReady(true));
    if (isFocused) frame.current?.focus();
    setError(null);
    // Sent before reveal, so that the place of an undone change has the last word over the old
    // scroll position.
    send({ type: 'restore-scroll', ...scroll });
    if (moved !== null) send({ type: 'reveal', id: session.findAt(moved) });
    send({ type: 'enabled', value: canEdit });
    sendBase(fileUrl);
    const id = written && session.findAt(written.start);
    // The element must begin exactly where the written one did. If 120 was noted and the element
    // found there starts at 96, it is another one around that place, and nothing is opened.
    if (id && session.read(id)?.start === written.start) {
      // Set before the request goes out, so that activate finds it when the selection comes back.
      caret.current = written.caret;
      send({ type: 'edit', id });
    }
    succession.noteSeen(session);
  }

  // A press is noted even when the session is no longer valid, so a release is not lost. Scroll,
  // pointer and readiness count without permission to edit; whatever stands below the canEdit test
  // does not.
  function onMessage(message: HtmlFrameNews): void {
    if (message.type === 'press') return succession.notePress(message.isHeld);
    if (!session.valid) return;
    if (message.type === 'viewport') succession.noteScroll({ x: message.x, y: message.y });
    else if (message.type === 'pointer') presence.move(message);
    else if (message.type === 'ready') begin();
    else if (!canEdit) return;
    else if (message.type === 'clear') dismiss();
    else if (message.type === 'history') moveHistory(message.direction);
    else if (message.type === 'key') input.current?.press(message.key);
    else if (message.type === 'selection' && session.index.targets.has(message.id))
      flushSync(() => choose(message)); // keys may follow at once
  }

  // Settles all that is pending. It rejects during a composition, whose text is not final, and
  // when write throws, since the caller must learn of it. A running import and a style question
  // are waited for.
  const prepare = useStableEventCallback(async () => {
    if (busy.current.isComposing) throw new Error(t('editor.html.finishComposition'));
    input.current?.write();
    await images.running.current;
    await styling.current;
  });
  useEffect(() => {
    if (isReady) registerPrepare(prepare);
  }, [isReady, registerPrepare, prepare]);
  const typedId = typing?.id ?? null;
  useEffect(() => send({ type: 'typing', id: typedId }), [send, typedId]);
  // At most one element counts as being written to: the open text first, then an open description,
  // then a running import.
  const writtenId = typedId ?? describedId ?? images.importingId;
  useEffect(() => {
    // Both look into the ref when called, so they reach whichever input is open then, or do
    // nothing.
    const join = (foreign: HtmlTextChange) => input.current?.join(foreign);
    const findCaret = () => input.current?.findCaret();
    succession.noteWriting(session, writtenId === null ? null : { session, id: writtenId, join, findCaret });
  }, [succession, session, writtenId]);
  // Kept apart from the effect above, so that going from one element to another does not report an
  // end in between.
  useEffect(() => () => succession.noteWriting(session, null), [succession, session]);
  useLayoutEffect(() => {
    if (isReady) sendBase(fileUrl);
  }, [isReady, fileUrl, sendBase]);
  useLayoutEffect(() => send({ type: 'enabled', value: canEdit }), [send, canEdit]);
  const [couldEdit, setCouldEdit] = useState(canEdit);
  // Compared while rendering, so React starts again before it draws the tools under the old
  // permission. Noting the new value first keeps this from repeating.
  if (couldEdit !== canEdit) {
    setCouldEdit(canEdit);
    setSelection(null);
    setTyping(null);
    setActiveId(null);
  }

  const onComposition = useStableEventCallback(
    (isComposing: boolean) => void (busy.current.isComposing = isComposing),
  );
  const onHandle = useStableEventCallback((box: HtmlBox | null) => void (handle.current = box));
  const onDescribing = useStableEventCallback((isOpen: boolean) => {
    setDescribedId(isOpen ? (selection?.id ?? null) : null);
    // The field has gone with the focus: the next keys, such as those of undo, are for the page.
    if (!isOpen && document.activeElement === document.body) frame.current?.focus();
  });
  const onNativeControl = useStableEventCallback(
    (isOpen: boolean) => void (busy.current.hasNativeControl = isOpen),
  );
  const target = selection && isUsable ? session.read(selection.id) : null;
  return (
    <div
      ref={pane}
      className="html-edited-page"
      data-ready={isReady}
      aria-busy={!isReady}
      role="presentation"
      onPointerMove={presence.pointerMove}
      onPointerLeave={presence.away}
      onKeyDown={(event) => {
        const { key, ctrlKey, metaKey, shiftKey, nativeEvent } = event;
        // Keys of a composition belong to the input method, and those in an open list to the list.
        if (nativeEvent.isComposing || isInOpenList(event.target)) return;
        // With Shift the key arrives as "Z", hence the test without case. Ctrl+Shift+Z passes here
        // and becomes redo below through shiftKey; Ctrl+Y fails here and is redo as well.
        const isUndo = (ctrlKey || metaKey) && /^z$/i.test(key);
        if (isUndo || (ctrlKey && /^y$/i.test(key))) {
          event.preventDefault();
          moveHistory(isUndo && !shiftKey ? 'undo' : 'redo');
        } else if (key === 'Escape' || (/^(?:enter|f)$/i.test(key) && (ctrlKey || metaKey))) {
          // What somebody searches for is not written into the page.
          dismiss();
          frame.current?.focus();
        }
      }}
      onWheel={({ target: over, deltaX, deltaY, deltaMode, ctrlKey, metaKey }) => {
        // The text input lies over the frame and would swallow the wheel, so its movement is
        // passed on. With Ctrl or Meta it is left to the browser.
        if (!(over instanceof HTMLTextAreaElement) || ctrlKey || metaKey) return;
        // The delta counts pixels, lines or pages by its mode: 3 lines become 48 pixels, one page
        // the height of the pane.
        const step = [1, 16, pane.current!.clientHeight][deltaMode] ?? 1;
        send({ type: 'scroll', x: deltaX * step, y: deltaY * step });
      }}
    >
      {/* oxlint-disable-next-line react/iframe-missing-sandbox -- it has one */}
      <iframe
        ref={frame}
        className="native-preview-frame"
        title={title}
        sandbox="allow-scripts"
        referrerPolicy="no-referrer"
        {...source}
        onLoad={onFrameLoad}
      />
      {error !== null && (
        <p className="html-visual-status" role="alert">
          {error}
        </p>
      )}
      {error === null && images.importingId !== null && (
        <p className="html-visual-status" role="status">
          {t('editor.html.importing')}
        </p>
      )}
      {!isReady && error === null && <DocumentSurfacePending label={t('editor.html.preparing')} />}
      {selection && target && (
        <>
          <div className="html-selection" data-editing={activeId !== null} style={boxStyle(selection, 6)} />
          {typing?.id === selection.id && (
            <HtmlTextInput
              key={typing.id}
              text={typing.text}
              style={{ ...boxStyle(selection), ...textStyle(selection) }}
              caretAt={typing.caretAt}
              apply={(value, gesture) => apply(selection.id, { kind: 'text', value }, gesture)}
              finish={() => setTyping(null)}
              port={input}
              onComposition={onComposition}
            />
          )}
          <HtmlBlockActionRail
            selection={selection}
            pane={pane}
            onHandle={onHandle}
            isActive={activeId === selection.id}
            keep={presence.keep}
            activate={() => activate(selection)}
          >
            {activeId === selection.id ? (
              <HtmlFloatingToolbar
                key={selection.id}
                selection={selection}
                pane={pane}
                hasText={!target.image}
                isImage={target.image}
                alt={target.attrs.get('alt') ?? ''}
                disabled={images.importingId !== null}
                apply={(operation) => apply(selection.id, operation)}
                importImage={images.start && ((file) => images.start?.(selection.id, file))}
                onDescribing={onDescribing}
                onNativeControl={onNativeControl}
                onComposition={onComposition}
              />
            ) : null}
          </HtmlBlockActionRail>
        </>
      )}
    </div>
  );
}

/** What is drawn around the box, so far out, is cut off only where the element is. */
function boxStyle({ rect, clip, styles }: HtmlSelectionMessage, outside = 0) {
  // With 6 outside, a side that is fully visible gives -6px, which leaves room for the outline; a
  // side with 10 hidden gives 10px and is cut there.
  const cut = (hidden: number) => `${hidden === 0 ? -outside : hidden}px`;
  return {
    left: rect.x,
    top: rect.y,
    width: Math.max(rect.width, 32),
    height: Math.max(rect.height, 24),
    borderRadius: styles.borderRadius ?? '0',
    clipPath: `inset(${cut(clip.top)} ${cut(clip.right)} ${cut(clip.bottom)} ${cut(clip.left)})`,
  };
}

function textStyle({ styles }: HtmlSelectionMessage) {
  // Styles that decodeSelection dropped, such as one over 256 characters, fall back to plain
  // values. Direction and alignment have no fallback and are then left unset.
  return {
    fontFamily: styles.fontFamily ?? 'inherit',
    fontSize: styles.fontSize ?? '16px',
    fontWeight: styles.fontWeight ?? 'normal',
    lineHeight: styles.lineHeight ?? 'normal',
    direction: styles.direction as 'ltr',
    textAlign: styles.textAlign as 'left',
    padding: styles.padding ?? '0',
    color: styles.color ?? 'inherit',
    letterSpacing: styles.letterSpacing ?? 'normal',
    fontStyle: styles.fontStyle ?? 'normal',
    textTransform: (styles.textTransform ?? 'none') as 'none',
    textDecoration: styles.textDecoration ?? 'none',
  };
}
