import { useEffect, useLayoutEffect, useRef, useState, type CSSProperties, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { useStableEventCallback } from '../../../kit/hooks/use-stable-event-callback.ts';
import { CONTROL } from './use-edit-presence.ts';

/** After a pause, undo takes back what follows apart from what was before. */
const PAUSE_MS = 1_000;

interface HtmlTextInputProps {
  readonly text: string;
  readonly style: CSSProperties;
  /** Where the user has pressed, as `style` places the field; null selects the whole text. */
  readonly caretAt: { readonly x: number; readonly y: number } | null;
  /** False when the text was refused. */
  readonly apply: (text: string, gesture: string) => boolean;
  readonly finish: () => void;
  /** Gets what has to be called before the document leaves, and null when there is nothing to do any more. */
  readonly registerPrepare: (prepare: (() => void) | null) => void;
  readonly onComposition: (isComposing: boolean) => void;
}

/** Lies exactly over the element whose text it edits. */
export function HtmlTextInput(props: HtmlTextInputProps): ReactNode {
  const { style, caretAt, apply, finish, registerPrepare, onComposition } = props;
  const { t } = useLocalization();
  const field = useRef<HTMLTextAreaElement>(null);
  const [text, setText] = useState(props.text);
  const written = useRef(props.text);
  const isComposing = useRef(false);
  const gesture = useRef({ id: '', at: Number.NEGATIVE_INFINITY });

  const write = useStableEventCallback((value: string): boolean => {
    if (value === written.current) return true;
    const now = performance.now();
    if (now - gesture.current.at > PAUSE_MS) gesture.current.id = crypto.randomUUID();
    gesture.current.at = now;
    if (!apply(value, gesture.current.id)) return false;
    written.current = value;
    return true;
  });
  const prepare = useStableEventCallback(() => {
    if (isComposing.current) field.current?.blur();
    if (isComposing.current) throw new Error(t('editor.html.finishComposition'));
    if (field.current && !write(field.current.value)) throw new Error(t('editor.html.editFailed'));
  });

  const [pressed] = useState(caretAt);
  useLayoutEffect(() => {
    const input = field.current!;
    input.focus({ preventScroll: true });
    const { left, top } = input.offsetParent!.getBoundingClientRect();
    const place = pressed && document.caretPositionFromPoint?.(left + pressed.x, top + pressed.y);
    if (place?.offsetNode === input) input.setSelectionRange(place.offset, place.offset);
    else input.select();
  }, [pressed]);
  useEffect(() => {
    registerPrepare(prepare);
    return () => {
      registerPrepare(null);
      onComposition(false);
    };
  }, [registerPrepare, onComposition, prepare]);

  const compose = (isGoingOn: boolean): void => {
    isComposing.current = isGoingOn;
    onComposition(isGoingOn);
  };
  return (
    <textarea
      ref={field}
      className="html-text-input"
      aria-label={t('editor.html.editText')}
      spellCheck
      style={style}
      value={text}
      onChange={({ target: { value } }) => {
        setText(value);
        if (!isComposing.current) write(value);
      }}
      onCompositionStart={() => compose(true)}
      onCompositionEnd={({ currentTarget: { value } }) => {
        compose(false);
        write(value);
      }}
      onBlur={({ currentTarget: { value }, relatedTarget }) => {
        if (isComposing.current) return;
        write(value);
        if (!relatedTarget?.closest(CONTROL)) finish();
      }}
      onKeyDown={(event) => {
        const { key, ctrlKey, metaKey, nativeEvent } = event;
        if (nativeEvent.isComposing) return;
        const isHistory = ((ctrlKey || metaKey) && /^z$/i.test(key)) || (ctrlKey && /^y$/i.test(key));
        if (isHistory) event.preventDefault(); // the document's own steps, which the surface takes
        else if (key === 'Escape' || (key === 'Enter' && (ctrlKey || metaKey))) {
          event.preventDefault();
          event.stopPropagation();
          finish();
        }
      }}
    />
  );
}
