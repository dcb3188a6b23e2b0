import type { ComponentProps, KeyboardEvent, ReactNode } from 'react';

/** Takes what is typed for a document that is not there yet. Nobody sees it. */
export function TypedAhead(attributes: ComponentProps<'textarea'>): ReactNode {
  return <textarea className="mv-visually-hidden" onKeyDown={keepTab} {...attributes} />;
}

/** It is meant for the document, too: there it indents a line, or leads to the next cell. */
function keepTab(event: KeyboardEvent<HTMLTextAreaElement>): void {
  if (event.key !== 'Tab' || event.shiftKey || event.ctrlKey || event.altKey) return;
  event.preventDefault();
  const { selectionStart, selectionEnd } = event.currentTarget;
  event.currentTarget.setRangeText('\t', selectionStart, selectionEnd, 'end');
}
