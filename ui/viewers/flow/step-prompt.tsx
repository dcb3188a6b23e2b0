import { useLayoutEffect, useReducer, useRef, useState, type ReactNode } from 'react';
import { joinTexts, mergeTexts } from '#shared/files/merge-texts.ts';
import { readFieldText, showFieldText } from '../../kit/controls/field-text.ts';

interface StepPromptProps {
  readonly text: string;
  readonly label: string;
  readonly placeholder: string;
  readonly isReadOnly: boolean;
  readonly onChange: (text: string) => void;
}

/** The caret stays at its letter, and an input method goes on, while others change the same prompt. */
export function StepPrompt({ text, label, placeholder, isReadOnly, onChange }: StepPromptProps): ReactNode {
  const field = useRef<HTMLTextAreaElement>(null);
  const [firstText] = useState(text);
  /** What the field held when the flow last got it. An input method keeps to itself what others change meanwhile. */
  const given = useRef(text);
  const isComposing = useRef(false);
  const [, redraw] = useReducer((count: number) => count + 1, 0);

  // After each letter, too: what the flow has not taken must not seem to be there.
  useLayoutEffect(() => {
    if (isComposing.current) return;
    showFieldText(field.current!, text);
    given.current = text;
  });

  function write(): void {
    const typed = readFieldText(field.current!, given.current);
    const before = given.current;
    given.current = typed;
    onChange(text === before ? typed : (mergeTexts(before, typed, text) ?? joinTexts(before, typed, text)));
    redraw();
  }
  return (
    <textarea
      ref={field}
      className="flow-prompt"
      rows={1}
      defaultValue={firstText}
      placeholder={placeholder}
      aria-label={label}
      readOnly={isReadOnly}
      onInput={write}
      onCompositionStart={() => void (isComposing.current = true)}
      onCompositionEnd={() => {
        isComposing.current = false;
        redraw();
      }}
    />
  );
}
