import { syntaxTree } from '@codemirror/language';
import { StateEffect, StateField, type EditorState, type Transaction } from '@codemirror/state';
import { ViewPlugin } from '@codemirror/view';
import type { SourceRange } from '../contract/elements.ts';
import { embeddedEdit } from '../contract/embedded-edit.ts';
import {
  markdownRevealedSourceEffect,
  type MarkdownRevealedSourceRange,
} from '../contract/revealed-source.ts';
import { getMarkdownPlansInRange } from '../plans/plans-in-range.ts';
import { isPointerSelecting } from './pointer-selection.ts';

/*
 * Where the source is seen instead of its drawing: the markers around the caret, the beginning of a line that is being
 * typed, a block that holds the caret, and what somebody has opened on purpose.
 */

const markdownLivePreviewFocusEffect = StateEffect.define<boolean>();

export interface Reveal {
  readonly focused: boolean;
  /** The innermost format around the caret: its markers are seen. */
  readonly inline: SourceRange | null;
  /** Somebody types the markers of this line, or is about to write in it. */
  readonly line: SourceRange | null;
  /** The block that holds the caret. */
  readonly block: SourceRange | null;
  /** Opened on purpose. */
  readonly source: MarkdownRevealedSourceRange | null;
}

const NOTHING: Reveal = Object.freeze({
  focused: false,
  inline: null,
  line: null,
  block: null,
  source: null,
});

export const markdownRevealField = StateField.define<Reveal>({
  create: () => NOTHING,
  update(previous, transaction) {
    const { effects, docChanged, selection, reconfigured, state } = transaction;
    const focusEffect = effects.find((effect) => effect.is(markdownLivePreviewFocusEffect));
    const sourceEffect = effects.find((effect) => effect.is(markdownRevealedSourceEffect));
    const wasPointing = isPointerSelecting(transaction.startState);
    const isReadOn = syntaxTree(transaction.startState) !== syntaxTree(state);
    const isSettled =
      !docChanged && !selection && !reconfigured && !isReadOn && wasPointing === isPointerSelecting(state);
    if (!focusEffect && !sourceEffect && isSettled) return previous;

    const focused = focusEffect?.value ?? previous.focused;
    const kept = mapReveal(previous, transaction);
    if (transaction.annotation(embeddedEdit)) return { ...kept, inline: null, line: null, block: null };
    const isSelecting = isPointerSelecting(state) || !state.selection.main.empty;
    const next: Reveal = {
      focused,
      inline:
        findHiddenSelection(state, 'inlineMark') ??
        (isSelecting && !docChanged
          ? keepSelected(kept.inline, state)
          : revealInline(kept, focused, transaction)),
      line: revealLine(kept.line, focused, transaction),
      block: isPointerSelecting(state) ? kept.block : revealBlock(kept.block, transaction),
      source: sourceEffect
        ? sourceEffect.value
        : (findTypedAtom(transaction) ?? revealSource(kept.source, isSelecting, transaction)),
    };
    return isSameReveal(previous, next) ? previous : next;
  },
});

/**
 * Tells of each view on its own whether it has the focus. The editor's own way (`focusChangeEffect`) says nothing about a view
 * that already had it, and gives up when another change comes in the same moment.
 */
export const markdownFocusExtension = ViewPlugin.define((view) => {
  let isWaiting = false;
  function follow(): void {
    if (isWaiting || view.hasFocus === getMarkdownReveal(view.state).focused) return;
    isWaiting = true;
    queueMicrotask(() => {
      isWaiting = false;
      const { hasFocus } = view;
      const isKnown = hasFocus === getMarkdownReveal(view.state).focused;
      if (!isKnown && view.dom.isConnected) {
        view.dispatch({ effects: markdownLivePreviewFocusEffect.of(hasFocus) });
      }
    });
  }
  follow();
  return { update: follow };
});

export function getMarkdownReveal(state: EditorState): Reveal {
  return state.field(markdownRevealField, false) ?? NOTHING;
}

/** All ranges whose look depends on what is revealed. */
export function getRevealedRanges({ inline, line, block, source }: Reveal): readonly SourceRange[] {
  return [inline, line, block, source].filter((range) => range !== null);
}

