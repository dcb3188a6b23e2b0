/*
 * Sends documents and small made-up packs through the routing and compares a shortened form of the
 * route. The table starts from a document, so the core viewer and the file format take part. The
 * last test calls `resolveViewerRoute` directly, because the document version passes on no
 * preferred pack.
 */
import { expect, test } from 'vitest';
import type { ViewerPackContribution } from '#shared/plug-ins/viewer-pack-records.ts';
import { resolveViewerRoute, type ViewerRouteResult } from '#shared/plug-ins/viewer-pack-route.ts';
import type { EditorDocument } from './viewer-contract.ts';
import { resolveViewerRouteForDocument } from './viewer-pack-routing.ts';

const file = (name: string, fields: Partial<EditorDocument> = {}): EditorDocument => ({
  path: name,
  name,
  type: 'file',
  sourceKind: 'local',
  ...fields,
});

/**
 * Holds only the fields that these tests need, hence the cast. The entry follows from the id, so
 * pack `tar` shows up as `tar.html`.
 */
const pack = (pluginId: string, extension: string, mimeType: string, enabled = true) =>
  ({
    pluginId,
    enabled,
    viewer: { entry: `${pluginId}.html` },
    formats: [{ extensions: [extension], mimeTypes: [mimeType] }],
  }) as unknown as ViewerPackContribution;

const snapshotOf = (...contributions: ViewerPackContribution[]) => ({
  sequence: 1,
  generatedAt: '',
  contributions,
  unusable: [],
});

/**
 * A single pack becomes its entry, a choice the list of ids, a refusal its reason, and the rest
 * the kind, such as `core`.
 */
function describeRoute(route: ViewerRouteResult): unknown {
  if (route.kind === 'plugin') return route.entry;
  if (route.kind === 'chooser') return route.candidates.map(({ pluginId }) => pluginId);
  return route.kind === 'unsupported' ? route.reason : route.kind;
}

// For a.xy as text/plain the routing withholds the media type, so a pack that names xy gets the
// file and one that names only text/plain does not.
test.each([
  ['the longest extension', file('a.TAR.gz'), [pack('gz', 'gz', ''), pack('tar', 'tar.gz', '')], 'tar.html'],
  [
    'an extension before a type',
    file('a.gz', { mimeType: 'x/y' }),
    [pack('b', 'gz', ''), pack('a', '', 'x/y')],
    'b.html',
  ],
  ['a type with parameters', file('a', { mimeType: 'X/Y; z=1' }), [pack('a', '', 'x/y')], 'a.html'],
  ['several that fit', file('a.gz'), [pack('z', '.GZ', ''), pack('a', 'gz', '')], ['a', 'z']],
  ['none that is off', file('a.gz'), [pack('a', 'gz', '', false)], 'no-match'],
  ['none for the cloud', file('a.gz', { sourceKind: 'cloud' }), [pack('a', 'gz', '')], 'cloud-source'],
  ['none for text', file('a.txt'), [pack('a', 'txt', '')], 'core'],
  ['its own kind of text', file('a.xy', { mimeType: 'text/plain' }), [pack('a', 'xy', '')], 'a.html'],
  ['none for any text', file('a.xy', { mimeType: 'text/plain' }), [pack('a', '', 'text/plain')], 'core'],
])('a pack is found by %s', (_, document, packs, expected) => {
  expect(describeRoute(resolveViewerRouteForDocument(document, snapshotOf(...packs)))).toEqual(expected);
});

test('the user may prefer one of the packs that fit best', () => {
  const prefer = (preferredPluginId: string) =>
    describeRoute(
      resolveViewerRoute({
        coreViewerId: 'binary-placeholder',
        extensions: ['gz'],
        mimeTypes: ['x/y'],
        snapshot: snapshotOf(pack('a', 'gz', ''), pack('b', 'gz', ''), pack('c', '', 'x/y')),
        sourceKind: 'local',
        preferredPluginId,
      }),
    );
  // Pack b ties with a on the extension, so the preference decides. Pack c fits by media type
  // only, so preferring it leaves the choice between a and b.
  expect(['b', 'c'].map(prefer)).toEqual(['b.html', ['a', 'b']]);
});
