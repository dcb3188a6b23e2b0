/*
 * Reads the untyped report of a runtime into an `AgentCapabilities` record that holds known fields
 * only. `normalizeCapabilitySnapshot` gives each part to a reader of its own, and the readers
 * share the small tests at the end for counts, limits, lists and fixed choices. A part that cannot
 * be read is left out or falls to a default, without harm to the others.
 * `assertAgentRuntimeCapabilities` goes further: it normalizes first and then throws if the
 * adapter lacks a method for something it claims.
 */
import { fieldsOf, isFields, type Fields } from '../../fields.ts';
import { AGENT_RUNTIME_CAPABILITIES, agentContractLimits, type AgentRuntimeCapability } from './constants.ts';
import type {
  AgentAttachmentInputCapability,
  AgentCapabilities,
  AgentReferenceInputCapabilities,
} from './runtime.ts';
import { boundedText } from './runtime-descriptor.ts';
import { compact } from './validation.ts';

/*
 * What a runtime says it can do, brought into its one form. Nothing here throws: what cannot be read counts as not
 * there. Older runtimes tell less and flatter, and each answer is taken from the newest form that speaks of it.
 */

const MAX_EXTENSIONS = 64;
/**
 * An extension with a higher level is dropped, not cut down to this.
 */
const MAX_EXTENSION_VERSION = 1_000_000;
const MAX_LIST = 64;
/**
 * Measured before blanks are trimmed; a longer entry is dropped, not shortened.
 */
const MAX_LIST_TEXT = 160;

