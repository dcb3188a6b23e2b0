import type { EditorView } from '@codemirror/view';
import { getMarkdownTaskLine } from '../syntax/task-line.ts';

/** Ticks the task whose line holds the position, or takes the tick away. */
export function toggleMarkdownTaskCheckboxAt(view: EditorView, position: number): boolean {
  const { doc, readOnly } = view.state;
  const task = readOnly ? null : getMarkdownTaskLine(doc.lineAt(position));
  if (!task) return false;
  view.dispatch({
    changes: { from: task.checkboxFrom, to: task.checkboxTo, insert: task.checked ? '[ ]' : '[x]' },
    userEvent: 'input.task.toggle',
  });
  return true;
}
