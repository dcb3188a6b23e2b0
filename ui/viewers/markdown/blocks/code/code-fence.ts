import type { ChangeSpec, Text } from '@codemirror/state';
import type { SyntaxNode } from '@lezer/common';
import { findTextChange } from '#shared/files/text-changes.ts';
import type { SourceRange } from '../../contract/elements.ts';
import {
  parseMarkdownCodeFenceInfo,
  sanitizeCodeLanguage,
  type MarkdownCodeFenceInfo,
} from './fence-info.ts';

/**
 * A block of code between its fences, as the parser sees it. In a list or a quote each line has a prefix that is no part
 * of the code.
 */
export interface CodeFence extends MarkdownCodeFenceInfo {
  readonly code: string;
  /** What each line of the code takes of the document, without its prefix. */
  readonly lines: readonly SourceRange[];
  readonly opening: SourceRange;
  /** Null while nothing closes the block. */
  readonly closing: SourceRange | null;
  readonly info: SourceRange;
  /** A list or a quote. */
  readonly isInContainer: boolean;
}

export function readCodeFence(node: SyntaxNode, doc: Text): CodeFence {
  const { firstChild, lastChild } = node;
  const opening = { from: firstChild!.from, to: firstChild!.to };
  const isClosed = lastChild!.name === 'CodeMark' && lastChild!.from > opening.from;
  const closing = isClosed ? { from: lastChild!.from, to: lastChild!.to } : null;
  const second = firstChild!.nextSibling;
  const info =
    second?.name === 'CodeInfo' ? { from: second.from, to: second.to } : { from: opening.to, to: opening.to };
  const lines = readLines(node, doc, closing);
  return {
    ...parseMarkdownCodeFenceInfo(doc.sliceString(info.from, info.to)),
    code: lines.map(({ from, to }) => doc.sliceString(from, to)).join('\n'),
    lines,
    opening,
    closing,
    info,
    isInContainer: node.parent?.name !== 'Document',
  };
}

function readLines(node: SyntaxNode, doc: Text, closing: SourceRange | null): readonly SourceRange[] {
  const texts = node.getChildren('CodeText');
  const firstNumber = doc.lineAt(node.from).number + 1;
  const lastNumber = closing ? doc.lineAt(closing.from).number - 1 : doc.lineAt(node.to).number;
  const lines: SourceRange[] = [];
  let index = 0;
  for (let number = firstNumber; number <= lastNumber; number += 1) {
    const line = doc.line(number);
    // One node may go over several lines; where a line has a prefix, a new one begins behind it.
    while (index < texts.length && texts[index]!.to <= line.from) index += 1;
    const text = texts[index];
    const hasText = text !== undefined && text.from < line.to;
    lines.push({ from: hasText ? Math.max(line.from, text.from) : line.to, to: line.to });
  }
  return lines;
}

/** What turns the code into `next`: only what differs changes, and new lines get the prefix of the others. */
export function changeCode(fence: CodeFence, next: string, doc: Text): readonly ChangeSpec[] {
  const change = findTextChange(fence.code, next);
  if (!change) return [];
  const fenceLine = doc.lineAt(fence.opening.from);
  const prefix = getLinePrefix(fence, doc);
  const insert = change.insert.replaceAll('\n', `\n${prefix}`);
  const longer = lengthenFences(fence, next, doc);
  if (fence.lines.length === 0) return [{ from: fenceLine.to, insert: `\n${prefix}${insert}` }, ...longer];
  const from = toPosition(fence, change.from);
  // An empty line may lack the prefix, but a letter without it would end the block.
  const isEmpty = fence.lines.some((line) => line.from === from && line.to === from);
  const missing = isEmpty ? prefix.slice(from - doc.lineAt(from).from) : '';
  return [{ from, to: toPosition(fence, change.to), insert: missing + insert }, ...longer];
}

/** What stands before each line of the code. */
function getLinePrefix({ lines, opening, isInContainer }: CodeFence, doc: Text): string {
  const written = lines.find(({ from, to }) => to > from)?.from;
  const position = written ?? opening.from;
  const before = doc.sliceString(doc.lineAt(position).from, position);
  if (written !== undefined) return before;
  return isInContainer ? before.replace(/[^\s>]/g, ' ') : ''; // the mark of a list stands only once
}

export function changeLanguage({ info }: CodeFence, language: string, doc: Text): ChangeSpec {
  const [word = ''] = doc.sliceString(info.from, info.to).split(/\s/, 1);
  const name = sanitizeCodeLanguage(language);
  const isAttribute = word.includes('=') || /^\d+:\d+:/.test(word);
  if (isAttribute) return { from: info.from, insert: name === '' ? '' : `${name} ` };
  return { from: info.from, to: info.from + word.length, insert: name };
}

function toPosition({ lines }: CodeFence, offset: number): number {
  let rest = offset;
  for (const { from, to } of lines) {
    if (rest <= to - from) return from + rest;
    rest -= to - from + 1;
  }
  return lines.at(-1)!.to;
}

/** Where a change of the document ends in the code; null for one that begins outside. */
export function findCodeOffset({ lines, opening }: CodeFence, { from, to }: SourceRange): number | null {
  if (lines.length === 0 || from <= opening.to || from > lines.at(-1)!.to) return null;
  let offset = 0;
  for (const line of lines) {
    if (to <= line.to) return offset + Math.max(0, to - line.from);
    offset += line.to - line.from + 1;
  }
  return offset - 1;
}

/** Code that holds a fence of its own needs longer ones around it. */
function lengthenFences({ opening, closing }: CodeFence, code: string, doc: Text): readonly ChangeSpec[] {
  const mark = doc.sliceString(opening.from, opening.from + 1);
  const longest = code.split('\n').reduce((length, line) => {
    const run = /^\s*([`~]+)\s*$/.exec(line)?.[1] ?? '';
    return run.startsWith(mark) ? Math.max(length, run.length) : length;
  }, 0);
  const missing = longest + 1 - (opening.to - opening.from);
  if (longest < 3 || missing <= 0) return [];
  const insert = mark.repeat(missing);
  return [{ from: opening.from, insert }, ...(closing ? [{ from: closing.from, insert }] : [])];
}
