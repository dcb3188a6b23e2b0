import {
  MapMode,
  RangeSet,
  RangeValue,
  StateEffect,
  StateField,
  type EditorState,
  type Extension,
  type Range,
  type Text,
  type Transaction,
} from '@codemirror/state';
import {
  Decoration,
  EditorView,
  showTooltip,
  ViewPlugin,
  type DecorationSet,
  type Rect,
  type Tooltip,
} from '@codemirror/view';
import type { AiEditFile, AiEditHunk } from '#shared/edit-review/ai-edit-records.ts';
import { externalDocumentUpdate } from '../../../documents/models/text-view-document-model.ts';
import { findDrawnBlock } from '../blocks/block-edges.ts';
import { getMarkdownLocalization, markdownLocalizationFacet } from '../contract/localization.ts';
import './agent-marks.css';

/** A line that an agent has changed; the first of each change has a marker that shows what was there before. */
class AgentMark extends RangeValue {
  // A line break typed before the line moves it down.
  override readonly startSide = 1;
  override readonly endSide = 1;
  override readonly mapMode = MapMode.TrackDel;
  readonly kind: AiEditHunk['kind'];
  /** Null on all lines but the first. */
  readonly hunk: AiEditHunk | null;

  constructor(kind: AiEditHunk['kind'], hunk: AiEditHunk | null) {
    super();
    this.kind = kind;
    this.hunk = hunk;
  }

  override eq(other: AgentMark): boolean {
    return other.kind === this.kind && other.hunk === this.hunk;
  }
}

const MAX_SHOWN_LINES = 8;
const MAX_SHOWN_LENGTH = 180;

/** Around the end of a marked line, in pixels: where the pointer shows the text from before. Behind it, it is the margin. */
const MARKER_BOX = { before: 12, above: 4, below: 36 };
/** Marks reach out so far from the text. */
const MARK_REACH = 8;
const TOOLTIP_WIDTH = 360;
const TOOLTIP_MARGIN = 14;

/** Marks what is left to review of an agent's edit. The marks stay at their lines while somebody writes. */
export function markdownAiEditExtension(file: AiEditFile | null | undefined): Extension {
  // What still shows of a deleted file is the text from before.
  if (!file || file.status === 'deleted') return [];
  const pending = file.hunks.filter(({ state }) => state === 'pending');
  if (pending.length === 0) return [];

  const marks = StateField.define<RangeSet<AgentMark>>({
    create: ({ doc }) => RangeSet.of(markLines(doc, pending), true),
    update(marked, transaction) {
      if (!transaction.docChanged) return marked;
      const kept = leaveOutDeletedLines(marked, transaction).map(transaction.changes);
      if (!transaction.annotation(externalDocumentUpdate)) return kept;
      // The news of a change can come before its text does.
      const placed = listHunks(kept);
      const late = pending.filter((hunk) => !placed.has(hunk));
      return kept.update({ add: markLines(transaction.newDoc, late), sort: true });
    },
    provide: (field) =>
      EditorView.decorations.compute([field, markdownLocalizationFacet], (state) =>
        drawMarks(state, state.field(field)),
      ),
  });
  const blockMarks = ViewPlugin.define((view) => {
    const mark = (): void => markBlocks(view, view.state.field(marks, false) ?? RangeSet.empty);
    queueMicrotask(mark); // the editor is still drawing
    return { docViewUpdate: mark, destroy: () => markBlocks(view, RangeSet.empty) };
  });

  function findHunks(view: EditorView, { clientX: x, clientY: y }: MouseEvent): readonly AiEditHunk[] {
    const position = view.posAtCoords({ x, y }, false);
    const { from, to } = findDrawnBlock(view.state, position) ?? view.state.doc.lineAt(position);
    const box = findBox(view, from);
    if (y < box.top - MARKER_BOX.above || y > box.top + MARKER_BOX.below) return [];
    const isRtl = getMarkdownLocalization(view).direction === 'rtl';
    if (isRtl ? x > box.left + MARKER_BOX.before : x < box.right - MARKER_BOX.before) return [];
    const hunks: AiEditHunk[] = [];
    view.state.field(marks).between(from, to, (_from, _to, { hunk }) => {
      if (hunk && hunk.oldText !== '') hunks.push(hunk);
    });
    return hunks;
  }

  const show = (view: EditorView, hunks: readonly AiEditHunk[], position = 0) => {
    const key = hunks.map(({ id }) => id).join('|');
    if (key === (view.state.field(shownText)?.key ?? '')) return;
    const tooltip = key === '' ? null : { key, tooltip: createTooltip(hunks, position) };
    view.dispatch({ effects: showText.of(tooltip) });
  };
  return [
    marks,
    blockMarks,
    shownText,
    // The editor's own handlers hear nothing of what happens in blocks.
    ViewPlugin.define((view) => {
      const listening = new AbortController();
      const { signal } = listening;
      const follow = (event: PointerEvent) => {
        const hunks = findHunks(view, event);
        show(view, hunks, view.posAtCoords({ x: event.clientX, y: event.clientY }, false));
      };
      view.contentDOM.addEventListener('pointermove', follow, { signal });
      view.contentDOM.addEventListener('pointerleave', () => show(view, []), { signal });
      return { destroy: () => listening.abort() };
    }),
  ];
}

