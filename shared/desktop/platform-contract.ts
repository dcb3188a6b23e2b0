/**
 * Turns loosely written names of a system and a processor into one frozen target whose id is
 * derived from both. The way in from a running process first translates the runtime's name, and
 * the way in from an unknown value also compares the id; both then end in the same constructor. A
 * name outside the two lists throws, so a target that comes out holds only listed words.
 */
export type DesktopPlatform = (typeof DESKTOP_PLATFORMS)[number];
export type DesktopArchitecture = (typeof DESKTOP_ARCHITECTURES)[number];

/** What a build runs on. */
export interface DesktopTarget {
  readonly platform: DesktopPlatform;
  readonly arch: DesktopArchitecture;
  /** Both joined, as in "macos-arm64". */
  readonly id: string;
}

const DESKTOP_PLATFORMS = ['macos', 'windows', 'linux'] as const;
const DESKTOP_ARCHITECTURES = ['x64', 'arm64'] as const;
/** What the runtime calls them. */
const PROCESS_PLATFORMS = { macos: 'darwin', windows: 'win32', linux: 'linux' } as const;

function isDesktopPlatform(value: unknown): value is DesktopPlatform {
  return DESKTOP_PLATFORMS.some((platform) => platform === value);
}

function isDesktopArchitecture(value: unknown): value is DesktopArchitecture {
  return DESKTOP_ARCHITECTURES.some((architecture) => architecture === value);
}

export function createDesktopTarget(given: { platform: unknown; arch: unknown }): DesktopTarget {
  const platform = normalizeDesktopPlatform(given.platform);
  const arch = normalizeDesktopArchitecture(given.arch);
  return Object.freeze({ platform, arch, id: `${platform}-${arch}` });
}

/** The target of a running process, from the names that its runtime gives platform and architecture. */
export function createDesktopTargetFromProcess(running: { platform: string; arch: string }): DesktopTarget {
  // The architecture needs no translation, because the runtime also says x64 and arm64; another
  // one, such as ia32, throws further down.
  return createDesktopTarget({
    platform: desktopPlatformFromProcess(running.platform),
    arch: running.arch,
  });
}

export function assertDesktopTarget(value: unknown): DesktopTarget {
  if (typeof value !== 'object' || value === null) throw new Error('Desktop target must be an object.');
  // The cast checks nothing; the fields stay unknown until createDesktopTarget has tested them.
  const { platform, arch, id } = value as Record<keyof DesktopTarget, unknown>;
  const target = createDesktopTarget({ platform, arch });
  // A missing id is filled in. A given one must match to the letter: platform " MacOS" becomes
  // macos, but id "MacOS-arm64" throws.
  if (id !== undefined && id !== target.id) throw new Error(`Desktop target id must be ${target.id}.`);
  return target;
}

function normalizeDesktopPlatform(value: unknown): DesktopPlatform {
  const platform = normalize(value);
  if (isDesktopPlatform(platform)) return platform;
  throw new Error(`Desktop platform must be macos, windows, or linux; received ${String(value)}`);
}

function normalizeDesktopArchitecture(value: unknown): DesktopArchitecture {
  const architecture = normalize(value);
  if (isDesktopArchitecture(architecture)) return architecture;
  throw new Error(`Desktop architecture must be x64 or arm64; received ${String(value)}`);
}

function normalize(value: unknown): string {
  return String(value).trim().toLowerCase();
}

/**
 * Only the runtime's own names are found here: "win32" gives windows, while "windows" throws.
 */
function desktopPlatformFromProcess(name: string): DesktopPlatform {
  const platform = DESKTOP_PLATFORMS.find((each) => PROCESS_PLATFORMS[each] === normalize(name));
  if (platform) return platform;
  throw new Error(`MarroVek Desktop does not run on ${name}.`);
}
