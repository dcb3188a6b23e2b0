import { Facet, type EditorState } from '@codemirror/state';
import { getMarkdownHeadingPosition } from './heading-index.ts';

type FragmentTargets = (state: EditorState) => ReadonlyMap<string, number>;

/** Places that a document names itself, such as anchors in HTML. */
export const markdownFragmentTargetsFacet = Facet.define<FragmentTargets>();

/** Where `#intro` leads; what the document names itself counts before its headings. */
export function getMarkdownFragmentPosition(state: EditorState, fragment: string): number | null {
  const id = decodeFragment(fragment);
  const positions = state
    .facet(markdownFragmentTargetsFacet)
    .flatMap((targets) => targets(state).get(id) ?? []);
  return positions.length > 0 ? Math.min(...positions) : getMarkdownHeadingPosition(state, id);
}

function decodeFragment(fragment: string): string {
  const id = fragment.trim().replace(/^#/, '');
  try {
    return decodeURIComponent(id).trim();
  } catch {
    return id;
  }
}
