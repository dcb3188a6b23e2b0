import { EditorState, type ChangeSpec } from '@codemirror/state';
import { findWayOfBroughtText } from '../../text/brought-text.ts';
import { getMarkdownPlansInRange } from '../plans/plans-in-range.ts';

/** A star before a space begins an item. */
const MARKS_AT_START = /^[*_~`]+(?![\s*_~`])/;
const MARKS_AT_END = /(?<![\s*_~`])[*_~`]+$/;

/**
 * What is copied has the marks of its formats. Where it comes right beside words of the same format, such as those from which
 * it was cut, one format goes on: two marks in a row would stand in the text.
 */
export const markdownJoinedFormats = EditorState.transactionFilter.of((transaction) => {
  const { startState, changes, docChanged } = transaction;
  if (!docChanged || !findWayOfBroughtText(transaction)) return transaction;
  const doubled: ChangeSpec[] = [];
  changes.iterChanges((from, to, newFrom, newTo, inserted) => {
    if (from !== to) return;
    const text = inserted.toString();
    const [first] = MARKS_AT_START.exec(text) ?? [];
    const [last] = MARKS_AT_END.exec(text) ?? [];
    for (const { plan } of getMarkdownPlansInRange(startState, from, from)) {
      if (plan.presentation !== 'inlineMark') continue;
      const { sourceRange, contentRange } = plan;
      const mark = startState.sliceDoc(sourceRange.from, contentRange.from);
      if (mark !== startState.sliceDoc(contentRange.to, sourceRange.to)) continue; // a link
      /** Its mark may stand on either side of the place. */
      const join = (markFrom: number, insertedFrom: number): void => {
        const at = markFrom === from ? newTo : newFrom - mark.length;
        for (const start of [insertedFrom, at]) doubled.push({ from: start, to: start + mark.length });
      };
      const isPair = text.split(mark).length > 2;
      if (!isPair) continue;
      if (first === mark && [contentRange.to, sourceRange.to].includes(from)) join(contentRange.to, newFrom);
      else if (last === mark && [sourceRange.from, contentRange.from].includes(from))
        join(sourceRange.from, newTo - mark.length);
    }
  });
  return doubled.length === 0 ? transaction : [transaction, { changes: doubled, sequential: true }];
});
