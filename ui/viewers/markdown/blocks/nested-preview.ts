/*
 * Builds read-only editors inside a block of another editor and keeps them in step with it. Each
 * preview starts with the host's language, features and context facets; from then on only the
 * context facets are carried over, by a listener on the host that looks up its previews in a
 * shared map. Aborting the signal takes a preview out of that map and destroys it.
 */
import { language } from '@codemirror/language';
import { Compartment, EditorState, type Extension, type Facet } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { markdownFeatureCompositionFacet } from '../contract/feature.ts';
import {
  markdownAssetUrlResolverFacet,
  markdownDocumentPathFacet,
  markdownLinkCommandsFacet,
  markdownLinkGraphFacet,
} from '../contract/host-context.ts';
import { markdownLocalizationFacet } from '../contract/localization.ts';
import { markdownEmbeds } from '../embeds/asset-broker.ts';
import { markdownLinkOpening } from '../links/open-links.ts';
import { markdownProjectionExtension } from '../live-preview/projection.ts';

/** What a part of a document knows of the place of the document. */
const CONTEXT = [
  markdownAssetUrlResolverFacet,
  markdownDocumentPathFacet,
  markdownLinkCommandsFacet,
  markdownLinkGraphFacet,
  markdownLocalizationFacet,
] as unknown as readonly Facet<unknown, unknown>[];

/**
 * One compartment serves all previews, since each editor state holds its own content for it.
 */
const context = new Compartment();
/**
 * Keyed weakly by host, so an entry does not keep a closed editor alive.
 */
const previews = new WeakMap<EditorView, Set<EditorView>>();

/** Draws a text in a block like a document of its own, to be read only. It ends with the signal. */
export function showNestedPreview(
  view: EditorView,
  parent: HTMLElement,
  text: string,
  signal: AbortSignal,
): void {
  const { state } = view;
  const features = state.facet(markdownFeatureCompositionFacet);
  const preview = new EditorView({
    parent,
    state: EditorState.create({
      doc: text,
      extensions: [
        state.facet(language) ?? [],
        features ? markdownFeatureCompositionFacet.of(features) : [],
        markdownProjectionExtension,
        markdownLinkOpening,
        markdownEmbeds,
        nestedPreviewContext,
        EditorView.lineWrapping,
        EditorView.contentAttributes.of({ role: 'document' }),
        EditorView.editable.of(false),
        EditorState.readOnly.of(true),
        context.of(readContext(state)),
      ],
    }),
  });
  const siblings = previews.get(view) ?? new Set();
  previews.set(view, siblings.add(preview));
  // The signal must still be live at the call: an earlier abort fires no event.
  signal.addEventListener('abort', () => {
    siblings.delete(preview);
    preview.destroy();
  });
}

/** Links lead elsewhere when the project changes, also those in blocks. */
export const nestedPreviewContext = EditorView.updateListener.of(({ view, startState, state }) => {
  const nested = previews.get(view);
  // Values are compared by identity, so plain typing stops here.
  if (!nested || !CONTEXT.some((facet) => startState.facet(facet) !== state.facet(facet))) return;
  // A preview carries this listener too, so the change travels on to previews nested within it.
  for (const preview of nested) preview.dispatch({ effects: context.reconfigure(readContext(state)) });
});

/**
 * Each combined value goes back in as a single input.
 */
function readContext(state: EditorState): Extension {
  return CONTEXT.map((facet) => facet.of(state.facet(facet)));
}