const PROTOCOL_EXTENSION = /^[A-Za-z0-9._/-]{1,120}$/;
const MIME_PATTERN = /^[a-z0-9][a-z0-9!#$&^_.+-]{0,79}\/(?:\*|[a-z0-9][a-z0-9!#$&^_.+-]{0,79})$/;
/**
 * The leading dot is required: ".tar.gz" passes, "gz" does not.
 */
const FILE_EXTENSION = /^\.[a-z0-9][a-z0-9._+-]{0,31}$/;
/** How older runtimes said that they take files. */
const TRANSPORTS: readonly unknown[] = ['data-url', 'local-snapshot', 'resource'];

const SWITCH_MOMENTS = ['turn-boundary', 'session-boundary', 'unsupported'] as const;

/**
 * Takes anything, and nothing at all counts as an empty report.
 */
export function normalizeCapabilitySnapshot(value: unknown = {}): AgentCapabilities {
  const given = fieldsOf(value);
  // Only a literal true counts; 1 or "true" becomes false. Each known flag is therefore present in
  // the result as a boolean.
  const flags = AGENT_RUNTIME_CAPABILITIES.map((name) => [name, given[name] === true]);
  return compact({
    ...(Object.fromEntries(flags) as Record<AgentRuntimeCapability, boolean>),
    revision: boundedText(given['revision'], 160),
    protocol: readProtocol(given['protocol']),
    constraints: readConstraints(given['constraints']),
    history: readHistory(given['history']),
    recovery: readRecovery(given['recovery']),
    modelConnections: given['modelConnections'] === true ? true : undefined,
    readOnly: given['readOnly'] === true ? true : undefined,
    referenceInputs: normalizeReferenceInputCapabilities(given['referenceInputs'], given),
  }) as AgentCapabilities;
}

/** `legacy` holds the flags of runtimes that knew no more than "attachments" and "context references". */
function normalizeReferenceInputCapabilities(
  value: unknown,
  legacy: Fields = {},
): AgentReferenceInputCapabilities {
  const given = fieldsOf(value);
  const workspace = fieldsOf(given['workspace']);
  const attachments = fieldsOf(given['attachments']);
  // The newer limit goes before the older field whenever it is there, even if it is out of bounds:
  // it then becomes the largest, and the older one is not asked.
  const limits = fieldsOf(given['limits']);
  const takesFiles = TRANSPORTS.includes(given['genericFiles']);
  // The old "attachments" flag speaks only if `images` is missing. An `images` value that is not
  // in TRANSPORTS means no, whatever the flag says.
  const takesImages = TRANSPORTS.includes(given['images'] ?? (legacy['attachments'] === true && 'resource'));
  return {
    schemaVersion: 1,
    workspace: {
      ...(workspace['crossRoots'] === true && { crossRoots: true }),
      files: firstSaid(workspace['files'], given['workspaceFiles'], legacy['contextReferences']),
      directories: firstSaid(
        workspace['directories'],
        given['workspaceDirectories'],
        legacy['contextReferences'],
      ),
    },
    attachments: {
      image: readAttachmentCapability(attachments['image'], takesImages, given['acceptedMimeTypes']),
      text: readAttachmentCapability(attachments['text'], takesFiles),
      audio: readAttachmentCapability(attachments['audio']),
      video: readAttachmentCapability(attachments['video']),
      binary: readAttachmentCapability(attachments['binary'], takesFiles),
    },
    limits: {
      maxCount: upTo(agentContractLimits.maxReferenceCount, limits['maxCount'] ?? given['maxReferences']),
      maxBytesPerReference: upTo(
        agentContractLimits.maxReferenceBytes,
        limits['maxBytesPerReference'] ?? given['maxReferenceBytes'],
      ),
      maxTotalBytes: upTo(
        agentContractLimits.maxTotalReferenceBytes,
        limits['maxTotalBytes'] ?? given['maxTotalReferenceBytes'],
      ),
    },
    steer: given['steer'] === true,
    attachmentOnly: given['attachmentOnly'] === true,
  };
}

/**
 * From a capability to the adapter method that carries it out. A capability that is not in this
 * table is not checked against the adapter.
 */
const REQUIRED_METHODS = {
  manualApprovals: 'resolveApproval',
  structuredQuestions: 'resolveQuestion',
  fork: 'forkSession',
  steer: 'steerTurn',
  compaction: 'compactSession',
} as const;

/** An adapter must be able to do what it says. */
export function assertAgentRuntimeCapabilities(
  adapter: object,
  capabilities: unknown,
  runtimeId = 'unknown',
): AgentCapabilities {
  // Normalizing comes first, so that only a flag that is literally true demands its method.
  const normalized = normalizeCapabilitySnapshot(capabilities);
  for (const [capability, method] of Object.entries(REQUIRED_METHODS)) {
    const isSaid = normalized[capability as AgentRuntimeCapability];
    // A plain property read also finds methods that the adapter inherits from its class.
    if (isSaid && typeof (adapter as Fields)[method] !== 'function') {
      throw new TypeError(`Agent runtime ${runtimeId} advertises ${capability} but is missing ${method}().`);
    }
  }
  return normalized;
}

function readProtocol(value: unknown): AgentCapabilities['protocol'] {
  if (!isFields(value)) return undefined;
  const name = boundedText(value['name'], 80);
  const version = isCount(value['version']) ? value['version'] : boundedText(value['version'], 80);
  // Name and version are needed together, or the whole protocol is left out. The comparison is
  // with undefined because 0 is a valid version.
  if (name === undefined || version === undefined) return undefined;
  // Filtered before it is cut, so that unusable entries do not use up the 64 places.
  const extensions = Object.entries(fieldsOf(value['extensions']))
    .filter(
      ([key, level]) => PROTOCOL_EXTENSION.test(key) && isCount(level) && level <= MAX_EXTENSION_VERSION,
    )
    .slice(0, MAX_EXTENSIONS);
  return compact({
    name,
    version,
    agentVersion: boundedText(value['agentVersion'], 80),
    extensions: extensions.length > 0 ? Object.fromEntries(extensions) : undefined,
  }) as AgentCapabilities['protocol'];
}

function readConstraints(value: unknown): AgentCapabilities['constraints'] {
  const given = fieldsOf(value);
  const constraints = compact({
    modelSwitch: oneOf(given['modelSwitch'], SWITCH_MOMENTS),
    modeSwitch: oneOf(given['modeSwitch'], SWITCH_MOMENTS),
    forkRequiresIdle: oneOf(given['forkRequiresIdle'], [true, false]),
    compactionRequiresIdle: oneOf(given['compactionRequiresIdle'], [true, false]),
  });
  // Undefined when nothing was readable, so that an empty object does not pass for stated
  // constraints.
  return Object.keys(constraints).length > 0 ? (constraints as AgentCapabilities['constraints']) : undefined;
}

function readHistory(value: unknown): AgentCapabilities['history'] {
  // Without a record there is no history at all; with one, each of the three fields is filled, if
  // need be with "unsupported".
  if (!isFields(value)) return undefined;
  return {
    discovery: oneOf(value['discovery'], ['paged']) ?? 'unsupported',
    exactOpen: oneOf(value['exactOpen'], ['supported']) ?? 'unsupported',
    hydration: oneOf(value['hydration'], ['push-replay', 'snapshot', 'paged']) ?? 'unsupported',
  };
}

function readRecovery(value: unknown): AgentCapabilities['recovery'] {
  const given = fieldsOf(value);
  const strategy = oneOf(given['strategy'], [
    'unsupported',
    'cursor-replay',
    'snapshot-reload',
    'object-reconciliation',
  ]);
  const activeExecution = oneOf(given['activeExecution'], ['confirmed', 'outcome-unknown']);
  // One without the other is worth nothing, so both must be readable. A strategy of "unsupported"
  // does count as an answer.
  if (strategy === undefined || activeExecution === undefined) return undefined;
  return { strategy, activeExecution, atomicHandoff: given['atomicHandoff'] === true };
}

function readAttachmentCapability(
  value: unknown,
  acceptedOtherwise = false,
  mimeTypesOtherwise?: unknown,
): AgentAttachmentInputCapability {
  const given = fieldsOf(value);
  // The older list steps in only when the capability brings none of its own; an own list that is
  // empty or unreadable still goes first.
  const mimeTypes = readList(given['mimeTypes'] ?? mimeTypesOtherwise, MIME_PATTERN);
  const extensions = readList(given['extensions'], FILE_EXTENSION);
  const maxBytes = given['maxBytes'];
  // Only a missing `accepted` falls back to the older forms; null or "yes" means false. A
  // `maxBytes` out of bounds is left out here, where `upTo` would put the largest in its place.
  return compact({
    accepted: given['accepted'] === undefined ? acceptedOtherwise : given['accepted'] === true,
    mimeTypes: mimeTypes.length > 0 ? mimeTypes : undefined,
    extensions: extensions.length > 0 ? extensions : undefined,
    maxBytes: isLimit(maxBytes, agentContractLimits.maxReferenceBytes) ? maxBytes : undefined,
  }) as AgentAttachmentInputCapability;
}

function readList(value: unknown, pattern: RegExp): string[] {
  if (!Array.isArray(value)) return [];
  const texts = value
    .filter((entry) => typeof entry === 'string' && entry.length <= MAX_LIST_TEXT)
    .map((entry: string) => entry.trim().toLowerCase())
    .filter((entry) => pattern.test(entry));
  // Duplicates go before the cut. From " .PNG", ".png" and "png" only ".png" remains: the first
  // two become equal, and the third lacks its dot.
  return [...new Set(texts)].slice(0, MAX_LIST);
}

/** The first of the forms that says anything decides. */
function firstSaid(...forms: readonly unknown[]): boolean {
  // Anything but undefined is an answer, and only true is a yes: undefined, false, true gives
  // false, as the second form decides. If no form speaks, the result is false too.
  return forms.find((form) => form !== undefined) === true;
}

/** A limit out of its bounds counts as the largest. */
function upTo(most: number, value: unknown): number {
  // With a largest value of 10, 3 stays 3, while 0, 50, 2.5 and a missing value all become 10.
  return isLimit(value, most) ? value : most;
}

function isLimit(value: unknown, most: number): value is number {
  // Zero is a count but not a limit, so it cannot be used to say "none".
  return isCount(value) && value >= 1 && value <= most;
}

function isCount(value: unknown): value is number {
  // Turns away numeric strings, NaN, fractions, negative numbers and integers too large to be
  // exact.
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

/**
 * Strict equality, without conversion. False can be a valid result, so callers must test for
 * undefined and not for truth.
 */
function oneOf<const Value>(value: unknown, allowed: readonly Value[]): Value | undefined {
  return allowed.find((each) => each === value);
}
