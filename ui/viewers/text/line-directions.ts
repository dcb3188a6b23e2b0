import { RangeSetBuilder, type Extension, type Text } from '@codemirror/state';
import { Decoration, EditorView, ViewPlugin, type DecorationSet } from '@codemirror/view';
import { findTextDirection, type TextDirection } from './text-direction.ts';

/** Further up, no line has anything to do with one on the screen. */
const MOST_LINES_ABOVE = 20;

const directions = {
  ltr: Decoration.line({ attributes: { dir: 'ltr' } }),
  rtl: Decoration.line({ attributes: { dir: 'rtl' } }),
};

/**
 * Each line runs as its first letters do; one without letters goes on like the line above, or an arrow could not pass it.
 *
 * @param read Leaves out what readers don't see.
 */
export function ownLineDirections(read: (line: string) => string): Extension {
  function markLines({ state, viewport }: EditorView): DecorationSet {
    const builder = new RangeSetBuilder<Decoration>();
    let direction = findDirectionAbove(state.doc, viewport.from);
    for (let position = viewport.from; position <= viewport.to;) {
      const { from, to, text } = state.doc.lineAt(position);
      direction = findTextDirection(read(text)) ?? direction;
      builder.add(from, from, directions[direction]);
      position = to + 1;
    }
    return builder.finish();
  }

  function findDirectionAbove(doc: Text, position: number): TextDirection {
    const { number } = doc.lineAt(position);
    for (let above = number - 1; above > Math.max(0, number - MOST_LINES_ABOVE); above -= 1) {
      const direction = findTextDirection(read(doc.line(above).text));
      if (direction) return direction;
    }
    return 'ltr';
  }

  return [
    EditorView.perLineTextDirection.of(true),
    ViewPlugin.define(
      (view) => ({
        lines: markLines(view),
        update({ docChanged, viewportChanged }) {
          if (docChanged || viewportChanged) this.lines = markLines(view);
        },
      }),
      { decorations: ({ lines }) => lines },
    ),
  ];
}
