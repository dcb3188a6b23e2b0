import { createRef, type RefObject } from 'react';
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from '../../../fixtures/render.tsx';
import { HtmlTextInput, type TextInputPort } from './text-input.tsx';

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

test('letters typed before the field had the focus come before those typed in it', async () => {
  const port = showInput();
  port.current!.type('a');
  await userEvent.keyboard('d');
  port.current!.type('b');
  port.current!.type('c');
  await userEvent.keyboard('e');
  expect(document.querySelector('textarea')!.value).toBe('abcde');
});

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
