import { RangeSetBuilder } from '@codemirror/state';
import { Decoration, EditorView, ViewPlugin, WidgetType, type DecorationSet } from '@codemirror/view';

/** Control characters, and others that take no space or turn the text around them. */
const SPECIAL_CHARACTER =
  /(?!\t)[\p{Cc}\xad\u061c\u200b\u200e\u200f\u2028-\u202e\u2066-\u2069\ufeff\ufff9-\ufffc]/gu;

/** A line with more of them is hardly text, and thousands of elements in one line take the browser seconds. */
const MAX_SIGNS_IN_LINE = 50;

/** Shows a sign in the place of each character that can't be seen. */
export const specialCharacters = ViewPlugin.define(
  (view) => ({
    signs: placeSigns(view),
    update({ docChanged, viewportChanged }) {
      if (docChanged || viewportChanged) this.signs = placeSigns(view);
    },
  }),
  { decorations: ({ signs }) => signs },
);

function placeSigns({ state, visibleRanges }: EditorView): DecorationSet {
  const builder = new RangeSetBuilder<Decoration>();
  for (const { from, to } of visibleRanges) {
    for (let position = from; position <= to;) {
      const line = state.doc.lineAt(position);
      const drawn = line.text.slice(position - line.from, to - line.from);
      for (const { 0: character, index } of drawn.matchAll(SPECIAL_CHARACTER).take(MAX_SIGNS_IN_LINE)) {
        const at = position + index;
        builder.add(at, at + 1, Decoration.replace({ widget: new Sign(character) }));
      }
      position = line.to + 1;
    }
  }
  return builder.finish();
}

class Sign extends WidgetType {
  readonly character: string;

  constructor(character: string) {
    super();
    this.character = character;
  }
  override eq({ character }: Sign): boolean {
    return character === this.character;
  }
  override toDOM(): HTMLElement {
    const code = this.character.charCodeAt(0);
    const sign = document.createElement('span');
    sign.className = 'cm-specialChar';
    sign.textContent = code < 32 ? String.fromCharCode(0x2400 + code) : '•';
    sign.title = `U+${code.toString(16).toUpperCase().padStart(4, '0')}`;
    return sign;
  }
  override ignoreEvent(): boolean {
    return false;
  }
}
