/*
 * Turns an unknown value into a typed viewer manifest that is frozen at every level, or throws.
 * The outer record is read first, then the entries in their order: each has its fields checked one
 * by one and then against each other. While the entries are read, their ids are gathered in order
 * to find clashes between viewers. The fallback comes last, since it can be looked up only when
 * all viewers are known.
 */
import {
  PRESET_VIEWER_CAPABILITIES,
  PRESET_VIEWER_COMPUTE_ISOLATIONS,
  PRESET_VIEWER_CONTENT_SANDBOXES,
  PRESET_VIEWER_CONTRACT_VERSION,
  PRESET_VIEWER_MEMORY_CLASSES,
  PRESET_VIEWER_RUNTIMES,
  PRESET_VIEWER_SOURCES,
  PRESET_VIEWER_SURFACE_ISOLATIONS,
  VIEWER_SURFACE_FAMILIES,
  VIEWER_SURFACE_PREPARATIONS,
  VIEWER_SURFACE_READINESS_SIGNALS,
  VIEWER_SURFACE_TRAITS,
  type CoreViewerCapability,
  type PresetViewerComputeIsolation,
  type PresetViewerContentSandbox,
  type PresetViewerContractVersion,
  type PresetViewerRecoveryPolicy,
  type PresetViewerResourcePolicy,
  type PresetViewerRuntime,
  type PresetViewerSource,
  type PresetViewerSurfaceIsolation,
  type ViewerSurfaceFamily,
  type ViewerSurfacePreparation,
  type ViewerSurfaceReadinessSignal,
  type ViewerSurfaceTrait,
} from './preset-viewer-contract.ts';
import { check, isViewerId, parseWord, recordOf } from './record-checks.ts';

export interface PresetViewerManifest {
  readonly contractVersion: PresetViewerContractVersion;
  /** Stands for every document that no other viewer shows. */
  readonly fallbackViewerId: string;
  readonly viewers: readonly PresetViewerDefinition[];
}

export interface PresetViewerDefinition {
  /**
   * Copied from the contract's constant, not read from the entry.
   */
  readonly contractVersion: PresetViewerContractVersion;
  readonly id: string;
  /** Other names under which file formats ask for it. */
  readonly formatViewerIds: readonly string[];
  readonly capability: CoreViewerCapability;
  readonly source: PresetViewerSource;
  readonly runtime: PresetViewerRuntime;
  readonly surfaceIsolation: PresetViewerSurfaceIsolation;
  readonly computeIsolation: PresetViewerComputeIsolation;
  readonly contentSandbox: PresetViewerContentSandbox;
  readonly resourcePolicy: PresetViewerResourcePolicy;
  readonly recoveryPolicy: PresetViewerRecoveryPolicy;
  readonly surfacePreparation: ViewerSurfacePreparation;
  readonly readinessSignal: ViewerSurfaceReadinessSignal;
  readonly surfaceFamily: ViewerSurfaceFamily;
  readonly surfaceTraits: readonly ViewerSurfaceTrait[];
}

const MANIFEST_KEYS = ['contractVersion', 'fallbackViewerId', 'viewers'] as const;
/**
 * The names an entry may have. The contract version is missing on purpose: the manifest states it
 * once for all viewers, and an entry that brings its own has an unknown field.
 */
const DEFINITION_KEYS = [
  'id',
  'formatViewerIds',
  'capability',
  'source',
  'runtime',
  'surfaceIsolation',
  'computeIsolation',
  'contentSandbox',
  'resourcePolicy',
  'recoveryPolicy',
  'surfacePreparation',
  'readinessSignal',
  'surfaceFamily',
  'surfaceTraits',
] as const;
const RESOURCE_POLICY_KEYS = [
  'memoryClass',
  'maxSourceBytes',
  'maxCanvasPixels',
  'maxActiveCanvases',
  'maxWorkers',
] as const;
const RECOVERY_POLICY_KEYS = ['maxAutomaticRetries', 'supportsSafeMode'] as const;

