/*
 * Joins the part that a viewer brings itself with its definition in the manifest, and checks the
 * outcome field by field before freezing it. A bare implementation first has its keys and id
 * checked, is then spread over the definition, and goes on to the same normalization that a
 * complete contribution can enter directly. There the definition is looked up again as the measure
 * for the metadata, the functions are checked against capability, source and runtime, and the
 * provider policy is filled in or validated.
 */
import { getPresetViewerDefinition } from '#shared/documents/viewers/preset-viewer-manifest.ts';
import { check, checkKeys, isViewerId } from '#shared/documents/viewers/record-checks.ts';
import type {
  EditorProviderPolicy,
  PresetViewerContribution,
  PresetViewerImplementation,
} from './viewer-contract.ts';

/** A contribution whose policy may still be left out. */
type UncheckedContribution = Omit<PresetViewerContribution, 'providerPolicy'> & {
  readonly providerPolicy?: EditorProviderPolicy | undefined;
};

const IMPLEMENTATION_KEYS = [
  'id',
  'providerPolicy',
  'match',
  'allowPreviewContent',
  'normalizeContent',
  'isEditable',
  'render',
  'waitsFor',
  'load',
] as const;
/** Fields in which a viewer must agree with its manifest. */
const CANONICAL_KEYS = [
  'contractVersion',
  'capability',
  'source',
  'runtime',
  'surfaceIsolation',
  'computeIsolation',
  'contentSandbox',
  'surfacePreparation',
  'readinessSignal',
  'surfaceFamily',
] as const;
/**
 * Four fields stand apart from the canonical keys because their comparison or their error message
 * differs: two are lists compared item by item.
 */
const RESOLVED_KEYS = [
  ...IMPLEMENTATION_KEYS,
  ...CANONICAL_KEYS,
  'formatViewerIds',
  'resourcePolicy',
  'recoveryPolicy',
  'surfaceTraits',
];
const POLICY_KEYS = ['profile', 'sourceToggle', 'semanticInputs', 'resourceDependencies'];
const SEMANTIC_INPUTS: readonly unknown[] = ['link-graph', 'asset-resolver'];

/** Joins a viewer with what the manifest says of it. A viewer that breaks its promises there fails at once. */
export function definePresetViewer(implementation: PresetViewerImplementation): PresetViewerContribution {
  const { id } = implementation;
  checkKeys(implementation, IMPLEMENTATION_KEYS, `Preset viewer ${id || '<unknown>'}`);
  check(isViewerId(id), 'Preset viewer id must be a stable lowercase kebab-case identifier.');
  // The implementation is spread last, so its fields win over those of the definition. That is why
  // its keys are checked first, against a list without any canonical field.
  return normalizePresetViewerContribution({ ...getPresetViewerDefinition(id), ...implementation });
}

export function normalizePresetViewerContribution(viewer: UncheckedContribution): PresetViewerContribution {
  const { id } = viewer;
  const label = `Preset viewer ${id || '<unknown>'}`;
  checkKeys(viewer, RESOLVED_KEYS, label);
  check(typeof id === 'string', 'Preset viewer id must be a string.');
  // Looked up here even after definePresetViewer has done so, because this function is exported
  // and may be given metadata from elsewhere.
  const definition = getPresetViewerDefinition(id);
  const { formatViewerIds, resourcePolicy, recoveryPolicy, surfaceTraits } = definition;

  for (const key of CANONICAL_KEYS) {
    check(viewer[key] === definition[key], `${label} does not match canonical ${key} metadata.`);
  }
  check(
    hasSameItems(viewer.formatViewerIds, formatViewerIds),
    `${label} does not match canonical format viewer ids.`,
  );
  for (const key of ['resourcePolicy', 'recoveryPolicy'] as const) {
    // Compared by identity: an object with equal contents that is not the one from the manifest
    // does not match.
    check(viewer[key] === definition[key], `${label} does not match canonical ${key} metadata.`);
  }
  check(
    hasSameItems(viewer.surfaceTraits, surfaceTraits),
    `${label} does not match canonical surface traits.`,
  );
  checkImplementation(viewer, label);

  // The freeze is shallow. The lists and policies are therefore taken from the manifest instead of
  // the viewer's equal copies, and the provider policy is replaced by its own frozen copy.
  return Object.freeze({
    ...viewer,
    providerPolicy: normalizeEditorProviderPolicy(viewer),
    formatViewerIds,
    resourcePolicy,
    recoveryPolicy,
    surfaceTraits,
  }) as PresetViewerContribution;
}

