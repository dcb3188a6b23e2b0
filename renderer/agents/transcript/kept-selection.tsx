/*
 * Carries a selection across an update of its children: its ends are read just before React
 * changes the page and set again just after, where the change has moved them.
 */
import { Component, type ReactNode } from 'react';

interface Selected {
  readonly anchorNode: Node;
  readonly anchorOffset: number;
  readonly focusNode: Node;
  readonly focusOffset: number;
}

/** A text that grows is written anew, and the browser forgets what was selected in it. */
export class KeptSelection extends Component<{ readonly children: ReactNode }> {
  override getSnapshotBeforeUpdate(): Selected | null {
    const selection = getSelection();
    if (!selection || selection.isCollapsed) return null;
    const { anchorNode, anchorOffset, focusNode, focusOffset } = selection;
    // React hands this to `componentDidUpdate` as its third argument; null means that there is
    // nothing to restore.
    return anchorNode && focusNode && { anchorNode, anchorOffset, focusNode, focusOffset };
  }

  override componentDidUpdate(_: unknown, __: unknown, selected: Selected | null): void {
    if (!selected) return;
    const { anchorNode, anchorOffset, focusNode, focusOffset } = selected;
    const selection = getSelection();
    const isSame = selection?.anchorOffset === anchorOffset && selection.focusOffset === focusOffset;
    // Nodes that the update took off the page cannot hold a selection any more.
    if (isSame || !anchorNode.isConnected || !focusNode.isConnected) return;
    // Anchor and focus keep their roles, so a selection made backwards stays backwards.
    selection?.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset);
  }

  override render(): ReactNode {
    return this.props.children;
  }
}
