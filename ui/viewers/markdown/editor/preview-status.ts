/*
 * Hands the failed state of the drawing to a callback, once at the start if it has failed and then
 * at each change; without the projection field it counts as not failed, and destroying the plugin
 * reports false.
 */
import type { Extension } from '@codemirror/state';
import { ViewPlugin, type EditorView } from '@codemirror/view';
import { markdownProjectionField } from '../live-preview/projection.ts';

/** Tells whether drawing has failed, so that the text is seen as source. */
export function followMarkdownPreview(onFailure: (hasFailed: boolean) => void): Extension {
  return ViewPlugin.define((view) => {
    let known = false;
    function follow({ state }: Pick<EditorView, 'state'>): void {
      const hasFailed = state.field(markdownProjectionField, false)?.hasFailed ?? false;
      if (hasFailed !== known) onFailure(hasFailed);
      known = hasFailed;
    }
    follow(view);
    return { update: follow, destroy: () => onFailure(false) };
  });
}
