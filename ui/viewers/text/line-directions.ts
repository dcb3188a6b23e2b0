import { RangeSetBuilder, type Extension } from '@codemirror/state';
import { Decoration, EditorView, ViewPlugin, type DecorationSet } from '@codemirror/view';
import { findTextDirection } from './text-direction.ts';

const directions = {
  ltr: Decoration.line({ attributes: { dir: 'ltr' } }),
  rtl: Decoration.line({ attributes: { dir: 'rtl' } }),
};

/**
 * Each line runs as its first letters do.
 *
 * @param read Leaves out what readers don't see.
 */
export function ownLineDirections(read: (line: string) => string): Extension {
  function markLines({ state, viewport }: EditorView): DecorationSet {
    const builder = new RangeSetBuilder<Decoration>();
    for (let position = viewport.from; position <= viewport.to;) {
      const { from, to, text } = state.doc.lineAt(position);
      builder.add(from, from, directions[findTextDirection(read(text))]);
      position = to + 1;
    }
    return builder.finish();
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