/** Throws at the first rule that is broken: a faulty file is found at the start, not when a document opens. */
export function parsePresetViewerManifest(value: unknown): PresetViewerManifest {
  const label = 'Preset viewer manifest';
  const { contractVersion, fallbackViewerId, viewers: entries } = recordOf(value, MANIFEST_KEYS, label);
  // Compared without conversion, so the text "8" is refused where the number 8 passes.
  check(contractVersion === PRESET_VIEWER_CONTRACT_VERSION, `${label} uses an unsupported contract version.`);
  check(isViewerId(fallbackViewerId), `${label} has an invalid fallback viewer id.`);
  check(Array.isArray(entries) && entries.length > 0, `${label} must declare at least one viewer.`);

  // Two collections, because they answer different questions: the map holds viewers by their main
  // id and keeps their order, while the set holds main ids and format ids together as one space of
  // names.
  const viewers = new Map<string, PresetViewerDefinition>();
  const viewerIds = new Set<string>();
  for (const [index, entry] of entries.entries()) {
    const viewer = parseDefinition(entry, `Preset viewer definition at index ${index}`);
    // Stands before the loop over the names so that a repeated main id gets this message and not
    // the one about mapping.
    check(!viewers.has(viewer.id), `${label} declares ${viewer.id} more than once.`);
    viewers.set(viewer.id, viewer);
    // The main id goes in first, so a viewer that lists its own id among its format ids fails as
    // well. If text and json both claim "plain-text", the map sees two different viewers, and only
    // the set finds the clash.
    for (const viewerId of [viewer.id, ...viewer.formatViewerIds]) {
      check(!viewerIds.has(viewerId), `Core viewer id ${viewerId} maps to more than one preset viewer.`);
      viewerIds.add(viewerId);
    }
  }

  // Looked up by main id alone: a format id finds nothing here, and the check below then refuses
  // it.
  const fallback = viewers.get(fallbackViewerId);
  check(
    fallback?.capability === 'placeholder' && fallback.source === 'none',
    "Preset viewer fallback must be a declared placeholder with source 'none'.",
  );
  // The fallback is known to be a placeholder by now, so a count of one proves that there is no
  // other.
  const definitions = [...viewers.values()];
  check(
    definitions.filter(({ capability }) => capability === 'placeholder').length === 1,
    `${label} must declare exactly one placeholder fallback.`,
  );
  // The definitions were frozen when they were parsed; this adds the list and the record around
  // them.
  return Object.freeze({ contractVersion, fallbackViewerId, viewers: Object.freeze(definitions) });
}

/** Checks the fields in the order in which they stand here. */
function parseDefinition(value: unknown, label: string): PresetViewerDefinition {
  const fields = recordOf(value, DEFINITION_KEYS, label);
  const { id } = fields;
  // Until the id has passed, messages can name the entry only by its index; from here on they use
  // the id.
  check(isViewerId(id), `${label} has an invalid id.`);
  const viewer = `Preset viewer ${id}`;
  // Ties the viewer's name into the message and narrows the value to the words of the given list,
  // which is what lets the fields below have exact types.
  const word = <Word extends string>(found: unknown, words: readonly Word[], subject: string): Word =>
    parseWord(found, words, `${viewer} has an unsupported ${subject}.`);
  // Properties are evaluated from top to bottom, so moving one changes which message an entry with
  // two faults gets.
  const definition: PresetViewerDefinition = {
    contractVersion: PRESET_VIEWER_CONTRACT_VERSION,
    id,
    formatViewerIds: parseFormatViewerIds(fields.formatViewerIds, viewer),
    capability: word(fields.capability, PRESET_VIEWER_CAPABILITIES, 'capability'),
    source: word(fields.source, PRESET_VIEWER_SOURCES, 'source requirement'),
    runtime: word(fields.runtime, PRESET_VIEWER_RUNTIMES, 'runtime boundary'),
    surfaceIsolation: word(
      fields.surfaceIsolation,
      PRESET_VIEWER_SURFACE_ISOLATIONS,
      'surface isolation boundary',
    ),
    computeIsolation: word(
      fields.computeIsolation,
      PRESET_VIEWER_COMPUTE_ISOLATIONS,
      'compute isolation boundary',
    ),
    contentSandbox: word(fields.contentSandbox, PRESET_VIEWER_CONTENT_SANDBOXES, 'content sandbox boundary'),
    resourcePolicy: parseResourcePolicy(fields.resourcePolicy, `${viewer} resource policy`),
    recoveryPolicy: parseRecoveryPolicy(fields.recoveryPolicy, `${viewer} recovery policy`),
    surfacePreparation: word(
      fields.surfacePreparation,
      VIEWER_SURFACE_PREPARATIONS,
      'surface preparation policy',
    ),
    readinessSignal: word(fields.readinessSignal, VIEWER_SURFACE_READINESS_SIGNALS, 'readiness signal'),
    surfaceFamily: word(fields.surfaceFamily, VIEWER_SURFACE_FAMILIES, 'surface family'),
    surfaceTraits: parseSurfaceTraits(fields.surfaceTraits, viewer),
  };
  // Has to wait for the whole definition, because its rules compare words and budgets that must
  // already be valid.
  checkTogether(definition);
  return Object.freeze(definition);
}

