/*
 * Builds the frozen record that names a release, and judges records from elsewhere by the same
 * rules. The resolver goes from facts to record and throws at the first fault, while the inspector
 * gathers faults as text. Once the basic fields hold, the inspector runs the resolver over the
 * record and compares the derived fields, so the rules for version and buildId stand in one place.
 * The makers of tag and title take unknown values, because they pass through the assertion first.
 */
import { describeError } from '../describe-error.ts';

export type DesktopBuildChannel = (typeof DESKTOP_BUILD_CHANNELS)[number];
export type DesktopPublishedChannel = (typeof DESKTOP_PUBLISHED_CHANNELS)[number];

/** Which release a build is. Every field but the first two is checked against the others. */
export type DesktopReleaseIdentity = Readonly<{
  schemaVersion: typeof DESKTOP_RELEASE_IDENTITY_SCHEMA_VERSION;
  product: typeof DESKTOP_BUILD_PRODUCT;
  channel: DesktopBuildChannel;
  baseVersion: string;
  version: string;
  /** The build number of a published build as text, else the beginning of the commit. */
  buildId: string;
  commitSha: string;
  builtAt: string;
  /** The working tree held changes that no commit has. */
  sourceDirty: boolean;
}>;

export interface DesktopReleaseFacts {
  baseVersion: string;
  channel: string;
  commitSha: string;
  /** Published builds only. */
  buildNumber?: string | number;
  builtAt?: string;
  sourceDirty?: boolean;
}

const DESKTOP_RELEASE_IDENTITY_SCHEMA_VERSION = 1;
const DESKTOP_BUILD_PRODUCT = 'marrovek-desktop';
/** Made from a developer's folder and never published; for a restricted audience; for everybody. */
const DESKTOP_BUILD_CHANNELS = ['dev', 'internal', 'stable'] as const;
const DESKTOP_PUBLISHED_CHANNELS = ['internal', 'stable'] as const;

export const RELEASE_IDENTITY_FIELDS = [
  'schemaVersion',
  'product',
  'channel',
  'baseVersion',
  'version',
  'buildId',
  'commitSha',
  'builtAt',
  'sourceDirty',
] as const;

/**
 * Three numbers without leading zeros or suffix: "1.20.0" passes, "1.02.0" and "1.2.0-beta" do
 * not.
 */
const STABLE_VERSION = /^(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)$/;
/**
 * Capitals fail here. The resolver lowers the case before it tests, but the inspector tests the
 * text as it stands.
 */
const COMMIT = /^[0-9a-f]{40}$/;
const BUILD_NUMBER = /^[1-9]\d*$/;

export function isDesktopBuildChannel(value: unknown): value is DesktopBuildChannel {
  return (DESKTOP_BUILD_CHANNELS as readonly unknown[]).includes(value);
}

export function isDesktopPublishedChannel(value: unknown): value is DesktopPublishedChannel {
  return (DESKTOP_PUBLISHED_CHANNELS as readonly unknown[]).includes(value);
}

/** Builds the record from what a build script knows; fails on the first rule that is broken. */
export function resolveDesktopReleaseIdentity(facts: DesktopReleaseFacts): DesktopReleaseIdentity {
  // The default time is that of the call, so two calls without builtAt give different records.
  const { sourceDirty = false, builtAt = new Date().toISOString() } = facts;
  const baseVersion = facts.baseVersion.trim();
  if (!STABLE_VERSION.test(baseVersion)) {
    throw new Error(`Desktop base version must be stable SemVer; received ${baseVersion}`);
  }
  const channel = facts.channel.trim().toLowerCase();
  if (!isDesktopBuildChannel(channel)) {
    throw new Error(`Desktop build channel must be dev, internal, or stable; received ${channel}`);
  }
  const commitSha = facts.commitSha.trim().toLowerCase();
  if (!COMMIT.test(commitSha)) throw new Error('Desktop builds require a full lowercase Git commit SHA.');
  if (Number.isNaN(Date.parse(builtAt))) throw new Error(`Invalid Desktop build timestamp: ${builtAt}`);
  // This must come before the version is made: it is why ".dirty" can end only a dev version.
  if (sourceDirty && channel !== 'dev') {
    throw new Error('Published MarroVek Desktop builds require a clean source tree.');
  }
  // The "g" keeps a commit that begins with digits valid in SemVer, where a purely numeric part
  // may not start with zero: 01234567 becomes g01234567. A dev build ignores any build number
  // given.
  const buildId = channel === 'dev' ? `g${commitSha.slice(0, 8)}` : requireBuildNumber(facts.buildNumber);
  // The time is rewritten in UTC with milliseconds, so 12:00:00+02:00 becomes 10:00:00.000Z. That
  // is the form which isCanonicalTime demands when the record is read again.
  return Object.freeze({
    schemaVersion: DESKTOP_RELEASE_IDENTITY_SCHEMA_VERSION,
    product: DESKTOP_BUILD_PRODUCT,
    channel,
    baseVersion,
    version: versionOf(channel, baseVersion, buildId, sourceDirty),
    buildId,
    commitSha,
    builtAt: new Date(builtAt).toISOString(),
    sourceDirty,
  });
}

