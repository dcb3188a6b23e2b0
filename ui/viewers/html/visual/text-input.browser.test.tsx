/*
 * Types into the field in a real browser, mixing keys handed to its port with real keystrokes, and
 * compares the value that results.
 */
import { createRef, type RefObject } from 'react';
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from '../../../fixtures/render.tsx';
import { HtmlTextInput, type TextInputPort } from './text-input.tsx';

/**
 * With `caretAt` null the whole of "Old words" is selected, so a first letter replaces it.
 */
function showInput(): RefObject<TextInputPort | null> {
  const port = createRef<TextInputPort>();
  render(
    <HtmlTextInput
      text="Old words"
      style={{}}
      caretAt={null}
      apply={() => true}
      finish={() => {}}
      port={port}
      onComposition={() => {}}
    />,
  );
  return port;
}

test('what was pressed before the field had the focus comes before what is typed in it', async () => {
  const port = showInput();
  const field = document.querySelector('textarea')!;
  const pressEarly = (...keys: readonly string[]) => keys.forEach((key) => port.current!.press(key));
  pressEarly('a');
  await userEvent.keyboard('d');
  // The field holds "ad". Each early key lifts the "d" out, goes in before it and puts it back:
  // "abd", then "abcd".
  pressEarly('b', 'c');
  await userEvent.keyboard('e');
  expect(field.value).toBe('abcde');
});

test('the caret moves and deletes by keys that were pressed before the field had the focus', async () => {
  const port = showInput();
  const field = document.querySelector('textarea')!;
  const pressEarly = (...keys: readonly string[]) => keys.forEach((key) => port.current!.press(key));
  pressEarly('Home', 'Delete', 'o', 'End');
  await userEvent.keyboard('!');
  // From "old words!", Backspace takes the "s" before the "!", ArrowLeft carries the "!" along to
  // "old wor!d", and Enter breaks the line before it.
  pressEarly('Backspace', 'ArrowLeft', 'Enter');
  expect(field.value).toBe('old wor\n!d');
});

// Letter 5 is inside "words", letter 9 at its end. From both, the caret has to end up behind the
// new text.
test.each([5, 9])(
  'who types at letter %i while an agent rewrites the sentence takes nothing of it away',
  async (caret) => {
    const port = showInput();
    const field = document.querySelector('textarea')!;
    field.setSelectionRange(caret, caret);
    port.current!.join({ before: 'Old words', after: 'Something else' });
    await userEvent.keyboard('!');
    expect(field.value).toBe('Something else!');
  },
);
