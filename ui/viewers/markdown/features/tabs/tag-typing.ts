import { EditorState, type Text, type TransactionSpec } from '@codemirror/state';
import { scanMdxComponentTags } from './component-tags.ts';

/** Further on, nobody looks for the tag that closes one. */
const MAX_LENGTH = 64 * 1024;

/**
 * An opening tag would swallow all text below it until somebody types the closing one. So that one comes with it, and
 * gives way to one that is typed.
 */
export const tagTyping = EditorState.transactionFilter.of((transaction) => {
  const { main } = transaction.newSelection;
  const isTyped = transaction.docChanged && transaction.isUserEvent('input.type') && main.empty;
  const completion = isTyped ? completeTag(transaction.newDoc, main.head) : null;
  return completion ? [transaction, { ...completion, sequential: true }] : transaction;
});

function completeTag(doc: Text, caret: number): TransactionSpec | null {
  const line = doc.lineAt(caret);
  const text = line.text.trimStart();
  if (caret !== line.to || !text.startsWith('<') || !text.endsWith('>')) return null;
  const [tag, ...others] = scanMdxComponentTags(text);
  if (tag?.from !== 0 || tag.to !== text.length || others.length > 0 || tag.isSelfClosing) return null;
  if (tag.isClosing) {
    const next = line.number < doc.lines ? doc.line(line.number + 1) : null;
    if (next?.text.trim() !== text) return null;
    return { changes: { from: line.from, to: next.from }, selection: { anchor: line.from + next.length } };
  }
  if (isClosed(doc.sliceString(line.from, line.from + MAX_LENGTH))) return null;
  const indentation = line.text.slice(0, line.length - text.length);
  return { changes: { from: line.to, insert: `\n${indentation}</${tag.name}>` } };
}

/** Whether something closes the first tag. */
function isClosed(text: string): boolean {
  const open: string[] = [];
  for (const { name, isClosing, isSelfClosing } of scanMdxComponentTags(text)) {
    if (isClosing && open.pop() !== name) return false;
    if (!isClosing && !isSelfClosing) open.push(name);
    if (open.length === 0) return true;
  }
  return false;
}
