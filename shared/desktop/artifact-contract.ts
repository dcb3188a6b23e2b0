/*
 * Builds the frozen record of one release file out of loosely typed input. The target is checked
 * first, because its platform decides which kind of security evidence the file must bring. Then
 * the kind, name, size and digest are tested one after another, and the first that fails throws,
 * so no partial descriptor is ever returned. The evidence is not passed on as it came: a new
 * object is built with just the fields known for that platform.
 */
import { listOf, usableText } from '../fields.ts';
import { SECURITY_KIND_BY_PLATFORM } from './application-identity.ts';
import {
  assertDesktopTarget,
  type DesktopArchitecture,
  type DesktopPlatform,
  type DesktopTarget,
} from './platform-contract.ts';

/** One file of a release, with the proof of where it comes from. */
export interface DesktopArtifactDescriptor {
  readonly platform: DesktopPlatform;
  readonly arch: DesktopArchitecture;
  readonly kind: DesktopArtifactKind;
  readonly updateTrack: string;
  readonly name: string;
  readonly bytes: number;
  readonly sha256: string;
  readonly security: ArtifactSecurity;
}
type DesktopArtifactKind = (typeof DESKTOP_ARTIFACT_KINDS)[number];

/**
 * `kind` tells the three shapes apart, and its values have to match those of
 * `SECURITY_KIND_BY_PLATFORM`.
 */
type ArtifactSecurity =
  | {
      readonly kind: 'apple';
      readonly signed: boolean;
      readonly notarized: boolean;
      readonly stapled: boolean;
    }
  | {
      readonly kind: 'authenticode';
      readonly signed: boolean;
      readonly timestamped: boolean;
      readonly publisherNames: readonly string[];
      readonly digestAlgorithm: 'sha256';
    }
  | {
      readonly kind: 'linux';
      readonly provenanceAttested: boolean;
      readonly packageSignature: string | null;
      readonly repositorySignature: string | null;
    };

/**
 * The type `DesktopArtifactKind` is derived from this list, so a kind added here is accepted by
 * the type and by the check at run time.
 */
const DESKTOP_ARTIFACT_KINDS = [
  'dmg',
  'zip',
  'nsis',
  'appimage',
  'deb',
  'rpm',
  'blockmap',
  'updater-metadata',
  'terminal-preview',
] as const;

export function createDesktopArtifactDescriptor(artifact: {
  target: DesktopTarget;
  kind: string;
  updateTrack: string;
  name: string;
  bytes: number;
  sha256: string;
  security: unknown;
}): DesktopArtifactDescriptor {
  const { updateTrack, name, bytes, sha256 } = artifact;
  const { platform, arch } = assertDesktopTarget(artifact.target);
  // `find` gives back the list's own entry, which has the narrow type that the descriptor needs; a
  // plain `includes` would leave `artifact.kind` a string.
  const kind = DESKTOP_ARTIFACT_KINDS.find((known) => known === artifact.kind);
  if (!kind) throw new Error(`Unsupported Desktop artifact kind: ${artifact.kind}`);
  // The first character must be a letter or digit and no slash may follow, so "../setup.exe" and
  // ".hidden" are refused and the name can't lead into another folder.
  if (!/^[A-Za-z0-9][A-Za-z0-9._-]*$/.test(name)) {
    throw new Error('Desktop artifact name must be a safe filename.');
  }
  // `isSafeInteger` also refuses NaN, fractions and numbers given as strings; zero passes.
  if (!Number.isSafeInteger(bytes) || bytes < 0) {
    throw new Error('Desktop artifact bytes must be a non-negative safe integer.');
  }
  // Uppercase digits are refused, not converted, so one digest has one spelling and can be
  // compared as text.
  if (!/^[0-9a-f]{64}$/.test(sha256)) {
    throw new Error('Desktop artifact sha256 must be a lowercase SHA-256 digest.');
  }
  const security = assertArtifactSecurity(artifact.security, platform);
  return Object.freeze({ platform, arch, kind, updateTrack, name, bytes, sha256, security });
}

/** Evidence counts only where it is given as plainly true. */
function assertArtifactSecurity(value: unknown, platform: DesktopPlatform): ArtifactSecurity {
  if (typeof value !== 'object' || value === null) {
    throw new Error('Desktop artifact security evidence must be an object.');
  }
  const evidence = value as Record<string, unknown>;
  const kind = SECURITY_KIND_BY_PLATFORM[platform];
  if (evidence['kind'] !== kind) throw new Error(`${platform} artifacts require ${kind} security evidence.`);
  // Strict comparison: "yes", 1 or a missing field all count as not proven, and lead to false, not
  // to an error.
  const proves = (name: string) => evidence[name] === true;
  if (kind === 'apple') {
    return Object.freeze({
      kind,
      signed: proves('signed'),
      notarized: proves('notarized'),
      stapled: proves('stapled'),
    });
  }
  // `digestAlgorithm` is set here and not read from the evidence.
  if (kind === 'authenticode') {
    return Object.freeze({
      kind,
      signed: proves('signed'),
      timestamped: proves('timestamped'),
      publisherNames: Object.freeze(distinctTexts(evidence['publisherNames'])),
      digestAlgorithm: 'sha256',
    });
  }
  return Object.freeze({
    kind,
    provenanceAttested: proves('provenanceAttested'),
    packageSignature: usableText(evidence['packageSignature']),
    repositorySignature: usableText(evidence['repositorySignature']),
  });
}

/**
 * A value that isn't usable text is dropped without an error. For example, [' B ', 'A', 'A', 3]
 * becomes ['A', 'B'].
 */
function distinctTexts(value: unknown): string[] {
  const texts = listOf(value)
    .map(usableText)
    .filter((text) => text !== null);
  // Duplicates go after the texts have been cleaned, so that "A" and " A " count as one. Sorting
  // makes the result independent of the order given.
  return [...new Set(texts)].toSorted();
}