function parseFormatViewerIds(value: unknown, viewer: string): readonly string[] {
  // An empty list is fine: such a viewer is found by its main id only.
  check(Array.isArray(value) && value.every(isViewerId), `${viewer} has invalid format viewer ids.`);
  check(!hasRepeats(value), `${viewer} repeats a format viewer id.`);
  // A copy, so that freezing does not touch the caller's value and later changes to that value do
  // not reach the definition.
  return Object.freeze([...value]);
}

function parseSurfaceTraits(value: unknown, viewer: string): readonly ViewerSurfaceTrait[] {
  // The cast only satisfies the parameter type of includes; a value of another type is simply not
  // found.
  const isTrait = (each: unknown) => VIEWER_SURFACE_TRAITS.includes(each as ViewerSurfaceTrait);
  check(Array.isArray(value) && value.every(isTrait), `${viewer} has unsupported surface traits.`);
  check(!hasRepeats(value), `${viewer} repeats a surface trait.`);
  return Object.freeze([...value]);
}

function parseResourcePolicy(value: unknown, label: string): PresetViewerResourcePolicy {
  const fields = recordOf(value, RESOURCE_POLICY_KEYS, label);
  // Zero passes here, and checkTogether decides where it is allowed. The upper end is 2 ** 53 - 1;
  // fractions, NaN and numbers written as text fail.
  const budget = (key: keyof PresetViewerResourcePolicy): number => {
    const number = fields[key];
    check(isSafeInteger(number) && number >= 0, `${label} ${key} must be a non-negative safe integer.`);
    return number;
  };
  return Object.freeze({
    memoryClass: parseWord(
      fields.memoryClass,
      PRESET_VIEWER_MEMORY_CLASSES,
      `${label} has an unsupported memory class.`,
    ),
    maxSourceBytes: budget('maxSourceBytes'),
    maxCanvasPixels: budget('maxCanvasPixels'),
    maxActiveCanvases: budget('maxActiveCanvases'),
    maxWorkers: budget('maxWorkers'),
  });
}

function parseRecoveryPolicy(value: unknown, label: string): PresetViewerRecoveryPolicy {
  const { maxAutomaticRetries, supportsSafeMode } = recordOf(value, RECOVERY_POLICY_KEYS, label);
  // Two comparisons instead of a range, so that 0.5 and true fail and the type narrows to 0 or 1.
  check(
    maxAutomaticRetries === 0 || maxAutomaticRetries === 1,
    `${label} maxAutomaticRetries must be zero or one.`,
  );
  check(typeof supportsSafeMode === 'boolean', `${label} supportsSafeMode must be a boolean.`);
  return Object.freeze({ maxAutomaticRetries, supportsSafeMode });
}

