import type { ClipboardEvent } from 'react';

/** In a table that is only read: whoever has marked no words copies the cell where the keys go. */
export function copyCell(event: ClipboardEvent, text: string): void {
  const selection = getSelection();
  if (!selection?.isCollapsed) {
    if (selection) growToRows(selection);
    return;
  }
  event.preventDefault();
  event.clipboardData.setData('text/plain', text);
}

/** Half a number would be another one, and half a row would lie in the wrong columns. */
function growToRows(selection: Selection): void {
  const { startContainer, endContainer } = selection.getRangeAt(0);
  const [first, last] = [startContainer, endContainer].map((node) => {
    const element = node instanceof Element ? node : node.parentElement;
    return element?.closest('tr')?.querySelectorAll('td');
  });
  const [start, end] = [first?.[0], last?.[last.length - 1]];
  if (!start || !end || start.parentElement === end.parentElement) return;
  selection.setBaseAndExtent(start, 0, end, end.childNodes.length);
}
