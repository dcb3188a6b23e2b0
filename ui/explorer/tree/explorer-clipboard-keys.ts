/*
 * Maps Ctrl or Cmd with C, X, D or V to the commands it is given. A key that leads to no command
 * returns false and stays untouched, so the browser or another handler can still use it.
 */
import type { KeyboardEvent } from 'react';
import type { DataNode } from '../../core/data-node.ts';

type NodesCommand = (nodes: readonly DataNode[]) => void | Promise<void>;

export interface ExplorerClipboardCommands {
  readonly onCopyNodes?: NodesCommand | undefined;
  readonly onCutNodes?: NodesCommand | undefined;
  /** What was cut stays where it is after all. */
  readonly onForgetCut?: (() => void) | undefined;
  readonly onDuplicateNodes?: NodesCommand | undefined;
  readonly onPasteNodes?: ((targetFolderPath: string | null) => void | Promise<void>) | undefined;
}

/** True when the key was a shortcut of the clipboard and has been handled. */
export function runExplorerClipboardKey(
  event: KeyboardEvent,
  selectedNodes: readonly DataNode[],
  commands: ExplorerClipboardCommands & { readonly currentFolderPath: string | null },
): boolean {
  // Repeats are ignored, or holding the keys down would paste or duplicate again and again.
  if (!(event.metaKey || event.ctrlKey) || event.shiftKey || event.altKey || event.repeat) return false;
  // In a text field these keys belong to the text, not to the entries.
  if (isEditable(event.target)) return false;
  const { onCopyNodes, onCutNodes, onPasteNodes, onDuplicateNodes, currentFolderPath } = commands;
  const withNodes = (command: NodesCommand | undefined) =>
    command && selectedNodes.length > 0 ? () => command(selectedNodes) : undefined;
  // Lower case, because Caps Lock turns "c" into "C". Pasting needs no selection, just a command.
  const run = {
    c: withNodes(onCopyNodes),
    x: withNodes(onCutNodes),
    d: withNodes(onDuplicateNodes),
    v: onPasteNodes && (() => onPasteNodes(currentFolderPath)),
  }[event.key.toLowerCase()];
  if (!run) return false;
  event.preventDefault();
  event.stopPropagation();
  // Starting inside then turns a synchronous throw into a rejection, so both kinds of failure
  // reach the catch.
  Promise.resolve()
    .then(run)
    .catch((error: unknown) => console.error('Unable to run explorer clipboard command:', error));
  return true;
}

export function isEditable(target: EventTarget): boolean {
  return (
    target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea, select'))
  );
}
