/*
 * Feeds the parser altered copies of the real manifest and compares the message of each refusal.
 * Small helpers build these copies, usually one changed viewer beside the placeholder, so that a
 * row shows only what differs from a valid manifest. Two further tests cover values at the edge
 * that must pass, and the lookup of the declared viewers by id. Since the rows start from the JSON
 * file, a change of its viewers can alter what they test.
 */
import { expect, test } from 'vitest';
import { parsePresetViewerManifest } from './parse-preset-viewer-manifest.ts';
import { getPresetViewerDefinition, getPresetViewerDefinitionForViewerId } from './preset-viewer-manifest.ts';
import manifest from './presetViewerManifest.json' with { type: 'json' };

type Fields = Readonly<Record<string, unknown>>;

/**
 * The "!" checks nothing at run time. For an id that the file lacks, the spread in changed would
 * give a viewer made of the changes alone, which then fails with another message.
 */
const found = (id: string): Fields => manifest.viewers.find((viewer) => viewer.id === id)!;
const TEXT = found('text');
/**
 * Goes into nearly every small manifest, because the parser demands exactly one placeholder and
 * must find the fallback id among the viewers.
 */
const PLACEHOLDER = found('document-placeholder');
/**
 * Replaces only the viewers; contract version and fallback id stay those of the real file.
 */
const withViewers = (...viewers: readonly unknown[]): Fields => ({ ...manifest, viewers });
/** A manifest whose first viewer is one of ours with a few changes. */
const changed = (id: string, changes: Fields): Fields =>
  withViewers({ ...found(id), ...changes }, PLACEHOLDER);
/**
 * Merges inside the policy, since changed replaces whole fields: passing only maxWorkers there
 * would lose the other budgets.
 */
const withResources = (id: string, changes: Fields): Fields =>
  changed(id, { resourcePolicy: { ...(found(id)['resourcePolicy'] as Fields), ...changes } });
/**
 * Starts from a valid policy written out here, so a row names only the field that it breaks.
 */
const withRecovery = (changes: Fields): Fields =>
  changed('text', { recoveryPolicy: { maxAutomaticRetries: 0, supportsSafeMode: false, ...changes } });