/** Checks the rules that concern several fields at once. */
function checkTogether(definition: PresetViewerDefinition): void {
  const { id, capability, source, runtime, surfaceIsolation, surfaceFamily, surfaceTraits } = definition;
  const { computeIsolation: compute, contentSandbox: sandbox, resourcePolicy, recoveryPolicy } = definition;
  const { maxSourceBytes, maxCanvasPixels, maxActiveCanvases, maxWorkers } = resourcePolicy;
  const hasWorkersOrCanvases = maxWorkers > 0 || maxCanvasPixels > 0 || maxActiveCanvases > 0;
  // Everything that a session with a native process demands. The rule below applies it as soon as
  // either the source or the compute word is present, so neither can be used without the other.
  const isNativeSession =
    source === 'resource-session' &&
    compute === 'native-process' &&
    capability === 'preview' &&
    runtime === 'lazy' &&
    surfaceIsolation === 'inline' &&
    !hasWorkersOrCanvases;
  // A grid may have pages without drawing them on a canvas, so its paginated trait asks for no
  // canvas budget.
  const drawsPages = surfaceFamily !== 'grid' && surfaceTraits.includes('paginated');
  // The browser engine is left out because another rule forbids it any canvas budget; a paginated
  // viewer of that kind could otherwise never satisfy both.
  const needsCanvases = compute !== 'browser-engine' && (surfaceFamily === 'canvas' || drawsPages);
  // Used by two opposite rules, which together make the trait and the sandboxed frame appear only
  // as a pair.
  const isSandboxed = surfaceTraits.includes('sandboxed');

  // All conditions are worked out first, and the order of the rows decides which message is
  // thrown. An editor with source "none" and a positive byte budget breaks the first and the
  // fourth rule, and is reported by the first. The fourth and fifth together tie the budget to the
  // source: zero bytes without a source, more than zero with one.
  const faults: readonly (readonly [isThere: boolean, message: string])[] = [
    [
      capability === 'edit' && source === 'none',
      `Editable preset viewer ${id} must receive content or a resource.`,
    ],
    [
      capability === 'preview' && source === 'none',
      `Preview preset viewer ${id} must declare a content or resource source.`,
    ],
    [
      capability === 'placeholder' && source !== 'none',
      `Placeholder preset viewer ${id} must use source 'none'.`,
    ],
    [
      source === 'none' && maxSourceBytes > 0,
      `Metadata-only preset viewer ${id} cannot declare a source byte budget.`,
    ],
    [
      source !== 'none' && maxSourceBytes === 0,
      `Preset viewer ${id} must declare a positive source byte budget.`,
    ],
    [
      compute === 'worker' && maxWorkers === 0,
      `Worker-compute preset viewer ${id} must declare at least one worker.`,
    ],
    [
      compute === 'main-thread' && maxWorkers > 0,
      `Main-thread preset viewer ${id} cannot declare worker capacity.`,
    ],
    [
      compute === 'browser-engine' && !(source === 'resource' && runtime === 'eager'),
      `Browser-engine preset viewer ${id} must eagerly navigate to a resource.`,
    ],
    [
      compute === 'browser-engine' && hasWorkersOrCanvases,
      `Browser-engine preset viewer ${id} cannot declare app-owned worker or Canvas budgets.`,
    ],
    [
      compute === 'worker' && runtime !== 'lazy',
      `Worker-compute preset viewer ${id} must keep its runtime lazy.`,
    ],
    [
      (source === 'resource-session' || compute === 'native-process') && !isNativeSession,
      `Native-session preset viewer ${id} must be a lazy, inline, read-only DOM surface.`,
    ],
    [
      sandbox === 'sandboxed-frame' && !isSandboxed,
      `Sandboxed-frame preset viewer ${id} must declare the sandboxed trait.`,
    ],
    [
      sandbox === 'none' && isSandboxed,
      `Preset viewer ${id} cannot claim a sandboxed trait without a sandbox boundary.`,
    ],
    [
      recoveryPolicy.supportsSafeMode && surfaceIsolation !== 'isolated-webcontents',
      `Safe-mode preset viewer ${id} must use an isolated surface.`,
    ],
    [
      needsCanvases && (maxCanvasPixels === 0 || maxActiveCanvases === 0),
      `Canvas or paginated preset viewer ${id} must declare positive Canvas limits.`,
    ],
  ];
  for (const [isThere, message] of faults) check(!isThere, message);
}

/**
 * Number.isSafeInteger returns a plain boolean; the predicate lets budget return its value as a
 * number without a cast.
 */
function isSafeInteger(value: unknown): value is number {
  return Number.isSafeInteger(value);
}

/**
 * A set keeps one of each, so ['a', 'a'] has size 1 against length 2.
 */
function hasRepeats(values: readonly unknown[]): boolean {
  return new Set(values).size < values.length;
}
