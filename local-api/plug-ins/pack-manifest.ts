/*
 * Decides whether a manifest of unknown shape is acceptable and brings an accepted one into a
 * single form. The validator collects pairs of a result and an error code from one helper per
 * section, and normalizes once no check has failed. Several helpers therefore run on values that
 * other checks have refused, and must cope with wrong types. The path, id, version and
 * compatibility checks also stand alone, because installing and reading packs use them without the
 * rest.
 */
import { satisfies, valid, validRange } from 'semver';
import {
  VIEWER_PACK_API_VERSION,
  VIEWER_PACK_SCHEMA_VERSION,
  type ViewerPackManifest,
} from '#shared/plug-ins/viewer-pack-records.ts';
import { normalizeExtension, normalizeMimeType } from '#shared/plug-ins/viewer-pack-route.ts';
import { fieldsOf, isFields, type Fields } from '#shared/fields.ts';

/**
 * Two to eight segments with dots between them, each of 1 to 63 characters. There is no slash and
 * no empty segment, so an id can serve as a folder name.
 */
const PACK_ID = /^[a-z][a-z0-9-]{0,62}(?:\.[a-z0-9][a-z0-9-]{0,62}){1,7}$/;
const PUBLISHER = /^[a-z0-9][a-z0-9._-]{1,127}$/;
const FORMAT_ID = /^[a-z0-9][a-z0-9._-]{0,63}$/;
const CATEGORY = /^[a-z][a-z0-9-]{0,31}$/;
/**
 * Tested after normalizing, hence no capitals. Further dots are allowed, so ".tar.gz" is one
 * extension.
 */
