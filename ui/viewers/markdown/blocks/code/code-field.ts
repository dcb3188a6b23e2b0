import { syntaxTree } from '@codemirror/language';
import type { ChangeSpec } from '@codemirror/state';
import { embeddedEdit } from '../../contract/embedded-edit.ts';
import { closestNode, isFencedCode } from '../../syntax/closest-node.ts';
import { connectBlockField, type BlockField } from '../block-field.ts';
import type { MountedBlock } from '../block-widget.ts';
import { changeCode, readCodeFence, type CodeFence } from './code-fence.ts';
import { listenToCodeKeys } from './code-keys.ts';

/** A field for what stands between the fences of a block. */
export function connectCodeField(text: HTMLTextAreaElement, block: MountedBlock): BlockField {
  text.wrap = 'off';
  text.spellcheck = false;
  text.dataset['mdBlockField'] = '';
  text.dataset['mvScrollbar'] = 'horizontal';
  const field = connectBlockField(text, block, (next, userEvent) =>
    writeFence(block, userEvent, (fence) => changeCode(fence, next, block.view.state.doc)),
  );
  listenToCodeKeys(text, field, block);
  return field;
}

/** The fence is read anew at every change: others may have moved or rewritten it. */
export function writeFence(
  { view, getPosition }: MountedBlock,
  userEvent: string,
  change: (fence: CodeFence) => readonly ChangeSpec[],
): boolean {
  const position = getPosition();
  if (position === null || view.state.readOnly) return false;
  const line = view.state.doc.lineAt(position);
  const start = line.from + /^[\s>]*/.exec(line.text)![0].length;
  const node = closestNode(syntaxTree(view.state).resolveInner(start, 1), isFencedCode);
  if (!node) return false;
  view.dispatch({
    changes: change(readCodeFence(node, view.state.doc)),
    annotations: embeddedEdit.of(true),
    userEvent,
  });
  return true;
}