// Each row pairs the full message with a value that must get past all earlier checks to reach its
// rule. Some rows also fix the order: with maxSourceBytes and maxWorkers both wrong, the first is
// reported, and text turned into a placeholder fails on its source before placeholders are
// counted. The second placeholder gets another id and no format ids, so that no clash of names is
// reported in place of the count.
test.each<[string, unknown]>([
  ['Preset viewer manifest must be an object.', [manifest]],
  ['Preset viewer manifest has unknown field(s): notes, more.', { notes: '', ...manifest, more: '' }],
  ['Preset viewer manifest uses an unsupported contract version.', { ...manifest, contractVersion: '8' }],
  ['Preset viewer manifest has an invalid fallback viewer id.', { ...manifest, fallbackViewerId: 'a--b' }],
  ['Preset viewer manifest must declare at least one viewer.', withViewers()],
  ['Preset viewer manifest declares text more than once.', withViewers(TEXT, PLACEHOLDER, TEXT)],
  [
    'Core viewer id plain-text maps to more than one preset viewer.',
    withViewers(TEXT, { ...found('json'), formatViewerIds: ['plain-text'] }),
  ],
  [
    'Core viewer id text maps to more than one preset viewer.',
    changed('text', { formatViewerIds: ['text'] }),
  ],
  [
    "Preset viewer fallback must be a declared placeholder with source 'none'.",
    { ...manifest, fallbackViewerId: 'pdf-preview' },
  ],
  [
    'Preset viewer manifest must declare exactly one placeholder fallback.',
    withViewers(PLACEHOLDER, { ...PLACEHOLDER, id: 'other', formatViewerIds: [] }),
  ],

  ['Preset viewer definition at index 1 must be an object.', withViewers(TEXT, null)],
  ['Preset viewer definition at index 0 has unknown field(s): label.', changed('text', { label: '' })],
  ['Preset viewer definition at index 0 has an invalid id.', changed('text', { id: 'Text' })],
  ['Preset viewer text has invalid format viewer ids.', changed('text', { formatViewerIds: ['2d'] })],
  ['Preset viewer text repeats a format viewer id.', changed('text', { formatViewerIds: ['a', 'a'] })],
  ['Preset viewer text has an unsupported capability.', changed('text', { capability: 'Edit' })],
  ['Preset viewer text has an unsupported source requirement.', changed('text', { source: undefined })],
  ['Preset viewer text resource policy must be an object.', changed('text', { resourcePolicy: [] })],
  [
    'Preset viewer text resource policy has an unsupported memory class.',
    withResources('text', { memoryClass: 'huge' }),
  ],
  [
    'Preset viewer text resource policy maxSourceBytes must be a non-negative safe integer.',
    withResources('text', { maxSourceBytes: 2 ** 53, maxWorkers: -1 }),
  ],
  [
    'Preset viewer text recovery policy maxAutomaticRetries must be zero or one.',
    withRecovery({ maxAutomaticRetries: 2 }),
  ],
  [
    'Preset viewer text recovery policy supportsSafeMode must be a boolean.',
    withRecovery({ supportsSafeMode: null }),
  ],
  ['Preset viewer text has unsupported surface traits.', changed('text', { surfaceTraits: ['round'] })],
  [
    'Preset viewer text repeats a surface trait.',
    changed('text', { surfaceTraits: ['monospace', 'monospace'] }),
  ],

  ['Editable preset viewer text must receive content or a resource.', changed('text', { source: 'none' })],
  [
    'Preview preset viewer pdf-preview must declare a content or resource source.',
    changed('pdf-preview', { source: 'none' }),
  ],
  ["Placeholder preset viewer text must use source 'none'.", changed('text', { capability: 'placeholder' })],
  [
    'Metadata-only preset viewer document-placeholder cannot declare a source byte budget.',
    withResources('document-placeholder', { maxSourceBytes: 1 }),
  ],
  [
    'Preset viewer text must declare a positive source byte budget.',
    withResources('text', { maxSourceBytes: 0 }),
  ],
  [
    'Worker-compute preset viewer markdown must declare at least one worker.',
    withResources('markdown', { maxWorkers: 0 }),
  ],
  [
    'Main-thread preset viewer text cannot declare worker capacity.',
    withResources('text', { maxWorkers: 1 }),
  ],
  [
    'Browser-engine preset viewer pdf-preview must eagerly navigate to a resource.',
    changed('pdf-preview', { runtime: 'lazy' }),
  ],
  [
    'Browser-engine preset viewer pdf-preview cannot declare app-owned worker or Canvas budgets.',
    withResources('pdf-preview', { maxActiveCanvases: 1 }),
  ],
  [
    'Worker-compute preset viewer markdown must keep its runtime lazy.',
    changed('markdown', { runtime: 'eager' }),
  ],
  [
    'Native-session preset viewer database-preview must be a lazy, inline, read-only DOM surface.',
    changed('database-preview', { source: 'resource' }),
  ],
  [
    'Sandboxed-frame preset viewer text must declare the sandboxed trait.',
    changed('text', { contentSandbox: 'sandboxed-frame' }),
  ],
  [
    'Preset viewer text cannot claim a sandboxed trait without a sandbox boundary.',
    changed('text', { surfaceTraits: ['sandboxed'] }),
  ],
  ['Safe-mode preset viewer text must use an isolated surface.', withRecovery({ supportsSafeMode: true })],
  [
    'Canvas or paginated preset viewer text must declare positive Canvas limits.',
    changed('text', { surfaceTraits: ['paginated'] }),
  ],
])('a faulty manifest is refused: %s', (message, value) => {
  // Given an error object, toThrow compares the whole message; a plain string would also accept a
  // longer message that contains it.
  expect(() => parsePresetViewerManifest(value)).toThrow(new TypeError(message));
});

// The near side of limits that the table above crosses: 2 ** 53 - 1 bytes where 2 ** 53 fails, one
// retry where two fail, and a paginated grid where a paginated text viewer needs canvas limits.
test.each<[string, Fields]>([
  ['the largest budget', withResources('text', { maxSourceBytes: 2 ** 53 - 1 })],
  ['one retry', withRecovery({ maxAutomaticRetries: 1 })],
  ['pages of a grid', changed('csv-table', { surfaceTraits: ['paginated'] })],
])('%s is allowed', (_, value) => {
  // The changed viewer and the placeholder: both must come through.
  expect(parsePresetViewerManifest(value).viewers).toHaveLength(2);
});

test('viewers are found by their ids, and only where asked for by those of formats', () => {
  // Compared by identity below, so the lookup by a format id must return this very object and not
  // an equal copy.
  const text = getPresetViewerDefinition('text');
  expect(getPresetViewerDefinitionForViewerId('plain-text')).toBe(text);
  // The strict lookup knows main ids only, although "plain-text" belongs to a declared viewer. The
  // text given here is only a part of the message.
  expect(() => getPresetViewerDefinition('plain-text')).toThrow('plain-text is not declared');
  expect(() => getPresetViewerDefinitionForViewerId('')).toThrow('Core viewer <empty> is not declared');
});
