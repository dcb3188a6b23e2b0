import { syntaxTree } from '@codemirror/language';
import type { ChangeDesc, ChangeSet, EditorState, Text, Transaction } from '@codemirror/state';
import { IterMode, NodeProp, type SyntaxNode, type Tree } from '@lezer/common';
import type { SourceRange } from '../contract/elements.ts';
import { closestNode, isFencedCode } from '../syntax/closest-node.ts';
import { getFrontMatterEnd } from '../syntax/front-matter.ts';

/*
 * Where a text means something else than before. A letter mostly concerns its own block; an opened fence turns all below
 * it into code. So one looks for the first later block that lies in the same blocks in both trees: from there on the
 * text is the same, and the parser reads it alike.
 */

const MARKDOWN_ONLY = (IterMode.IgnoreMounts | IterMode.IgnoreOverlays) as IterMode;

/** How far a text has been read, if not by the latest tree then by one that would read it alike. */
export interface MarkdownReading {
  readonly to: number;
  /** Of a long text the parser reads on after the key. What it had read before tells when it needs no more. */
  readonly earlier: EarlierReading | null;
}

interface EarlierReading extends OldText {
  /** Today's positions. */
  readonly readTo: number;
  readonly editedTo: number;
}

interface OldText {
  readonly tree: Tree;
  readonly doc: Text;
  /** Leads from the text of today back to this one. */
  readonly origin: ChangeDesc;
}

interface ChangedMarkdown {
  readonly ranges: readonly SourceRange[];
  readonly reading: MarkdownReading;
}

export function getChangedMarkdown(transaction: Transaction, reading: MarkdownReading): ChangedMarkdown {
  const { startState, state, changes, docChanged } = transaction;
  const { doc } = state;
  const before = syntaxTree(startState);
  const after = syntaxTree(state);
  if (!docChanged && before === after) return { ranges: [], reading };
  const ranges: SourceRange[] = [];
  let readTo = changes.mapPos(reading.to, 1);
  let earlier = reading.earlier && mapEarlier(reading.earlier, changes);

  const old: OldText = { tree: before, doc: startState.doc, origin: changes.invertedDesc };
  changes.iterChangedRanges((fromA, toA, fromB, toB) => {
    const code = earlier ? null : getCodeAround(after, doc, fromB, toB);
    const oldCode = code && getCodeAround(before, startState.doc, fromA, toA);
    if (oldCode && isMappedTo(oldCode, code, changes)) {
      ranges.push({ from: fromB, to: toB }); // a fence that nobody closes may hold the rest of a long text
      return;
    }
    const from = Math.min(
      getBlockStart(after, doc, fromB),
      changes.mapPos(getBlockStart(before, startState.doc, fromA), -1),
    );
    const to = earlier ? null : findSameBlock(old, state, toB);
    if (to !== null) {
      ranges.push({ from, to });
      return;
    }
    earlier ??= { ...old, readTo, editedTo: toB };
    earlier = { ...earlier, editedTo: Math.max(earlier.editedTo, toB) };
    readTo = Math.min(readTo, from);
  });
  if (docChanged) {
    const head = changes.mapPos(getFrontMatterEnd(startState.doc), -1);
    const newHead = getFrontMatterEnd(doc);
    if (head !== newHead) ranges.push({ from: 0, to: Math.max(head, newHead) });
  }

  const same = earlier && findSameBlock(earlier, state, Math.max(readTo, earlier.editedTo));
  if (earlier && same !== null) {
    ranges.push({ from: getBlockStart(after, doc, readTo), to: same });
    readTo = earlier.readTo;
    earlier = null;
  }
  if (after.length > readTo || (docChanged && doc.length === 0)) {
    ranges.push({ from: getBlockStart(after, doc, readTo), to: after.length });
    readTo = after.length;
  }
  if (after.length === doc.length) earlier = null;
  return { ranges, reading: { to: readTo, earlier } };
}

function mapEarlier(earlier: EarlierReading, changes: ChangeSet): EarlierReading {
  return {
    ...earlier,
    origin: changes.invertedDesc.composeDesc(earlier.origin),
    readTo: changes.mapPos(earlier.readTo, 1),
    editedTo: changes.mapPos(earlier.editedTo, 1),
  };
}

/** The block in whose code, between the fences, the range lies. */
function getCodeAround(tree: Tree, doc: Text, from: number, to: number): SyntaxNode | null {
  const node = closestNode(tree.resolveInner(from, -1), isFencedCode);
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
  return closestNode(tree.resolveInner(position, side), isLeafBlock)?.from ?? null;
}

function isLeafBlock({ type }: SyntaxNode): boolean {
  return type.prop(NodeProp.group)?.includes('LeafBlock') ?? false;
}

function isBlock({ type }: { readonly type: SyntaxNode['type'] }): boolean {
  return type.prop(NodeProp.group)?.includes('Block') ?? false;
}

/** The end of the last line that may be read otherwise; null when that is all there is. */
function findSameBlock(old: OldText, state: EditorState, changeTo: number): number | null {
  const { tree: before, origin } = old;
  const after = syntaxTree(state);
  const cursor = after.cursorAt(changeTo, 1, MARKDOWN_ONLY);
  // Not through all that lies before it: at the end of a block that is the whole text.
  let isThere = cursor.childAfter(changeTo) || cursor.next(false);
  for (; isThere; isThere = cursor.next()) {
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
  const end = /^\s*(?:[-*+]|\d+[.)])\s*/.exec(line.text.slice(from - line.from))?.[0].length ?? 0;
  return line.text.slice(0, from - line.from + end);
}