const EXTENSION = /^\.[a-z0-9][a-z0-9_+.-]{0,63}$/;
const MIME_TYPE = /^[a-z0-9!#$&^_.+-]+\/[a-z0-9!#$&^_.+-]+$/;
/**
 * Manifests give the API version as a string, so the number is turned into one for a strict
 * comparison.
 */
const API_VERSION = String(VIEWER_PACK_API_VERSION);
const RUNTIMES = ['worker', 'webgl', 'webgpu', 'wasm'];
const MAX_FORMATS = 128;
const MANIFEST_KEYS =
  'schemaVersion id publisher version engines activationEvents viewer formats permissions'.split(' ');
const FORMAT_KEYS = ['id', 'label', 'extensions', 'mimeTypes', 'category', 'defaultViewer', 'editable'];

/**
 * Anything but a string fails without being converted, so an array with one fitting text doesn't
 * pass.
 */
const matches = (value: unknown, pattern: RegExp) => typeof value === 'string' && pattern.test(value);
/**
 * The pattern alone would allow eight segments of 63 characters and seven dots, 511 in all, so the
 * length has its own limit.
 */
export const isValidViewerPackId = (value: unknown): value is string =>
  matches(value, PACK_ID) && String(value).length <= 255;
export const isValidPublisher = (value: unknown): value is string => matches(value, PUBLISHER);
/** In its one canonical form: no "v", no space, nothing about the build. */
export const isValidViewerPackVersion = (value: unknown): value is string =>
  typeof value === 'string' && valid(value) === value;

/** A file inside a pack. The reason is a word for those who make packs. */
export function normalizePackRelativePath(
  value: unknown,
): { readonly ok: true; readonly path: string } | { readonly ok: false; readonly reason: string } {
  // The limit counts the text before trimming, so spaces around the path use it up too.
  if (typeof value !== 'string' || value.trim() === '' || value.length > 512)
    return { ok: false, reason: 'empty-or-too-long' };
  // Backslashes become slashes first, so that "a\..\b" is split into segments like "a/../b" and
  // refused as well.
  const path = value.trim().replaceAll('\\', '/');
  // Catches a leading slash, a drive letter as in "c:a", a null character and a double slash.
  if (/^\/|^[a-z]:|\0|\/\//i.test(path)) return { ok: false, reason: 'absolute-or-empty-segment' };
  const isSafe = (segment: string) =>
    // oxlint-disable-next-line no-control-regex -- these are what it looks for
    !['', '.', '..'].includes(segment) && segment.length <= 255 && !/[\0-\x1f\x7f]/.test(segment);
  // ".." is refused and not resolved: "pages/../index.html" fails although it would stay inside
  // the pack. A trailing slash leaves an empty last segment and fails here.
  return path.split('/').every(isSafe) ? { ok: true, path } : { ok: false, reason: 'traversal-or-control' };
}

/**
 * The code tells what is wrong when the first member is false; for a passed check it is ignored.
 */
type Check = readonly [isRight: boolean, code: string];

/** Finds all faults at once, so that whoever makes a pack can mend them at once. */
export function validateViewerPackManifest(
  value: unknown,
):
  | { readonly ok: true; readonly value: ViewerPackManifest }
  | { readonly ok: false; readonly errors: readonly string[] } {
  // The one fault that ends the validation early, since there are no fields to look at.
  if (!isFields(value)) return { ok: false, errors: ['manifest-not-object'] };
  const { schemaVersion, id, publisher, version, engines, viewer, formats, permissions } = value;
  // Checked before the formats are walked through, so an overlong list gives one error and not
  // several for each member.
  const hasFormats = Array.isArray(formats) && formats.length > 0 && formats.length <= MAX_FORMATS;
  // The order here is the order of the errors. A section that isn't a record gives a single
  // "required" fault in place of the checks of its fields.
  const checks: readonly Check[] = [
    [hasOnly(value, MANIFEST_KEYS), 'manifest-unknown-keys'],
    [schemaVersion === VIEWER_PACK_SCHEMA_VERSION, 'schemaVersion-unsupported'],
    [isValidViewerPackId(id), 'id-invalid'],
    [isValidPublisher(publisher), 'publisher-invalid'],
    [isValidViewerPackVersion(version), 'version-invalid'],
    ...(isFields(engines) ? checkEngines(engines) : [fault('engines-required')]),
    ...(isFields(viewer) ? checkViewer(viewer) : [fault('viewer-required')]),
    ...(hasFormats ? checkFormats(formats, id) : [fault('formats-invalid-count')]),
    ...(isFields(permissions)
      ? checkPermissions(permissions, fieldsOf(viewer)['source'])
      : [fault('permissions-required')]),
    ...checkActivationEvents(value),
  ];
  // A Set keeps the order in which codes were added and names a code once.
  const errors = new Set(checks.filter(([isRight]) => !isRight).map(([, code]) => code));
  return errors.size > 0
    ? { ok: false, errors: [...errors] }
    : { ok: true, value: normalizeManifest(value as unknown as ViewerPackManifest) };
}

const fault = (code: string): Check => [false, code];
/**
 * Looks for keys too many. A missing key is left to the check of that field, which then sees
 * undefined.
 */
const hasOnly = (record: Fields, keys: readonly string[]) =>
  Object.keys(record).every((key) => keys.includes(key));
/**
 * An empty array passes, so a caller that needs at least one member must ask for that itself.
 */
const isSetOf = (value: unknown, isMember: (member: unknown) => boolean): value is readonly string[] =>
  Array.isArray(value) && new Set(value).size === value.length && value.every(isMember);
const isText = (value: unknown) => typeof value === 'string';

/**
 * validRange gives null for text that is no semver range. The API version must be the string, not
 * a number.
 */
function checkEngines(engines: Fields): readonly Check[] {
  const { marrovek, viewerApi } = engines;
  return [
    [hasOnly(engines, ['marrovek', 'viewerApi']), 'engines-unknown-keys'],
    [typeof marrovek === 'string' && validRange(marrovek) !== null, 'engines.marrovek-invalid'],
    [viewerApi === API_VERSION, 'engines.viewerApi-unsupported'],
  ];
}

function checkViewer(viewer: Fields): readonly Check[] {
  const { entry, source, sources, runtime } = viewer;
  const place = normalizePackRelativePath(entry);
  // The entry code ends in the reason from the path check, as in
  // "viewer.entry-traversal-or-control". Joining the sources compares content and length at once:
  // two members give a text with a comma, which isn't "local".
  return [
    [hasOnly(viewer, ['entry', 'source', 'sources', 'runtime']), 'viewer-unknown-keys'],
    [place.ok, `viewer.entry-${place.ok ? '' : place.reason}`],
    [['range-resource', 'resource', 'none'].includes(String(source)), 'viewer.source-invalid'],
    [Array.isArray(sources) && sources.join() === 'local', 'viewer.sources-must-be-local-only'],
    [isSetOf(runtime, (each) => RUNTIMES.includes(String(each))), 'viewer.runtime-invalid'],
  ];
}

function checkFormats(formats: readonly unknown[], packId: unknown): readonly Check[] {
  const ids = new Set<unknown>();
  return formats.flatMap((format, index): readonly Check[] => {
    const name = `formats[${index}]`;
    if (!isFields(format)) return [fault(`${name}-invalid`)];
    const { id, label, extensions, mimeTypes, category, defaultViewer, editable } = format;
    // Asked before the id is added, so of two formats with the same id the second gets the error.
    const isNewId = matches(id, FORMAT_ID) && !ids.has(id);
    ids.add(id);
    // Extensions must differ within one format, but two formats may share one. The default viewer
    // has to name this very pack: "plugin:org.example" for the id "org.example".
    return [
      [hasOnly(format, FORMAT_KEYS), `${name}-unknown-keys`],
      [isNewId, `${name}.id-invalid`],
      // oxlint-disable-next-line no-control-regex -- these are what it looks for
      [matches(label, /^(?=.*\S)[^\0-\x1f\x7f]{1,128}$/), `${name}.label-invalid`],
      [
        isListOf(extensions, normalizeExtension, EXTENSION) && extensions.length > 0,
        `${name}.extensions-invalid`,
      ],
      [isListOf(mimeTypes, normalizeMimeType, MIME_TYPE), `${name}.mimeTypes-invalid`],
      [matches(category, CATEGORY), `${name}.category-invalid`],
      [defaultViewer === `plugin:${String(packId)}`, `${name}.defaultViewer-must-match-plugin-id`],
      [editable === false, `${name}.editable-must-be-false`],
    ];
  });
}

/**
 * Normalizes before it looks for duplicates, so "GLB " and ".glb" count as the same extension.
 */
function isListOf(
  value: unknown,
  normalize: (text: string) => string,
  pattern: RegExp,
): value is readonly string[] {
  // The members must be known to be strings before the map below, because the normalizers take
  // text.
  if (!Array.isArray(value) || value.length > 64 || !value.every(isText)) return false;
  return isSetOf(value.map(normalize), (each) => matches(each, pattern));
}

function checkPermissions(permissions: Fields, source: unknown): readonly Check[] {
  const { currentDocument, relatedFiles, network } = permissions;
  const isKnown = isSetOf(currentDocument, (each) => each === 'metadata' || each === 'readRange');
  // Tests for an array again, because the checks below are worked out even when the list has
  // failed the one above.
  const has = (permission: string) => Array.isArray(currentDocument) && currentDocument.includes(permission);
  // "metadata" is required of every pack, "readRange" of those whose viewer has a source other
  // than "none".
  return [
    [hasOnly(permissions, ['currentDocument', 'relatedFiles', 'network']), 'permissions-unknown-keys'],
    [isKnown && has('metadata'), 'permissions.currentDocument-invalid'],
    [source === 'none' || has('readRange'), 'permissions.currentDocument-readRange-required'],
    [relatedFiles === 'none', 'permissions.relatedFiles-must-be-none-v1'],
    [Array.isArray(network) && network.length === 0, 'permissions.network-must-be-empty-v1'],
  ];
}

function checkActivationEvents({ activationEvents, formats }: Fields): readonly Check[] {
  if (!isSetOf(activationEvents, isText)) return [fault('activationEvents-invalid')];
  // Has its own code, although such an event also fails the comparison with the formats; a pack
  // with "onStartup" gets both errors.
  const startsAlone = activationEvents.some((event) => event === '*' || event === 'onStartup');
  // Without a list of formats there is nothing to compare with, so the events are compared with
  // themselves; the missing list has its own error.
  const derived = Array.isArray(formats) ? deriveActivationEvents(formats) : activationEvents;
  return [
    [!startsAlone, 'activationEvents-startup-forbidden'],
    [
      sorted(activationEvents).join('\n') === sorted(derived).join('\n'),
      'activationEvents-must-match-formats',
    ],
  ];
}

/**
 * Also runs on formats that failed their checks, so members of the wrong type are skipped instead
 * of throwing. Extensions "STL" and ".glb" give "onFileExtension:.glb" and "onFileExtension:.stl".
 */
function deriveActivationEvents(formats: readonly unknown[]): readonly string[] {
  const extensions = formats.flatMap((format) => {
    const named = fieldsOf(format)['extensions'];
    return Array.isArray(named) ? named.filter(isText).map(normalizeExtension) : [];
  });
  // Two formats with the same extension lead to one event.
  return sorted(new Set(extensions.map((extension) => `onFileExtension:${extension}`)));
}

/** By character code, which is the same in every language. */
const sorted = <Text extends string>(texts: Iterable<Text>): readonly Text[] => [...texts].toSorted();

/**
 * Relies on a manifest that has passed the checks: it trims and maps fields without looking at
 * their types. Sorting makes lists that differ just in their order equal.
 */
function normalizeManifest(manifest: ViewerPackManifest): ViewerPackManifest {
  const { viewer, formats, permissions } = manifest;
  // The path has passed this check before, so the fallback below is there for the type.
  const entry = normalizePackRelativePath(viewer.entry);
  return {
    ...manifest,
    activationEvents: deriveActivationEvents(formats),
    viewer: {
      ...viewer,
      entry: entry.ok ? entry.path : viewer.entry,
      runtime: sorted(viewer.runtime),
    },
    formats: formats.map((format) => ({
      ...format,
      label: format.label.trim(),
      extensions: sorted(format.extensions.map(normalizeExtension)),
      mimeTypes: sorted(format.mimeTypes.map(normalizeMimeType)),
    })),
    permissions: { ...permissions, currentDocument: sorted(permissions.currentDocument) },
  };
}

/** "1.5.0-beta.2" lies in ">=1.0.0", but "1.0.0-beta.2" comes before it. */
export function checkViewerPackEngineCompatibility(
  { engines }: Pick<ViewerPackManifest, 'engines'>,
  hostVersion: string,
): { readonly ok: true } | { readonly ok: false; readonly reason: string } {
  if (engines.viewerApi !== API_VERSION) return { ok: false, reason: 'viewer-api-incompatible' };
  // Tells a host version that semver can't read apart from one outside the range; satisfies would
  // return false for both.
  if (valid(hostVersion) === null) return { ok: false, reason: 'host-version-invalid' };
  // Without includePrerelease, semver lets a prerelease match just where the range names a
  // prerelease of the same three numbers, so "1.5.0-beta.2" would miss ">=1.0.0".
  return satisfies(hostVersion, engines.marrovek, { includePrerelease: true })
    ? { ok: true }
    : { ok: false, reason: 'host-version-incompatible' };
}
