import { syntaxTree } from '@codemirror/language';
import { EditorState, type Text, type Transaction, type TransactionSpec } from '@codemirror/state';
import { findWayOfBroughtText } from '../../text/brought-text.ts';
import { closestNode } from '../syntax/closest-node.ts';
import { withOrderedNumbers } from './renumber-lists.ts';

/*
 * What is pasted or dropped knows nothing of the place where it comes. In a list or a quote each of its lines needs what
 * stands before the others there, and a block begins and ends with a line: a fence behind other text is none, and the
 * next one would turn all that follows into code.
 */

const ITEM = /^(?:[-*+]|\d+[.)])[ \t]+(?:\[[ xX]\][ \t]+)?/;
const HEADING = /^#{1,6}[ \t]+/;
const OTHER_BLOCK = /^(?:`{3}|~{3}|\$\$|>|.*\|.*\n[ \t|:]*-[-\s|:]*(?:\n|$))/;
/** The last line of a table or between fences. */
const BLOCK_END = /(?:^|\n)[ \t]*(?:`{3,}|~{3,}|\$\$|\|.*\|)[ \t]*$/;

interface Insertion {
  readonly from: number;
  readonly to: number;
  readonly insert: string;
}

/** What stands before a text in its line, such as `> - [ ] `. */
interface Place {
  /** In code and the like no mark means anything. */
  readonly isSource: boolean;
  /** Before each line in the same quote and item. */
  readonly inside: string;
  /** Before an item beside the one that begins here. */
  readonly beside: string;
  /** The mark of the item or heading that begins here. */
  readonly sign: { readonly from: number; readonly isHeading: boolean } | null;
  readonly textFrom: number;
}

interface CopiedText extends Pick<Place, 'inside' | 'beside'> {
  readonly text: string;
}

/**
 * What was copied last, when it began within a line of a list or quote: its other lines still have what stands before them
 * there.
 */
let lastCopied: CopiedText | null = null;

export function rememberCopiedText(state: EditorState, from: number, text: string): void {
  const { isSource, textFrom, inside, beside } = readPlace(state, from);
  const areOthersMarked = !isSource && inside !== '' && from > textFrom && text.includes('\n');
  lastCopied = areOthersMarked ? { text, inside, beside } : null;
}

export const markdownPastedLines = EditorState.transactionFilter.of((transaction) => {
  const userEvent = findWayOfBroughtText(transaction);
  return (userEvent && fitLines(transaction, userEvent)) || transaction;
});

type Change = Pick<Transaction, 'startState' | 'changes' | 'newSelection'>;

function fitLines(
  { startState: state, changes, newSelection }: Change,
  userEvent: string,
): TransactionSpec | null {
  const removed: Insertion[] = [];
  const inserted: Insertion[] = [];
  changes.iterChanges((from, to, _from, _to, text: Text) => {
    (text.length > 0 ? inserted : removed).push({ from, to, insert: text.toString() });
  });
  const [given] = inserted;
  const isMovedNowhere = userEvent === 'move.drop' && removed.length === 0;
  if (!given || inserted.length > 1 || isMovedNowhere) return null;

  const place = readPlace(state, given.from);
  const copied = !place.isSource && lastCopied?.text === given.insert ? lastCopied : null;
  const isReady = place.isSource || copied !== null;
  const pasted = isReady ? given : { ...given, insert: leaveQuotes(given.insert, place.inside) };
  const fitted =
    (copied ? null : placeBeside(state, pasted, place)) ?? placeInside(state, pasted, place, copied);
  if (!copied && fitted.insert === given.insert && fitted.from === given.from) return null;
  const edited = state.changes([...removed, fitted]);
  const head = edited.mapPos(given.to, 1);
  const edit = {
    changes: edited,
    selection: { anchor: newSelection.main.empty ? head : edited.mapPos(given.from, -1), head },
    scrollIntoView: true,
    userEvent,
    filter: false, // it fits now
  };
  return copied || ITEM.test(fitted.insert.trimStart()) ? withOrderedNumbers(state, edit) : edit;
}

