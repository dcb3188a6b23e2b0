import { syntaxTree } from '@codemirror/language';
import type { ChangeDesc, EditorState, Text, Transaction } from '@codemirror/state';
import { IterMode, NodeProp, type SyntaxNode, type Tree } from '@lezer/common';
import type { SourceRange } from '../contract/elements.ts';
import { getFrontMatterEnd } from '../syntax/front-matter.ts';

/*
 * Where a text means something else than before. A letter mostly concerns its own block; an opened fence turns all below
 * it into code. So one looks for the first later block that lies in the same blocks in both trees: from there on the
 * text is the same, and the parser reads it alike.
 */

const MARKDOWN_ONLY = (IterMode.IgnoreMounts | IterMode.IgnoreOverlays) as IterMode;

interface ChangedMarkdown {
  readonly ranges: readonly SourceRange[];
  /** Up to here the text has been read, if not by this tree then by one that would read it alike. */
  readonly parsedTo: number;
}

export function getChangedMarkdown(transaction: Transaction, previouslyParsedTo: number): ChangedMarkdown {
  const { startState, state, changes, docChanged } = transaction;
  const before = syntaxTree(startState);
  const after = syntaxTree(state);
  const ranges: SourceRange[] = [];
  let parsedTo = changes.mapPos(previouslyParsedTo, 1);
  if (docChanged) {
    const origin = changes.invertedDesc;
    changes.iterChangedRanges((fromA, toA, fromB, toB) => {
      const code = getCodeAround(after, state.doc, fromB, toB);
      const oldCode = code && getCodeAround(before, startState.doc, fromA, toA);
      if (oldCode && isMappedTo(oldCode, code, changes)) {
        ranges.push({ from: fromB, to: toB }); // a fence that nobody closes may hold the rest of a long text
        return;
      }
      const from = Math.min(
        getBlockStart(after, state.doc, fromB),
        changes.mapPos(getBlockStart(before, startState.doc, fromA), -1),
      );
      const to = findSameBlock(startState, state, origin, toB);
      ranges.push({ from, to: to ?? Math.max(toB, after.length) });
      if (to === null) parsedTo = Math.min(parsedTo, after.length);
    });
    const head = changes.mapPos(getFrontMatterEnd(startState.doc), -1);
    const newHead = getFrontMatterEnd(state.doc);
    if (head !== newHead) ranges.push({ from: 0, to: Math.max(head, newHead) });
  }
  if (after !== before && after.length > parsedTo) {
    ranges.push({ from: getBlockStart(after, state.doc, parsedTo), to: after.length });
    parsedTo = after.length;
  }
  return { ranges, parsedTo };
}

/** The block in whose code, between the fences, the range lies. */
function getCodeAround(tree: Tree, doc: Text, from: number, to: number): SyntaxNode | null {
  let node: SyntaxNode | null = tree.resolveInner(from, -1);
  while (node && node.name !== 'FencedCode') node = node.parent;
  return node && from > doc.lineAt(node.from).to && to <= node.to ? node : null;
}

function isMappedTo(old: SourceRange, { from, to }: SourceRange, changes: ChangeDesc): boolean {
  return changes.mapPos(old.from, -1) === from && changes.mapPos(old.to, 1) === to;
}

/**
 * Of the text that the line may belong to. That can be the one above, also behind blank lines: they become a part of a
 * list when what follows does.
 */
function getBlockStart(tree: Tree, doc: Text, position: number): number {
  const line = doc.lineAt(position);
  let above = line;
  while (above.number > 1) {
    above = doc.line(above.number - 1);
    if (above.text.trim() !== '') break;
  }
  return Math.min(
    getLeafStart(tree, position, 1) ?? line.from,
    getLeafStart(tree, above.to, -1) ?? above.from,
  );
}

/** Of the paragraph, or whatever else holds text. */
function getLeafStart(tree: Tree, position: number, side: 1 | -1): number | null {
  let node: SyntaxNode | null = tree.resolveInner(position, side);
  while (node && !isLeafBlock(node)) node = node.parent;
  return node?.from ?? null;
}

function isLeafBlock({ type }: SyntaxNode): boolean {
  return type.prop(NodeProp.group)?.includes('LeafBlock') ?? false;
}

function isBlock({ type }: { readonly type: SyntaxNode['type'] }): boolean {
  return type.prop(NodeProp.group)?.includes('Block') ?? false;
}

/** The end of the last line that may be read otherwise; null when that is all there is. */
function findSameBlock(
  old: EditorState,
  state: EditorState,
  origin: ChangeDesc,
  changeTo: number,
): number | null {
  const before = syntaxTree(old);
  const after = syntaxTree(state);
  const cursor = after.cursorAt(changeTo, 1, MARKDOWN_ONLY);
  while (cursor.next()) {
    if (cursor.from <= changeTo || !isBlock(cursor)) continue;
    const oldFrom = origin.mapPos(cursor.from, 1);
    if (oldFrom >= before.length) return null;
    const { node } = cursor;
    if (startsAlike(getBlockAt(before, oldFrom, node), node, old.doc, state.doc, origin)) {
      return Math.max(changeTo, state.doc.lineAt(node.from).from - 1);
    }
  }
  return null;
}

/** The old block of the same kind that begins there. */
function getBlockAt(tree: Tree, from: number, { name }: SyntaxNode): SyntaxNode | null {
  let node: SyntaxNode | null = tree.resolve(from, 1);
  for (; node && node.from === from; node = node.parent) if (node.name === name) return node;
  return null;
}

/** Whether two blocks lie in the same blocks, so that the lines below them belong to the same ones. */
function startsAlike(
  old: SyntaxNode | null,
  node: SyntaxNode | null,
  oldDoc: Text,
  doc: Text,
  origin: ChangeDesc,
): boolean {
  if (!old || !node) return old === node;
  return (
    old.name === node.name &&
    (old.from === origin.mapPos(node.from, -1) || old.from === origin.mapPos(node.from, 1)) &&
    (node.name !== 'ListItem' || getItemPrefix(old, oldDoc) === getItemPrefix(node, doc)) &&
    startsAlike(old.parent, node.parent, oldDoc, doc, origin)
  );
}

/** It decides how far the lines of an item are indented. */
function getItemPrefix({ from }: SyntaxNode, doc: Text): string {
  const line = doc.lineAt(from);
  const end = /^(?:[-*+]|\d+[.)])\s*/.exec(line.text.slice(from - line.from))?.[0].length ?? 0;
  return line.text.slice(0, from - line.from + end);
}
