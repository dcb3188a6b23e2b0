import { Facet, type EditorState } from '@codemirror/state';

type FragmentTargets = (state: EditorState) => ReadonlyMap<string, number>;

/** What a link such as `#intro` can lead to, by its id. */
export const markdownFragmentTargetsFacet = Facet.define<FragmentTargets>();

export function getMarkdownFragmentPosition(state: EditorState, fragment: string): number | null {
  const id = decodeFragment(fragment);
  const positions = state
    .facet(markdownFragmentTargetsFacet)
    .flatMap((targets) => targets(state).get(id) ?? []);
  return positions.length > 0 ? Math.min(...positions) : null;
}

function decodeFragment(fragment: string): string {
  const id = fragment.trim().replace(/^#/, '');
  try {
    return decodeURIComponent(id);
  } catch {
    return id;
  }
}