export function mapReveal(reveal: Reveal, { changes, docChanged }: Transaction): Reveal {
  if (!docChanged) return reveal;
  // What is typed at an edge belongs to it.
  const map = <Range extends SourceRange>(range: Range | null): Range | null =>
    range && { ...range, from: changes.mapPos(range.from, -1), to: changes.mapPos(range.to, 1) };
  return {
    focused: reveal.focused,
    inline: map(reveal.inline),
    line: map(reveal.line),
    block: map(reveal.block),
    source: map(reveal.source),
  };
}

/** Blurring changes nothing, so that no line moves while somebody clicks elsewhere. */
function revealInline(
  kept: Reveal,
  focused: boolean,
  { state, docChanged }: Transaction,
): SourceRange | null {
  const { main, ranges } = state.selection;
  if (!focused) {
    const isSame = !docChanged || isFormat(state, kept.inline);
    return isSame ? kept.inline : null;
  }
  if (state.readOnly || ranges.length > 1 || !main.empty) return null;
  return findInlineFormat(state, main.head);
}

/** What somebody looks for may stand in an address, or in what is drawn as a formula. */
function findHiddenSelection(
  state: EditorState,
  presentation: 'inlineMark' | 'inlineAtom',
): SourceRange | null {
  const { from: start, to: end } = state.selection.main;
  if (start === end || isPointerSelecting(state)) return null;
  for (const { plan } of getMarkdownPlansInRange(state, start, start)) {
    if (plan.presentation !== presentation) continue;
    const { from, to } = plan.sourceRange;
    const isPart = from <= start && end <= to && end - start < to - from;
    const isSeen =
      plan.presentation === 'inlineMark' && start < plan.contentRange.to && end > plan.contentRange.from;
    if (isPart && !isSeen) return { from, to };
  }
  return null;
}

/** Nothing moves while somebody selects from there. */
function keepSelected<Range extends SourceRange>(kept: Range | null, state: EditorState): Range | null {
  const { from, to } = state.selection.main;
  return kept && (isPointerSelecting(state) || (from <= kept.to && to >= kept.from)) ? kept : null;
}

/** The smallest format that has the caret inside. */
function findInlineFormat(state: EditorState, caret: number): SourceRange | null {
  let smallest: SourceRange | null = null;
  for (const { plan } of getMarkdownPlansInRange(state, caret, caret)) {
    const { from, to } = plan.sourceRange;
    if (!plan.capabilities.reveal || from >= caret || to <= caret) continue;
    if (!smallest || to - from < smallest.to - smallest.from) smallest = { from, to };
  }
  return smallest;
}

function isFormat(state: EditorState, range: SourceRange | null): boolean {
  if (!range || range.to - range.from < 2) return false;
  const found = findInlineFormat(state, range.from + 1);
  return found !== null && found.from === range.from && found.to === range.to;
}

/**
 * From the key that writes or deletes at the markers of a line until the caret leaves it. A blank line in which somebody is
 * about to write counts as well.
 */
function revealLine(
  kept: SourceRange | null,
  focused: boolean,
  transaction: Transaction,
): SourceRange | null {
  if (!focused) return null;
  const { doc, selection } = transaction.state;
  const { head } = selection.main;
  const line = doc.lineAt(head);
  const range = { from: line.from, to: line.to };
  const isKept = kept !== null && doc.lineAt(kept.from).from === line.from;
  if (!transaction.docChanged) return isKept ? range : null;
  if (line.text.trim() === '') return isEdit(transaction) ? range : null;
  const [markers] = MARKERS.exec(line.text)!;
  const textFrom = line.from + markers.length;
  if (isEdit(transaction) && head < textFrom) return range; // hidden, they would cover the caret
  if (BROUGHT.some((event) => transaction.isUserEvent(event))) return null;
  const isTyped = TYPING.some((event) => transaction.isUserEvent(event));
  // Who deletes the lines above touches only its beginning.
  const touchesMarkers =
    markers !== '' && transaction.changes.invertedDesc.touchesRange(line.from + 1, textFrom) !== false;
  return isKept || (isTyped && touchesMarkers) ? range : null;
}