function readPlace(state: EditorState, position: number): Place {
  const tree = syntaxTree(state);
  const source = closestNode(tree.resolveInner(position, -1), ({ name }) =>
    /^(?:FencedCode|HTMLBlock|HTMLFlow|MathBlock)$/.test(name),
  );
  const end = source?.from ?? position;
  const line = state.doc.lineAt(end);
  let sign: Place['sign'] = null;
  let marksTo = line.from;
  tree.iterate({
    from: line.from,
    to: end,
    enter({ name, from, to }) {
      if (from < line.from || from >= end || !/^(?:Quote|List|Header)Mark$/.test(name)) return;
      if (state.doc.sliceString(marksTo, from).trim() !== '') return; // a heading may end with its marks, too
      sign = name === 'QuoteMark' ? null : { from, isHeading: name === 'HeaderMark' };
      marksTo = to;
    },
  });
  const { from: signFrom, isHeading } = (sign as Place['sign']) ?? { from: null, isHeading: false };
  const read = (to: number) => state.doc.sliceString(line.from, to);
  const marks = read(marksTo) + /^[ \t]*/.exec(state.doc.sliceString(marksTo, end))![0];
  const box = signFrom === null ? '' : (/^\[[ xX]\][ \t]+/.exec(read(end).slice(marks.length))?.[0] ?? '');
  const asPrefix = (text: string) => text.replace(/[^\s>]/g, ' ');
  const beside = signFrom === null ? marks : read(signFrom);
  return {
    isSource: source !== null,
    inside: asPrefix(isHeading ? beside : marks),
    beside: asPrefix(beside),
    sign,
    textFrom: line.from + marks.length + box.length,
  };
}

/**
 * Items and headings bring their own marks: behind those of another line they would begin a list within the list. No other
 * block fits into a heading either.
 */
function placeBeside(
  state: EditorState,
  { from, to, insert }: Insertion,
  { isSource, sign, textFrom, beside }: Place,
): Insertion | null {
  if (isSource || !sign || from !== textFrom) return null;
  const text = removeIndentation(insert);
  const leavesHeading = sign.isHeading && text.includes('\n') && isBlock(text);
  if (!leavesHeading && !ITEM.test(text) && !HEADING.test(text)) return null;
  const lines = addPrefix(text.replace(/\n$/, ''), beside);
  const isAbove = from === to && hasTextBehind(state, to) && (leavesHeading || text.endsWith('\n'));
  if (isAbove) {
    const lineFrom = state.doc.lineAt(from).from;
    return { from: lineFrom, to: lineFrom, insert: `${beside}${lines}\n` };
  }
  const isSameKind = HEADING.test(text) === sign.isHeading;
  return leavesHeading || isSameKind ? { from: sign.from, to, insert: lines } : null;
}

function placeInside(
  state: EditorState,
  { from, to, insert }: Insertion,
  { isSource, sign, textFrom, inside, beside }: Place,
  copied: CopiedText | null,
): Insertion {
  const text = removeIndentation(insert);
  const hasLines = !isSource && insert.includes('\n');
  const isBehindText = hasLines && !copied && isBlock(text) && from > textFrom;
  const prefix = isBehindText && ITEM.test(text) && sign ? beside : inside;
  const isBeforeText = hasTextBehind(state, to);
  const endsLine = insert.endsWith('\n') || (hasLines && isBeforeText && BLOCK_END.test(insert));
  const lines = (isBehindText ? `\n${text}` : insert).replace(/\n$/, '');
  const hasNextLine = endsLine && (isBeforeText || inside === ''); // else it would hold nothing but marks
  const fitted = copied ? changePlace(lines, copied, { inside, beside }) : addPrefix(lines, prefix);
  return { from, to, insert: fitted + (hasNextLine ? `\n${prefix}` : '') };
}

/** Lines in the same item are in this one now, and all others beside it. */
function changePlace(text: string, old: CopiedText, place: Pick<Place, 'inside' | 'beside'>): string {
  const [first, ...others] = text.split('\n');
  const change = (line: string) => {
    const side = line.startsWith(old.inside) ? 'inside' : 'beside';
    let shared = 0;
    while (shared < old[side].length && line[shared] === old[side][shared]) shared += 1;
    const rest = line.slice(shared);
    return rest === '' ? place[side].trimEnd() : place[side] + rest;
  };
  return [first, ...others.map(change)].join('\n');
}

/** What was in a quote elsewhere is in this one now, not in one more. */
function leaveQuotes(text: string, inside: string): string {
  let left = text;
  for (let quotes = inside.split('>').length - 1; quotes > 0; quotes -= 1) {
    const lines = left.replace(/\n$/, '').split('\n');
    if (!lines.every((line) => /^\s*>/.test(line))) break;
    left = left.replace(/^[ \t]*> ?/gm, '');
  }
  return left;
}

function isBlock(text: string): boolean {
  return [ITEM, HEADING, OTHER_BLOCK].some((start) => start.test(text));
}

function hasTextBehind({ doc }: EditorState, position: number): boolean {
  return doc.sliceString(position, doc.lineAt(position).to).trim() !== '';
}

/** Of the first line, from all. */
function removeIndentation(text: string): string {
  const [indentation] = /^[ \t]*/.exec(text)!;
  return indentation === ''
    ? text
    : text.replaceAll(new RegExp(`^[ \\t]{1,${indentation.length}}`, 'gm'), '');
}

/** To all lines but the first. */
function addPrefix(text: string, prefix: string): string {
  if (prefix === '') return text;
  const [first, ...others] = text.split('\n');
  return [first, ...others.map((line) => (line.trim() === '' ? prefix.trimEnd() : prefix + line))].join('\n');
}
