/*
 * Checks which viewer a document opens in and what has to be read for it, then which definitions
 * and registries are refused. The first tests go through the real registry. The later ones spoil
 * small stub implementations, or build registries from the real contributions with an entry
 * doubled, misplaced or left out, and compare the error messages.
 */
import { expect, test } from 'vitest';
import { coreViewerCapability } from '#shared/documents/viewers/preset-viewer-manifest.ts';
import type { DocumentDataNodeKind } from '../core/data-node.ts';
import { FILE_FORMATS, getFileSemanticKind, UNKNOWN_FORMAT } from '../core/file-formats.ts';
import { definePresetViewer, normalizePresetViewerContribution } from './preset-viewer.ts';
import type { PresetViewerContribution } from './viewer-contract.ts';
import {
  assertEveryViewerIsThere,
  classifyEditorViewerCapability,
  createPresetViewerRegistry,
  getDocumentInputNeeds,
  getEditorProviderPolicy,
  getEditorSourceRequirement,
  PRESET_VIEWER_REGISTRY,
  resolveEditorViewer,
  shouldReadEditorContent,
} from './viewer-registry.ts';

const document = (name: string, type: DocumentDataNodeKind, mimeType: string | null = null) => ({
  path: name,
  name,
  type,
  mimeType,
});

// The types markdown and json win over the extension csv, while code leaves the choice to it, and
// the extension zodiradoz wins over json. A binary without an extension goes by its media type,
// and to the placeholder when that is null.
test.each([
  ['a.csv', 'markdown', null, 'markdown'],
  ['a.json', 'app', null, 'app-preview'],
  ['a.csv', 'json', null, 'json'],
  ['a.zodiradoz', 'json', null, 'zodiradoz'],
  ['a.csv', 'code', null, 'csv-table'],
  ['a', 'binary', null, 'document-placeholder'],
  ['a', 'binary', 'image/x-own', 'image-preview'],
  ['deploy', 'binary', 'text/plain', 'text'],
] as const)('%s of type %s and media type %s opens in %s', (name, type, mimeType, id) => {
  expect(resolveEditorViewer(document(name, type, mimeType)).viewer.id).toBe(id);
});

test('both processes agree on which formats a built-in viewer shows', () => {
  for (const { defaultViewer, extensions } of [...FILE_FORMATS, UNKNOWN_FORMAT]) {
    // A format without extensions is tried under the bare name a.
    const name = `a${extensions?.[0] ?? ''}`;
    const kind = getFileSemanticKind(name) as DocumentDataNodeKind;
    expect(classifyEditorViewerCapability(document(name, kind))).toBe(coreViewerCapability(defaultViewer));
  }
});

test('only what the viewer shows is read, and files that may be text', () => {
  expect(getEditorSourceRequirement({ name: 'notes', type: 'folder' })).toBe('none');
  expect(['a.png', 'a.html', 'a.sqlite'].map((name) => shouldReadEditorContent({ name }))).toEqual([
    false,
    true,
    false,
  ]);
  // All three have the type binary, so the differences come from the names: deploy has no
  // extension and may be text, a.zip needs nothing, and a.html needs its text, its address and its
  // folder.
  const needs = (name: string) => getDocumentInputNeeds({ id: name, ...document(name, 'binary') });
  expect(needs('deploy')).toEqual({ content: true, fileUrl: false, folder: false });
  expect(needs('a.zip')).toEqual({ content: false, fileUrl: false, folder: false });
  expect(needs('a.html')).toEqual({ content: true, fileUrl: true, folder: true });
  // A csv file stays editable and keeps its source toggle even when its type says spreadsheet.
  expect(getEditorProviderPolicy(document('a.csv', 'spreadsheet'))).toEqual({
    profile: 'editable-document',
    sourceToggle: true,
    semanticInputs: [],
  });
});

/**
 * Serves as `match` and as `isEditable`, since here both only have to be functions.
 */
