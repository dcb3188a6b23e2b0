/*
 * Pins down which manifests, ids, versions, paths and host versions are accepted, and the exact
 * reason words for those that are not. The manifest cases change single parts of the one that
 * makeManifest gives and compare the full list of errors, so an additional error or another order
 * fails too. A separate test covers the form in which an accepted manifest is returned.
 */
import { expect, test } from 'vitest';
import {
  checkViewerPackEngineCompatibility,
  isValidViewerPackId,
  isValidViewerPackVersion,
  normalizePackRelativePath,
  validateViewerPackManifest,
} from './pack-manifest.ts';
import { makeManifest } from './test-pack.ts';

/**
 * Parts of the default manifest. The cases spread them and change one field, so that the rest of
 * the part stays valid.
 */
const [model] = makeManifest()['formats'] as [object];
const viewer = makeManifest()['viewer'] as object;
const permissions = makeManifest()['permissions'] as object;

// The third member is the complete list of expected errors; an empty one means that the manifest
// must be accepted.
test.each<[string, object, readonly string[]]>([
  ['two formats with one extension', { formats: [model, { ...model, id: 'other' }] }, []],
  [
    'no right to read for a viewer that reads nothing',
    { viewer: { ...viewer, source: 'none' }, permissions: { ...permissions, currentDocument: ['metadata'] } },
    [],
  ],
  [
    'several faults at once, in their order',
    { schemaVersion: 2, id: 'single', version: 'v1.0.0', more: 1 },
    ['manifest-unknown-keys', 'schemaVersion-unsupported', 'id-invalid', 'version-invalid'],
  ],
  [
    'nothing but a name',
    { engines: null, viewer: null, formats: [], permissions: null, activationEvents: 1 },
    [
      'engines-required',
      'viewer-required',
      'formats-invalid-count',
      'permissions-required',
      'activationEvents-invalid',
    ],
  ],
  [
    'a page outside',
    { viewer: { ...viewer, entry: 'pages/../../index.html' } },
    ['viewer.entry-traversal-or-control'],
  ],
  [
    'the network',
    { permissions: { ...permissions, network: ['https://example.org'] } },
    ['permissions.network-must-be-empty-v1'],
  ],
  [
    'other files',
    { permissions: { ...permissions, relatedFiles: 'same-directory' } },
    ['permissions.relatedFiles-must-be-none-v1'],
  ],
  [
    'no right to read',
    { permissions: { ...permissions, currentDocument: ['metadata'] } },
    ['permissions.currentDocument-readRange-required'],
  ],
  [
    'to start by itself',
    { activationEvents: ['onFileExtension:.glb', 'onStartup'] },
    ['activationEvents-startup-forbidden', 'activationEvents-must-match-formats'],
  ],
  [
    'the place of a built-in viewer',
    { formats: [{ ...model, defaultViewer: 'markdown' }] },
    ['formats[0].defaultViewer-must-match-plugin-id'],
  ],
  ['one format twice', { formats: [model, model] }, ['formats[1].id-invalid']],
  [
    'one extension twice',
    { formats: [{ ...model, extensions: ['.glb', 'GLB '] }] },
    ['formats[0].extensions-invalid'],
  ],
])('a manifest with this: %s', (_, changes, errors) => {
  // In the case with ".glb" and "GLB " both become ".glb", so the list has a duplicate, yet the
  // activation events still match because they are derived without duplicates.
  const checked = validateViewerPackManifest(makeManifest(changes));
  expect(checked.ok ? [] : checked.errors).toEqual(errors);
});

test('what a manifest says comes in one form', () => {
  // Spaces around the label, a missing dot, capitals, a MIME parameter and a backslash are all
  // accepted and tidied, not reported.
  const written = { ...model, label: ' Models ', extensions: ['STL', '.glb'], mimeTypes: ['Model/STL; x=1'] };
  const checked = validateViewerPackManifest(
    makeManifest({
      activationEvents: ['onFileExtension:.stl', 'onFileExtension:.glb'],
      viewer: { ...viewer, entry: 'pages\\index.html' },
      formats: [written],
    }),
  );
  // The events were given with ".stl" first and come back sorted. Fields that aren't named here
  // are not compared.
  expect(checked).toMatchObject({
    ok: true,
    value: {
      activationEvents: ['onFileExtension:.glb', 'onFileExtension:.stl'],
      viewer: { entry: 'pages/index.html' },
      formats: [{ label: 'Models', extensions: ['.glb', '.stl'], mimeTypes: ['model/stl'] }],
    },
  });
});

// The first segment must start with a letter, later ones may start with a digit. The last case has
// nine segments, one more than the pattern takes.
test.each([
  ['a.b', true],
  ['org.3d.viewer', true],
  ['single', false],
  ['3d.viewer', false],
  ['../..', false],
  ['org.Example', false],
  [['a', ...Array<string>(8).fill('b')].join('.'), false],
])('%s as the id of a pack: %s', (id, isValid) => {
  expect(isValidViewerPackId(id)).toBe(isValid);
});

// Semver can read "1.0.0+build.1" and " 1.0.0", but gives back "1.0.0" for both, which differs
// from the input and so is refused.
test.each([
  ['1.0.0-beta.1', true],
  ['1.0.0+build.1', false],
  [' 1.0.0', false],
  ['1.0', false],
])('%s as a version: %s', (version, isValid) => {
  expect(isValidViewerPackVersion(version)).toBe(isValid);
});

// The reason depends on which check comes first: "a//b" fails on the whole path, while "a/" gets
// as far as the segments and fails there on its empty last one. 513 characters are one over the
// limit.
test.each([
  [' a\\b.js ', 'a/b.js'],
  ['a//b', 'absolute-or-empty-segment'],
  ['/a', 'absolute-or-empty-segment'],
  ['c:a', 'absolute-or-empty-segment'],
  ['a/./b', 'traversal-or-control'],
  ['a/', 'traversal-or-control'],
  ['..', 'traversal-or-control'],
  [' ', 'empty-or-too-long'],
  ['a'.repeat(513), 'empty-or-too-long'],
])('the path %j in a pack: %s', (path, expected) => {
  const checked = normalizePackRelativePath(path);
  expect(checked.ok ? checked.path : checked.reason).toBe(expected);
});

// The last member is true for a match, otherwise the reason. A prerelease counts as lying in a
// range, so "1.5.0-beta.2" fits ">=1.0.0" and "*" takes a development version.
test.each([
  ['^1.2.0', '2.0.0', 'host-version-incompatible'],
  ['>=1.0.0', '1.5.0-beta.2', true],
  ['*', '0.0.0-dev.g00000000.dirty', true],
  ['*', 'yesterday', 'host-version-invalid'],
])('a pack for %s in version %s', (marrovek, version, expected) => {
  const checked = checkViewerPackEngineCompatibility({ engines: { marrovek, viewerApi: '1' } }, version);
  expect(checked.ok || checked.reason).toBe(expected);
});