interface ShownText {
  /** Of the changes whose old text is shown. */
  readonly key: string;
  readonly tooltip: Tooltip;
}

const showText = StateEffect.define<ShownText | null>();

const shownText = StateField.define<ShownText | null>({
  create: () => null,
  update(shown, { docChanged, startState, state, effects }) {
    const isOther = startState.facet(markdownLocalizationFacet) !== state.facet(markdownLocalizationFacet);
    if (docChanged || isOther) return null;
    const effect = effects.find((each) => each.is(showText));
    return effect ? effect.value : shown;
  },
  provide: (field) => showTooltip.from(field, (shown) => shown?.tooltip ?? null),
});

/** The user may have written since: a change is marked where its lines stand now, and no longer when they are not there. */
function markLines(doc: Text, hunks: readonly AiEditHunk[]): readonly Range<AgentMark>[] {
  const text = `\n${doc.toString()}\n`;
  /** By how many lines the changes have moved down, as far as was seen. */
  let moved = 0;
  let end = 0;
  return hunks.flatMap((hunk) => {
    const { kind, newRange, newText } = hunk;
    const expected = doc.line(Math.min(Math.max(1, newRange.startLine + moved), doc.lines));
    if (newRange.lineCount === 0) return [new AgentMark('removed', hunk).range(expected.from)];
    const lines = `\n${newText}\n`;
    const from = text.startsWith(lines, expected.from) ? expected.from : text.indexOf(lines, end);
    if (from < 0) return [];
    const first = doc.lineAt(from).number;
    moved = first - newRange.startLine;
    end = from + newText.length;
    return Array.from({ length: newRange.lineCount }, (_, index) =>
      new AgentMark(kind, index === 0 ? hunk : null).range(doc.line(first + index).from),
    );
  });
}

/** Those that go with their line breaks: their marks would otherwise move on to the next line, which nobody has changed. */
function leaveOutDeletedLines(
  marks: RangeSet<AgentMark>,
  { startState: { doc }, changes }: Transaction,
): RangeSet<AgentMark> {
  let left = marks;
  changes.iterChangedRanges((start, end) => {
    const filter = (from: number): boolean => from < start || end <= doc.lineAt(from).to;
    left = left.update({ filter, filterFrom: start, filterTo: end });
  });
  return left;
}

function listHunks(marks: RangeSet<AgentMark>): ReadonlySet<AiEditHunk | null> {
  const hunks = new Set<AiEditHunk | null>();
  for (const mark = marks.iter(); mark.value; mark.next()) hunks.add(mark.value.hunk);
  return hunks;
}

function drawMarks(state: EditorState, marks: RangeSet<AgentMark>): DecorationSet {
  const lines = [];
  for (const mark = marks.iter(); mark.value; mark.next()) {
    const line = Decoration.line({ attributes: describeMark(state, mark.value) });
    lines.push(line.range(state.doc.lineAt(mark.from).from));
  }
  return Decoration.set(lines, true);
}

/**
 * A block that is drawn has no lines: it is marked as a whole. Its element must stay where it is, or somebody who writes in
 * it would lose the focus.
 */