function isEdit(transaction: Transaction): boolean {
  return transaction.docChanged && (transaction.isUserEvent('input') || transaction.isUserEvent('delete'));
}

const TYPING = ['input.type', 'delete.backward', 'delete.forward'];
const BROUGHT = ['input.paste', 'input.drop'];
const MARKERS = /^\s*(?:>\s?)*(?:#{1,6}(?:\s+|$)|(?:[-*+]|\d+[.)])(?:\s+(?:\[[ xX]\](?:\s+|$))?|$))?/;

/**
 * A block is source while the caret is inside, or at its edge after somebody has typed it. Otherwise its drawing would cover
 * the caret, and the next letter would land elsewhere.
 */
function revealBlock(kept: SourceRange | null, transaction: Transaction): SourceRange | null {
  const { state } = transaction;
  const { head, anchor } = state.selection.main;
  const isTyped = isEdit(transaction);
  // A selection that begins in the source would seem to leave out a drawing, and yet take all of it away.
  for (const end of new Set([head, anchor])) {
    for (const { plan } of getMarkdownPlansInRange(state, end, end)) {
      if (plan.presentation !== 'blockAtom') continue;
      const { from, to } = plan.sourceRange;
      const isInside = from < end && end < to;
      const stays = kept !== null && kept.from <= to && kept.to >= from;
      if (isInside || stays || (isTyped && !wasBlock(transaction, plan.sourceRange))) return { from, to };
    }
  }
  return kept && isTyped ? findTableAbove(state, kept) : null;
}

/** An edit beside a block opens it no more than an arrow that leads there. */
function wasBlock({ startState, changes }: Transaction, { from, to }: SourceRange): boolean {
  const origin = changes.invertedDesc;
  const old = { from: origin.mapPos(from, 1), to: origin.mapPos(to, -1) };
  if (old.to - old.from !== to - from) return false;
  return getMarkdownPlansInRange(startState, old.from, old.from).some(
    ({ plan }) => plan.presentation === 'blockAtom' && isSameRange(plan.sourceRange, old),
  );
}

/** A table that is being typed goes on in the next line. */
function findTableAbove(state: EditorState, kept: SourceRange): SourceRange | null {
  const end = state.doc.lineAt(state.selection.main.head).from - 1;
  if (end < kept.from) return null;
  for (const { plan } of getMarkdownPlansInRange(state, end, end)) {
    const isTable = plan.presentation === 'blockAtom' && plan.embed.kind === 'table';
    if (isTable && plan.sourceRange.to === end) return plan.sourceRange;
  }
  return null;
}

/** Somebody writes between the marks of a formula or a picture. Its drawing would push the caret out of them. */
function findTypedAtom(transaction: Transaction): MarkdownRevealedSourceRange | null {
  const { state } = transaction;
  const { head } = state.selection.main;
  const found = findHiddenSelection(state, 'inlineAtom');
  if (found) return { ...found, presentation: 'inline' };
  if (!isEdit(transaction)) return null;
  for (const { plan } of getMarkdownPlansInRange(state, head, head)) {
    const { from, to } = plan.sourceRange;
    const isAtom = plan.presentation === 'inlineAtom' && plan.capabilities.expand;
    if (isAtom && from < head && head < to) return { from, to, presentation: 'inline' };
  }
  return null;
}

function revealSource(
  kept: MarkdownRevealedSourceRange | null,
  isSelecting: boolean,
  { state, docChanged }: Transaction,
): MarkdownRevealedSourceRange | null {
  if (isSelecting && !docChanged) return keepSelected(kept, state);
  if (!kept) return null;
  const { from, to } = state.selection.main;
  return kept.from <= from && to <= kept.to ? kept : null;
}

function isSameReveal(one: Reveal, other: Reveal): boolean {
  return (
    one.focused === other.focused &&
    isSameRange(one.inline, other.inline) &&
    isSameRange(one.line, other.line) &&
    isSameRange(one.block, other.block) &&
    isSameRange(one.source, other.source)
  );
}

export function isSameRange(one: SourceRange | null, other: SourceRange | null): boolean {
  return one === other || (one?.from === other?.from && one?.to === other?.to);
}
