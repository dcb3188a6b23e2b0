import { readFileSync } from 'node:fs';
import path from 'node:path';
import { allowMissing } from '#local-api/files/allow-missing.ts';
import type { RuntimeFacts } from '#runtime/port.ts';
import { fieldsOf, parseFields, type Fields } from '#shared/fields.ts';

/** Features that a release offers as a whole or not at all, by what switches them on in a build from sources. */
const SWITCHES = {
  gitAutoCommit: 'MARROVEK_ENABLE_GIT_AUTO_COMMIT',
  externalViewerPacks: 'MARROVEK_ENABLE_EXTERNAL_VIEWER_PACKS',
} as const;

export type ReleaseFeature = keyof typeof SWITCHES;

/** As `marrovekCapabilities` in the package says. Fails when that is no plain yes or no, or when packing changes it. */
export function offersFeature(
  feature: ReleaseFeature,
  { folders, packaged }: Pick<RuntimeFacts, 'folders' | 'packaged'>,
  environment: NodeJS.ProcessEnv = process.env,
): boolean {
  const release = readPackage(path.join(folders.application, 'package.json'));
  const offered = readSwitch(release, feature, `marrovekCapabilities.${feature}`);
  const packing = fieldsOf(fieldsOf(release['build'])['extraMetadata']);
  const packed = readSwitch(packing, feature, `build.extraMetadata ${feature} override`);
  if (packed !== undefined && packed !== offered) {
    throw new Error(`Packaging metadata cannot override the release capability ${feature}.`);
  }
  return offered === true || (!packaged && environment[SWITCHES[feature]] === '1');
}

function readPackage(file: string): Fields {
  try {
    return parseFields(readFileSync(file, 'utf8')) ?? {};
  } catch (error) {
    allowMissing(error as NodeJS.ErrnoException);
    return {};
  }
}

function readSwitch(record: Fields, feature: ReleaseFeature, name: string): boolean | undefined {
  const value = fieldsOf(record['marrovekCapabilities'])[feature];
  if (value === undefined || typeof value === 'boolean') return value;
  throw new TypeError(`${name} must be boolean when present.`);
}