/** The rules that the value breaks; none for a release identity. */
export function inspectDesktopReleaseIdentity(value: unknown): readonly string[] {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) {
    return ['release identity must be an object'];
  }
  // Only surplus names are found here. A missing basic field is undefined and fails its own check
  // below.
  const faults = inspectFieldNames(value, RELEASE_IDENTITY_FIELDS, 'release identity');
  const record = value as Record<keyof DesktopReleaseIdentity, unknown>;
  // Hands the result back as well as noting the fault, so that the caller can tell whether the
  // derived fields may be tried.
  const check = (holds: boolean, message: string) => {
    if (!holds) faults.push(message);
    return holds;
  };
  check(record.schemaVersion === DESKTOP_RELEASE_IDENTITY_SCHEMA_VERSION, 'schemaVersion must be 1');
  check(record.product === DESKTOP_BUILD_PRODUCT, `product must be ${DESKTOP_BUILD_PRODUCT}`);
  // The list is filled before it is asked, so all five checks run and report; joining them with &&
  // would stop at the first. The two checks above stay out because nothing is derived from those
  // fields.
  const derivable = [
    check(isDesktopBuildChannel(record.channel), 'channel must be dev, internal, or stable'),
    check(matches(STABLE_VERSION, record.baseVersion), 'baseVersion must be a stable semantic version'),
    check(matches(COMMIT, record.commitSha), 'commitSha must be a full lowercase Git commit SHA'),
    check(isCanonicalTime(record.builtAt), 'builtAt must be a canonical UTC ISO timestamp'),
    check(typeof record.sourceDirty === 'boolean', 'sourceDirty must be boolean'),
  ].every(Boolean);
  // With unsound basic fields the comparison is skipped, so a wrong channel does not also bring
  // complaints about the version.
  if (derivable) faults.push(...inspectDerivedFields(value as DesktopReleaseIdentity));
  return faults;
}

export function assertDesktopReleaseIdentity(value: unknown): DesktopReleaseIdentity {
  const faults = inspectDesktopReleaseIdentity(value);
  if (faults.length > 0) throw new Error(listFaults('Invalid MarroVek Desktop release identity:', faults));
  // The copy leaves the caller's object unfrozen. Every field is a plain value, so a shallow
  // freeze is enough.
  return Object.freeze({ ...(value as DesktopReleaseIdentity) });
}

/** The name of the release's commit; null for a build that is never published. */
export function createDesktopReleaseTag(identity: unknown): string | null {
  // Null stands only for a valid dev build; a faulty identity throws instead.
  const { channel, version } = assertDesktopReleaseIdentity(identity);
  return channel === 'dev' ? null : `v${version}`;
}

export function createDesktopReleaseName(identity: unknown): string {
  const { channel, baseVersion, version, buildId } = assertDesktopReleaseIdentity(identity);
  if (channel === 'dev') return `marrovek ${version}`;
  return channel === 'internal' ? `MarroVek ${baseVersion} Internal (${buildId})` : `MarroVek ${version}`;
}

export function inspectFieldNames(value: object, allowed: readonly string[], record: string): string[] {
  const others = Object.keys(value).filter((name) => !allowed.includes(name));
  return others.length === 0
    ? []
    : [`${record} contains unsupported fields: ${others.toSorted().join(', ')}`];
}

export function listFaults(heading: string, faults: readonly string[]): string {
  // The heading is the first element, so each fault, the first one included, gets its own line and
  // dash.
  return [heading, ...faults].join('\n- ');
}

function inspectDerivedFields(identity: DesktopReleaseIdentity): string[] {
  try {
    // For a published build the recorded buildId is tested as a build number, so " 57" resolves to
    // "57" and is reported as different. For a dev build it is compared with the beginning of the
    // commit.
    const resolved = resolveDesktopReleaseIdentity({ ...identity, buildNumber: identity.buildId });
    return (['version', 'buildId'] as const)
      .filter((field) => identity[field] !== resolved[field])
      .map((field) => `${field} does not match the canonical ${identity.channel} release identity`);
  } catch (error) {
    // A dirty published build or a malformed build number makes the resolver throw; here that
    // becomes one more fault in the list, so the inspection itself does not fail.
    return [describeError(error)];
  }
}

/**
 * Gives "1.4.0" for stable, "1.4.0-internal.57" for internal and "1.4.0-dev.g01234567.dirty" for a
 * changed dev tree.
 */
function versionOf(channel: DesktopBuildChannel, base: string, buildId: string, dirty: boolean): string {
  if (channel === 'stable') return base;
  return `${base}-${channel}.${buildId}${dirty ? '.dirty' : ''}`;
}

/**
 * The number 57 and the text " 57 " both give "57"; 0, 1.5 and "057" throw.
 */
function requireBuildNumber(value: string | number = ''): string {
  const text = String(value).trim();
  if (BUILD_NUMBER.test(text)) return text;
  throw new Error('Published Desktop builds require a positive numeric CI build number.');
}

function matches(pattern: RegExp, value: unknown): boolean {
  return typeof value === 'string' && pattern.test(value);
}

function isCanonicalTime(value: unknown): boolean {
  // Years beyond 9999 are written with a sign and six digits and would survive the round trip
  // below, so the four-digit beginning is asked for separately.
  if (typeof value !== 'string' || !/^\d{4}-/.test(value)) return false;
  // The test for NaN must come first, because toISOString throws on an invalid date.
  return !Number.isNaN(Date.parse(value)) && new Date(value).toISOString() === value;
}
