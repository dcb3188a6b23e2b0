/*
 * Renders the viewer renderer into a page and compares the text that comes out. The first table
 * covers viewers that draw themselves, the second those that need a host.
 */
import { expect, test } from 'vitest';
import { render } from '../../fixtures/render.tsx';
import type { PresetViewerContribution, PresetViewerRenderContext } from '../../viewers/viewer-contract.ts';
import { PresetViewerRenderer } from './preset-viewer-renderer.tsx';
import { PresetViewerRuntimeHostProvider } from './preset-viewer-runtime-host.tsx';

/**
 * The renderer joins the traits and looks into the resource policy without a check, so even the
 * barest viewer needs these two.
 */
const MANIFEST = { surfaceTraits: [], resourcePolicy: {} };
const contextOf = (canEdit: boolean) =>
  ({ content: 'text', canEdit, document: { path: 'a' } }) as unknown as PresetViewerRenderContext;
const host = {
  renderIsolatedSurface: ({ context }: { context: PresetViewerRenderContext }) =>
    `view of ${context.content}`,
};

test.each([
  ['lays out what is read', false, 'TEXT'],
  ['leaves alone what is edited', true, 'text'],
])('a viewer %s', (_, canEdit, expected) => {
  // Upper case makes it visible whether the text was normalized: "text" becomes "TEXT" unless
  // canEdit is true.
  const viewer = {
    ...MANIFEST,
    normalizeContent: (text: string) => text.toUpperCase(),
    render: ({ content }: PresetViewerRenderContext) => content,
  } as unknown as PresetViewerContribution;
  render(<PresetViewerRenderer viewer={viewer} context={contextOf(canEdit)} />);
  expect(document.body.textContent).toBe(expected);
});

test.each([
  ['the host draws it', host, 'view of text'],
  ['there is no host', null, 'This view isn’t available in this window.'],
])('a viewer outside the page: %s', (_, adapter, expected) => {
  // The manifest has neither render nor load, so the adapter decides: it draws the view, or null
  // leads to the message.
  render(
    <PresetViewerRuntimeHostProvider adapter={adapter}>
      <PresetViewerRenderer
        viewer={MANIFEST as unknown as PresetViewerContribution}
        context={contextOf(false)}
      />
    </PresetViewerRuntimeHostProvider>,
  );
  expect(document.body.textContent).toContain(expected);
});