/** Checks the functions of a viewer against its capability, source and runtime. */
function checkImplementation(viewer: UncheckedContribution, label: string): void {
  const { id, capability, source, allowPreviewContent, normalizeContent, isEditable, render, load } = viewer;
  check(typeof viewer.match === 'function', `${label} must define a match function.`);
  check(isOptional(allowPreviewContent, 'boolean'), `${label} has an invalid allowPreviewContent value.`);
  check(isOptional(normalizeContent, 'function'), `${label} has an invalid normalizeContent function.`);
  check(isOptional(isEditable, 'function'), `${label} has an invalid isEditable function.`);
  // The rule holds both ways: 'edit' without isEditable fails, and so does isEditable with any
  // other capability.
  if (capability === 'edit') {
    check(isEditable !== undefined, `Editable preset viewer ${id} must define isEditable.`);
  } else {
    check(isEditable === undefined, `Non-editable preset viewer ${id} cannot define isEditable.`);
  }
  check(
    allowPreviewContent === undefined || source === 'content-and-resource',
    `${label} can only configure preview content for a combined source.`,
  );
  check(
    normalizeContent === undefined || source === 'content' || source === 'content-and-resource',
    `${label} cannot normalize content it does not receive.`,
  );
  // Isolation is decided before runtime, so an isolated surface may have neither function,
  // whatever its runtime says. Otherwise 'eager' needs render alone, and any other runtime needs
  // load alone.
  if (viewer.surfaceIsolation === 'isolated-webcontents') {
    check(
      render === undefined && load === undefined,
      `Isolated-surface preset viewer ${id} cannot ship a renderer implementation.`,
    );
  } else if (viewer.runtime === 'eager') {
    check(
      typeof render === 'function' && load === undefined,
      `Eager preset viewer ${id} must define render and cannot define load.`,
    );
  } else {
    check(
      typeof load === 'function' && render === undefined,
      `Lazy preset viewer ${id} must define load and cannot define render.`,
    );
  }
}

function normalizeEditorProviderPolicy({
  id,
  capability,
  providerPolicy,
}: Pick<UncheckedContribution, 'id' | 'capability' | 'providerPolicy'>): EditorProviderPolicy {
  const profile = capability === 'edit' ? 'editable-document' : 'readonly-preview';
  // A missing policy is built from the capability and then passes the same checks: 'edit' gives
  // the profile 'editable-document', no source toggle and no semantic inputs.
  const policy = providerPolicy ?? { profile, sourceToggle: false, semanticInputs: [] };
  // The default for resourceDependencies serves the check only. A policy that leaves it out is
  // returned without it.
  const { sourceToggle, semanticInputs, resourceDependencies = 'document-directory' } = policy;
  const isValid =
    policy.profile === profile &&
    typeof sourceToggle === 'boolean' &&
    Array.isArray(semanticInputs) &&
    semanticInputs.every((input) => SEMANTIC_INPUTS.includes(input)) &&
    resourceDependencies === 'document-directory' &&
    Object.keys(policy).every((key) => POLICY_KEYS.includes(key));
  check(isValid, `Viewer ${id} has an invalid provider lifecycle policy.`);
  check(
    !sourceToggle || profile === 'editable-document',
    'A read-only provider cannot expose an editable source toggle.',
  );
  // The array is copied before it is frozen, so the caller's own array stays changeable and later
  // changes to it do not reach the policy.
  return Object.freeze({ ...policy, semanticInputs: Object.freeze([...semanticInputs]) });
}

/**
 * Only undefined counts as left out; null fails for both types.
 */
function isOptional(value: unknown, type: 'boolean' | 'function'): boolean {
  return value === undefined || typeof value === type;
}

/**
 * Order and length count: ['a', 'b'] does not match ['b', 'a']. A missing list fails at the array
 * test instead of throwing.
 */
function hasSameItems(items: unknown, expected: readonly unknown[]): boolean {
  return (
    Array.isArray(items) &&
    items.length === expected.length &&
    items.every((item, index) => item === expected[index])
  );
}
