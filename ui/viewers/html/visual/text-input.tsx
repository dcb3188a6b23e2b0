import { ChangeSet } from '@codemirror/state';
import {
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
  type CSSProperties,
  type ReactNode,
  type Ref,
} from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { isFocusLent } from '../../../kit/overlays/overlay-order.ts';
import { changeFieldText, moveHistoryInField } from '../../../kit/controls/field-text.ts';
import { useStableEventCallback } from '../../../kit/hooks/use-stable-event-callback.ts';
import type { TextChange } from '#shared/files/text-change.ts';
import { findTextChanges } from '#shared/files/text-changes.ts';
import { CONTROL } from './use-edit-presence.ts';
import type { HtmlTextChange } from './visual-session.ts';

/** After a pause, undo takes back what follows apart from what was before. */
const PAUSE_MS = 1_000;

export interface TextInputPort {
  /** Before the document leaves. Throws what its user has to do first. */
  readonly write: () => void;
  readonly join: (change: HtmlTextChange) => void;
  /** Does one step of the document's history. False when that changes another place of the page. */
  readonly moveHistory: (move: () => void) => boolean;
  /** Undefined while the keys are for something else, such as a dialog. */
  readonly findCaret: () => number | undefined;
  /** Takes a key that was pressed before the input had the focus. */
  readonly press: (key: string) => void;
}

interface HtmlTextInputProps {
  readonly text: string;
  readonly style: CSSProperties;
  /** Where the user has pressed, as `style` places the field, or was writing; null selects the whole text. */
  readonly caretAt: { readonly x: number; readonly y: number } | number | null;
  /** False when the text was refused. */
  readonly apply: (text: string, gesture: string) => boolean;
  readonly finish: () => void;
  readonly port: Ref<TextInputPort>;
  readonly onComposition: (isComposing: boolean) => void;
}

/** Lies exactly over the element whose text it edits. */
export function HtmlTextInput(props: HtmlTextInputProps): ReactNode {
  const { style, caretAt, apply, finish, port, onComposition } = props;
  const { t } = useLocalization();
  const field = useRef<HTMLTextAreaElement>(null);
  const [text, setText] = useState(props.text);
  const written = useRef(props.text);
  const isComposing = useRef(false);
  /** A text that is being composed can't be changed by others. */
  const waiting = useRef<HtmlTextChange | null>(null);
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
  /** What the user takes back, or brings back, has nothing of theirs beside it. */
  const isOwnStep = useRef(false);
  const moveHistory = useStableEventCallback((move: () => void): boolean => {
    isOwnStep.current = true;
    try {
      return moveHistoryInField(field.current!, move);
    } finally {
      isOwnStep.current = false;
    }
  });
  const join = useStableEventCallback(({ before, after }: HtmlTextChange) => {
    const input = field.current;
    if (!input || before === after) return;
    if (isComposing.current) {
      waiting.current = { before: waiting.current?.before ?? before, after };
      return;
    }
    if (isOwnStep.current) {
      changeFieldText(input, findTextChanges(input.value, after));
    } else {
      const own = ChangeSet.of([...findTextChanges(before, input.value)], before.length);
      const foreign = ChangeSet.of([...findTextChanges(before, after)], before.length).map(own);
      const changes: TextChange[] = [];
      foreign.iterChanges((from, to, _, __, inserted) =>
        changes.push({ from, to, insert: inserted.toString() }),
      );
      changeFieldText(input, changes);
    }
    written.current = after;
    setText(input.value);
  });
  /** Where the keys belong that were pressed before the field had the focus. */
  const earlyAt = useRef(0);
  const press = useStableEventCallback((key: string) => {
    const input = field.current!;
    // Letters that were typed later may be in the field before this key arrives.
    const later = input.value.slice(earlyAt.current, input.selectionStart);
    if (later !== '') input.setRangeText('', earlyAt.current, input.selectionStart, 'end');
    pressKey(input, key);
    earlyAt.current = input.selectionStart;
    if (later !== '') input.setRangeText(later, earlyAt.current, earlyAt.current, 'end');
    input.dispatchEvent(new Event('input', { bubbles: true }));
  });
  const finishWriting = useStableEventCallback(() => {
    if (isComposing.current) field.current?.blur();
    if (isComposing.current) throw new Error(t('editor.html.finishComposition'));
    if (field.current && !write(field.current.value)) throw new Error(t('editor.html.editFailed'));
  });

  const [pressed] = useState(caretAt);
  useLayoutEffect(() => {
    const input = field.current!;
    input.focus({ preventScroll: true });
    const caret = typeof pressed === 'number' ? pressed : findPressed(input, pressed);
    if (caret === null) input.select();
    else input.setSelectionRange(caret, caret);
    earlyAt.current = input.selectionStart;
  }, [pressed]);
  useImperativeHandle(port, () => {
    const findCaret = () =>
      field.current === document.activeElement ? field.current?.selectionStart : undefined;
    return { write: finishWriting, join, moveHistory, findCaret, press };
  }, [finishWriting, join, moveHistory, press]);
  useEffect(() => () => onComposition(false), [onComposition]);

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
      onCompositionEnd={({ currentTarget }) => {
        compose(false);
        if (waiting.current) join(waiting.current);
        waiting.current = null;
        write(currentTarget.value);
      }}
      onBlur={({ currentTarget, relatedTarget }) => {
        if (isComposing.current) return;
        write(currentTarget.value);
        // The focus comes back: from another window, and when git has changed the files, with what was typed meanwhile.
        const isLeft = document.activeElement !== currentTarget && !currentTarget.closest('[inert]');
        if (isLeft && !relatedTarget?.closest(CONTROL) && !isFocusLent({ relatedTarget })) finish();
      }}
      onKeyDown={(event) => {
        const { key, ctrlKey, metaKey, nativeEvent } = event;
        if (nativeEvent.isComposing) return;
        const isHistory = ((ctrlKey || metaKey) && /^z$/i.test(key)) || (ctrlKey && /^y$/i.test(key));
        if (isHistory) event.preventDefault(); // the document's own steps, which the surface takes
      }}
    />
  );
}

function findPressed(input: HTMLTextAreaElement, at: { readonly x: number; readonly y: number } | null) {
  const { left, top } = input.offsetParent!.getBoundingClientRect();
  const place = at && document.caretPositionFromPoint?.(left + at.x, top + at.y);
  return place?.offsetNode === input ? place.offset : null;
}

const MOVES: Readonly<Record<string, readonly [direction: string, granularity: string]>> = {
  ArrowLeft: ['left', 'character'],
  ArrowRight: ['right', 'character'],
  ArrowUp: ['backward', 'line'],
  ArrowDown: ['forward', 'line'],
  Home: ['backward', 'lineboundary'],
  End: ['forward', 'lineboundary'],
};
const REMOVED: Readonly<Record<string, string>> = { Backspace: 'backward', Delete: 'forward' };

/** Does in the field, which has the focus, what the browser does for the key. */
function pressKey(input: HTMLTextAreaElement, key: string): void {
  const selection = getSelection()!;
  const move = MOVES[key];
  if (move) return selection.modify('move', ...move);
  const removed = REMOVED[key];
  const isCaret = input.selectionStart === input.selectionEnd;
  if (removed && isCaret) selection.modify('extend', removed, 'character');
  const text = removed ? '' : key === 'Enter' ? '\n' : key;
  input.setRangeText(text, input.selectionStart, input.selectionEnd, 'end');
}
