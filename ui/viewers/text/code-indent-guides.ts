/*
 * Draws indentation guides in a CodeMirror editor, for the visible ranges only. The plugin
 * rebuilds its whole decoration set when the text, the viewport or the indentation settings
 * change. Lines with text get a mark on the character where each level starts; an empty line gets
 * one line decoration, whose levels are inferred from its neighbours.
 */
import { getIndentUnit } from '@codemirror/language';
import { RangeSetBuilder, type Text } from '@codemirror/state';
import {
  Decoration,
  ViewPlugin,
  type DecorationSet,
  type EditorView,
  type ViewUpdate,
} from '@codemirror/view';

/** No text that people read is indented by more characters; each level costs an element. */
const MAX_INDENTATION = 80;

const guide = Decoration.mark({ class: 'codeIndentGuide' });

/** Marks the character at the start of every level of indentation in the visible lines. */
export const codeIndentGuides = ViewPlugin.fromClass(
  class {
    decorations: DecorationSet;

    constructor(view: EditorView) {
      this.decorations = markGuides(view);
    }

    update({ docChanged, viewportChanged, startState, state, view }: ViewUpdate): void {
      // Both settings can change through reconfiguration alone, without any change to the document
      // or viewport.
      const isSameIndent =
        getIndentUnit(startState) === getIndentUnit(state) && startState.tabSize === state.tabSize;
      if (docChanged || viewportChanged || !isSameIndent) this.decorations = markGuides(view);
    }
  },
  { decorations: ({ decorations }) => decorations },
);

export function getIndentGuideCharacterOffsets(
  line: string,
  indentUnit: number,
  tabSize: number,
): readonly number[] {
  if (indentUnit <= 0 || tabSize <= 0) return [];
  const ends: number[] = []; // the column behind each character of the indentation
  for (const character of line.slice(0, MAX_INDENTATION)) {
    const column = ends.at(-1) ?? 0;
    if (character === ' ') ends.push(column + 1);
    else if (character === '\t') ends.push((Math.floor(column / tabSize) + 1) * tabSize);
    else break;
  }
  const levels = Math.floor((ends.at(-1) ?? 0) / indentUnit);
  // A level starts at the first character that reaches beyond its column. For two spaces and a
  // tab, with unit 2 and tab size 4, ends is [1, 2, 4]: two levels, at offsets 0 and 2.
  const offsets = Array.from({ length: levels }, (_, level) =>
    ends.findIndex((end) => end > level * indentUnit),
  );
  // A tab can span several levels: with unit 2 and tab size 4 a single tab yields 0 twice, and may
  // be marked only once.
  return [...new Set(offsets)];
}

function markGuides({ state, visibleRanges }: EditorView): DecorationSet {
  const builder = new RangeSetBuilder<Decoration>();
  const unit = getIndentUnit(state);
  const findOffsets = (text: string) => getIndentGuideCharacterOffsets(text, unit, state.tabSize);
  for (const { from, to } of visibleRanges) {
    let levelsAbove = 0;
    for (let position = from; position <= to;) {
      const line = state.doc.lineAt(position);
      const offsets = findOffsets(line.text);
      if (line.length > 0) levelsAbove = offsets.length;
      else if (levelsAbove > 0) {
        // The shallower neighbour decides: between 3 levels above and 1 below, a single guide
        // crosses the gap.
        const levels = Math.min(levelsAbove, findOffsets(findTextBelow(state.doc, line.number)).length);
        if (levels > 0) builder.add(line.from, line.from, guidesAcross(levels * unit, unit));
      }
      // RangeSetBuilder needs its ranges in ascending order, which the rising offsets and the walk
      // from line to line provide.
      for (const offset of offsets) builder.add(line.from + offset, line.from + offset + 1, guide);
      position = line.to + 1;
    }
  }
  return builder.finish();
}

/** An empty line has no characters to mark, but the guides go on across it. */
function guidesAcross(columns: number, unit: number): Decoration {
  const style = `--guide-columns: ${columns}; --guide-unit: ${unit}`;
  return Decoration.line({ class: 'codeIndentGuidesAcross', attributes: { style } });
}

/** More empty lines than that part what belongs together. */
const MAX_EMPTY_LINES = 20;

/**
 * A line of mere spaces counts as text here and ends the search. An empty result has no levels, so
 * no guide is drawn.
 */
function findTextBelow(doc: Text, lineNumber: number): string {
  const last = Math.min(doc.lines, lineNumber + MAX_EMPTY_LINES);
  for (let below = lineNumber + 1; below <= last; below += 1) {
    const { text } = doc.line(below);
    if (text !== '') return text;
  }
  return '';
}