function markBlocks(view: EditorView, marks: RangeSet<AgentMark>): void {
  for (const element of view.contentDOM.querySelectorAll<HTMLElement>('.cm-md-block')) {
    const block = marks.size > 0 ? findDrawnBlock(view.state, view.posAtDOM(element)) : null;
    let attributes = { class: '', title: '' };
    if (block)
      marks.between(block.from, block.to, (_from, _to, mark) => {
        attributes = describeMark(view.state, mark);
        return false;
      });
    const others = [...element.classList].filter((name) => !name.startsWith(LINE));
    element.className = `${others.join(' ')} ${attributes.class}`.trim();
    element.title = attributes.title;
  }
}

const LINE = 'cm-ai-edit-line';

function describeMark(state: EditorState, { kind, hunk }: AgentMark) {
  return {
    class: `${LINE} ${LINE}-${kind}${hunk ? ` ${LINE}-marker-${kind}` : ''}`,
    title: state.facet(markdownLocalizationFacet).t(`editor.markdown.ai.${kind}`),
  };
}

/** Of a line or a block, as wide as its mark. */
function findBox(view: EditorView, position: number): Rect {
  const { top, bottom } = view.lineBlockAt(position);
  const { left, right } = view.contentDOM.getBoundingClientRect();
  const line = view.contentDOM.querySelector('.cm-line');
  const margin = line ? Number.parseFloat(getComputedStyle(line).paddingInlineEnd) - MARK_REACH : 0;
  return {
    left: left + margin,
    right: right - margin,
    top: top + view.documentTop,
    bottom: bottom + view.documentTop,
  };
}

function createTooltip(hunks: readonly AiEditHunk[], position: number): Tooltip {
  return {
    pos: position,
    clip: false,
    create(view) {
      const dom = describeOldText(view, hunks);
      return { dom, overlap: true, getCoords: () => placeTooltip(view, position) };
    },
  };
}

/** Beside the marker, within the editor. */
function placeTooltip(view: EditorView, position: number): Rect {
  const around = view.dom.getBoundingClientRect();
  const line = findBox(view, position);
  const isRtl = getMarkdownLocalization(view).direction === 'rtl';
  const wanted = isRtl ? line.left - TOOLTIP_WIDTH - 10 : line.right + 10;
  const most = around.right - TOOLTIP_WIDTH - TOOLTIP_MARGIN;
  const x = Math.max(around.left + TOOLTIP_MARGIN, Math.min(wanted, most));
  const y = Math.min(line.bottom + 8, around.bottom - TOOLTIP_MARGIN);
  return { left: x, right: x, top: y, bottom: y };
}

function describeOldText(view: EditorView, hunks: readonly AiEditHunk[]): HTMLElement {
  const { t } = getMarkdownLocalization(view);
  const isRemoved = hunks.every(({ kind }) => kind === 'removed');
  const [one, several] = isRemoved
    ? (['deletedByAgent', 'deletedContent'] as const)
    : (['beforeEdit', 'changedFrom'] as const);
  const lines = hunks.flatMap(({ oldText }) => oldText.split(/\r\n?|\n/));
  const isCut = lines.length > MAX_SHOWN_LINES || lines.some(({ length }) => length > MAX_SHOWN_LENGTH);

  const dom = document.createElement('div');
  const name = 'cm-ai-edit-delete-preview-tooltip';
  dom.className = `${name} ${name}--${isRemoved ? 'removed' : 'modified'}`;
  const add = (parent: HTMLElement, part: string, text = '') => {
    const element = parent.appendChild(document.createElement('div'));
    element.className = `${name}__${part}`;
    element.textContent = text;
    return element;
  };
  add(dom, 'header', t(`editor.markdown.ai.${hunks.length === 1 ? one : several}`));
  const body = add(dom, 'body');
  body.dataset['mvScrollbar'] = 'content';
  for (const line of lines.slice(0, MAX_SHOWN_LINES)) {
    const code = document.createElement('code');
    code.textContent = line.length > MAX_SHOWN_LENGTH ? `${line.slice(0, MAX_SHOWN_LENGTH)}...` : line || ' ';
    add(body, 'line').append(code);
  }
  if (isCut) add(dom, 'footer', t('editor.markdown.ai.openReview'));
  return dom;
}
