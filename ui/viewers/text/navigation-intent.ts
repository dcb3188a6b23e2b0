import { Annotation, type SelectionRange } from '@codemirror/state';
import { EditorView } from '@codemirror/view';

/** Marks a scroll that was asked for: no earlier reading position may undo it. */
export const textViewNavigationIntent = Annotation.define<boolean>();

export function scrollTextViewIntoView(
  view: EditorView,
  target: number | SelectionRange,
  options?: Parameters<typeof EditorView.scrollIntoView>[1],
): void {
  view.dispatch({
    effects: EditorView.scrollIntoView(target, options),
    annotations: textViewNavigationIntent.of(true),
  });
}
