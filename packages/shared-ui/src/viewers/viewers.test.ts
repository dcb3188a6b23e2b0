/*
 * Checks how a document finds its viewer among the built-in ones and the plug-ins, and what access
 * follows from its content. The cases build small documents and packs and call the resolvers
 * directly, without rendering. In the tables the first column completes the title of the test and
 * the last is the expected result.
 */
import { expect, test } from 'vitest';
import {
  getPresetViewerDefinitionForViewerId,
  PRESET_VIEWER_MANIFEST,
} from '#shared/viewers/preset-viewer-manifest.ts';
import type { ViewerPackContribution } from '#shared/viewers/viewer-pack-records.ts';
import { FILE_FORMATS, UNKNOWN_FORMAT } from '../core/file-formats.ts';
import { resolveEditorAccess } from './editor-access.ts';
import type { EditorDocument } from './viewer-contract.ts';
import { resolveViewerRouteForDocument } from './viewer-pack-routing.ts';
import { getDocumentInputNeeds, resolveEditorViewer } from './viewer-registry.ts';

const file = (name: string, fields: Partial<EditorDocument> = {}): EditorDocument => ({
  path: name,
  name,
  type: 'file',
  sourceKind: 'local',
  ...fields,
});

test('each format has exactly one viewer', () => {
  for (const { defaultViewer } of [...FILE_FORMATS, UNKNOWN_FORMAT]) {
    // The result is dropped, so this loop can fail only when the lookup throws for a viewer id.
    getPresetViewerDefinitionForViewerId(defaultViewer);
  }
  // Both sorts of id go into one list, so a name repeated within an entry or across entries makes
  // the set smaller than the list.
  const names = PRESET_VIEWER_MANIFEST.flatMap(({ id, formatViewerIds }) => [id, ...formatViewerIds]);
  expect(new Set(names).size).toBe(names.length);
});

test('a file of unknown kind is read, and edited when it holds text', () => {
  const needs = (name: string) =>
    getDocumentInputNeeds({ id: name, path: name, name, type: 'binary' }).content;
  // 'deploy' has no extension to go by, so its content is asked for; 'a.zip' needs none.
  expect([needs('deploy'), needs('a.zip')]).toEqual([true, false]);
  expect(resolveEditorViewer(file('deploy', { type: 'binary', mimeType: 'text/plain' })).viewer.id).toBe(
    'text',
  );
});

// Only a string together with a version is editable. The empty string counts as a whole text, so a
// truthiness check on the content would break the first row.
test.each([
  ['a whole text', { content: '', version: 'v1' }, 'editable'],
  ['a text that may be cut', { content: 'beginning' }, 'read-only'],
  ['no text', { content: null, version: 'v1' }, 'read-only'],
])('a document with %s is %s', (_, fields, kind) => {
  const document = file('a.md', fields);
  const access = resolveEditorAccess({
    ...resolveEditorViewer(document),
    document,
    persistenceAvailable: true,
  });
  expect(access.kind).toBe(kind);
});

/**
 * The cast lets a pack carry just these fields; routing that read another one would get undefined
 * here.
 */
const pack = (pluginId: string, extension: string, mimeType: string, enabled = true) =>
  ({
    pluginId,
    enabled,
    formats: [{ extensions: [extension], mimeTypes: [mimeType] }],
  }) as unknown as ViewerPackContribution;

// 'a.TAR.gz' fits both 'gz' and 'tar.gz', and the longer one wins whatever its case. '.GZ' and
// 'gz' count as the same extension, so two packs fit and the chooser lists them as a, z although z
// was given first.
test.each([
  ['the longest extension', file('a.TAR.gz'), [pack('gz', 'gz', ''), pack('tar', 'tar.gz', '')], 'tar'],
  [
    'an extension before a type',
    file('a.gz', { mimeType: 'x/y' }),
    [pack('b', 'gz', ''), pack('a', '', 'x/y')],
    'b',
  ],
  ['a type with parameters', file('a', { mimeType: 'X/Y; z=1' }), [pack('a', '', 'x/y')], 'a'],
  ['several that fit', file('a.gz'), [pack('z', '.GZ', ''), pack('a', 'gz', '')], ['a', 'z']],
  ['none that is off', file('a.gz'), [pack('a', 'gz', '', false)], 'no-match'],
  ['none for the cloud', file('a.gz', { sourceKind: 'cloud' }), [pack('a', 'gz', '')], 'cloud-source'],
  ['none for text', file('a.txt'), [pack('a', 'txt', '')], 'core'],
  ['its own kind of text', file('a.xy', { mimeType: 'text/plain' }), [pack('a', 'xy', '')], 'a'],
])('a plug-in is found by %s', (_, document, contributions, expected) => {
  const route = resolveViewerRouteForDocument(document, { sequence: 1, contributions });
  // Only the entry for the route's own kind is called. The check inside each arrow narrows the
  // union so that TypeScript allows the field.
  const found = {
    core: () => 'core',
    plugin: () => route.kind === 'plugin' && route.contribution.pluginId,
    chooser: () => route.kind === 'chooser' && route.candidates.map(({ pluginId }) => pluginId),
    unsupported: () => route.kind === 'unsupported' && route.reason,
  }[route.kind]();
  expect(found).toEqual(expected);
});
