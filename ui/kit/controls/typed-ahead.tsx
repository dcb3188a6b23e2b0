import type { ComponentProps, KeyboardEvent, ReactNode } from 'react';

/** Takes what is typed for a document that is not there yet. Nobody sees it. */
export function TypedAhead(attributes: ComponentProps<'textarea'>): ReactNode {
  return <textarea className="mv-visually-hidden" onKeyDown={keepTab} {...attributes} />;
}

/**
 * For who has begun to write it is meant for the document, too: there it indents a line, or leads to the next cell. Others go
 * on to what lies behind.
 */
function keepTab(event: KeyboardEvent<HTMLTextAreaElement>): void {
  const { key, shiftKey, ctrlKey, altKey, currentTarget: field } = event;
  if (key !== 'Tab' || shiftKey || ctrlKey || altKey || field.value === '') return;
  event.preventDefault();
  field.setRangeText('\t', field.selectionStart, field.selectionEnd, 'end');
}
