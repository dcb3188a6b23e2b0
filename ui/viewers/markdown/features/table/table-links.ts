import { ViewPlugin, type ViewUpdate } from '@codemirror/view';
import { markdownLinkGraphFacet } from '../../contract/host-context.ts';

/** The tables of an editor learn when links may lead elsewhere. */
export const tableLinks = ViewPlugin.define(() => ({
  listeners: new Set<() => void>(),
  update({ startState, state }: ViewUpdate) {
    const [before, after] = [startState, state].map((each) => each.facet(markdownLinkGraphFacet)?.revision);
    if (before !== after) for (const listener of this.listeners) queueMicrotask(listener);
  },
}));
