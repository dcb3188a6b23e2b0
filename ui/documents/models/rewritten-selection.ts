import { EditorSelection, SelectionRange } from '@codemirror/state';

/**
 * When somebody else rewrites a line of which a word is selected, the editor by itself turns the selection inside out: it
 * holds all of the new text, and the next key takes that away. From now on it becomes a caret behind the new text.
 */
export function keepRewrittenTextUnselected(): void {
  const { map } = SelectionRange.prototype;
  SelectionRange.prototype.map = function mapSelected(changes, assoc) {
    const mapped = map.call(this, changes, assoc);
    return mapped.from <= mapped.to ? mapped : EditorSelection.cursor(mapped.from);
  };
}
