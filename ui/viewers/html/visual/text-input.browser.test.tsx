import { createRef } from 'react';
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from '../../../fixtures/render.tsx';
import { HtmlTextInput, type TextInputPort } from './text-input.tsx';

test('who types where an agent rewrites the sentence takes nothing of it away', async () => {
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
  const field = document.querySelector('textarea')!;
  field.setSelectionRange(5, 5);
  port.current!.join({ before: 'Old words', after: 'Something else' });
  await userEvent.keyboard('!');
  expect(field.value).toBe('Something else!');
});
