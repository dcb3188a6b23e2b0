/*
 * Collects the ids of inline HTML elements with their document positions, by walking the syntax
 * tree once and remembering the result for that tree.
 */
import { syntaxTree } from '@codemirror/language';
import type { EditorState } from '@codemirror/state';
import { IterMode, type Tree } from '@lezer/common';
import { isInlineContainer } from '../../syntax/collect-elements.ts';
import { getMarkdownInlineHtml } from './inline-html.ts';

/**
 * A new parse result is a new tree and is read afresh; positions therefore fit the tree they were
 * read from.
 */
const known = new WeakMap<Tree, ReadonlyMap<string, number>>();

/** The places that authors have named with `<a id="…">` and the like; of two with one name, the first. */
export function getMarkdownInlineHtmlAnchors(state: EditorState): ReadonlyMap<string, number> {
  const tree = syntaxTree(state);
  const anchors = known.get(tree) ?? readAnchors(state, tree);
  known.set(tree, anchors);
  return anchors;
}

function readAnchors(state: EditorState, tree: Tree): ReadonlyMap<string, number> {
  const anchors = new Map<string, number>();
  tree.iterate({
    mode: IterMode.IgnoreMounts | IterMode.IgnoreOverlays,
    enter(ref) {
      // Other nodes are only passed through on the way down to inline containers.
      if (!isInlineContainer(ref)) return true;
      for (const { from, inlineHtml } of getMarkdownInlineHtml(ref, state)) {
        const id = inlineHtml.attributes.find(({ name }) => name === 'id')?.value;
        // An empty id names nothing and is skipped.
        if (id && !anchors.has(id)) anchors.set(id, from);
      }
      // The container's inline HTML has been read as a whole, so its children need no visit.
      return false;
    },
  });
  return anchors;
}