const match = () => true;
const render = () => null;
const load = async () => ({ default: render });
const editor = { id: 'text', match, isEditable: match, render };
const image = { id: 'image-preview', match, render };
/**
 * Goes with `image`, which has no `isEditable`; the policy rows below change one field each.
 */
const policy = { profile: 'readonly-preview', sourceToggle: false, semanticInputs: [] };

// Each row changes one field of a stub, so one promise is broken at a time. Under the id markdown
// it is the unchanged `render` that is wrong, because that viewer is declared lazy.
test.each<[string, object]>([
  ['Preset viewer text has unknown field(s): label.', { ...editor, label: '' }],
  ['Preset viewer id must be a stable lowercase kebab-case identifier.', { ...editor, id: 'Text' }],
  ['Preset viewer plain-text is not declared in the canonical manifest.', { ...editor, id: 'plain-text' }],
  ['Preset viewer text must define a match function.', { ...editor, match: undefined }],
  ['Editable preset viewer text must define isEditable.', { ...editor, isEditable: undefined }],
  ['Non-editable preset viewer image-preview cannot define isEditable.', { ...image, isEditable: match }],
  [
    'Preset viewer text can only configure preview content for a combined source.',
    { ...editor, allowPreviewContent: false },
  ],
  [
    'Preset viewer image-preview cannot normalize content it does not receive.',
    { ...image, normalizeContent: String },
  ],
  ['Eager preset viewer text must define render and cannot define load.', { ...editor, load }],
  ['Lazy preset viewer markdown must define load and cannot define render.', { ...editor, id: 'markdown' }],
  [
    'Viewer image-preview has an invalid provider lifecycle policy.',
    { ...image, providerPolicy: { ...policy, profile: 'editable-document' } },
  ],
  [
    'Viewer image-preview has an invalid provider lifecycle policy.',
    { ...image, providerPolicy: { ...policy, semanticInputs: ['backlinks'] } },
  ],
  [
    'A read-only provider cannot expose an editable source toggle.',
    { ...image, providerPolicy: { ...policy, sourceToggle: true } },
  ],
])('a viewer that breaks its promises is refused: %s', (message, implementation) => {
  // The cast lets malformed objects past the type checker. Given an error object, `toThrow`
  // compares the whole message, where a string would accept a part of it.
  expect(() => definePresetViewer(implementation as never)).toThrow(new TypeError(message));
});

test('a viewer cannot change what the manifest says of it', () => {
  const viewer = definePresetViewer(editor);
  expect(normalizePresetViewerContribution(viewer)).toEqual(viewer);
  const change = (changes: Partial<PresetViewerContribution>) => () =>
    normalizePresetViewerContribution({ ...viewer, ...changes });
  expect(change({ runtime: 'lazy' })).toThrow('does not match canonical runtime metadata.');
  expect(change({ formatViewerIds: [] })).toThrow('does not match canonical format viewer ids.');
  // The copy has equal fields and is refused all the same: the policy has to be the very object
  // from the manifest.
  expect(change({ resourcePolicy: { ...viewer.resourcePolicy } })).toThrow(
    'does not match canonical resourcePolicy metadata.',
  );
});

test('every viewer is registered exactly once', () => {
  const { contributions, fallback } = PRESET_VIEWER_REGISTRY;
  // The registry takes in the fallback by itself, so listing it among the contributions registers
  // it twice.
  expect(() => createPresetViewerRegistry([fallback], fallback)).toThrow(
    'Preset viewer id document-placeholder is registered more than once.',
  );
  expect(() => createPresetViewerRegistry([], contributions[0]!)).toThrow(
    'The preset viewer fallback must be document-placeholder.',
  );
  // `contributions` leaves out the fallback, which is why it is passed separately. Creating this
  // registry succeeds; only the check against the manifest notices the absent viewer.
  const withoutVideo = contributions.filter(({ id }) => id !== 'video-preview');
  expect(() => assertEveryViewerIsThere(createPresetViewerRegistry(withoutVideo, fallback))).toThrow(
    'Preset viewer manifest has no implementation for: video-preview.',
  );
});
