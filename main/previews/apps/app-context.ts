/*
 * Reads the file that describes an app and works out what would run, where it would run, and a
 * fingerprint that changes with either the file or its package scripts. A path from a page goes
 * through normalizeAppPath first, and loadAppPreviewContext takes the result. The context it
 * returns is then given to findAppFolder or findAppPage, which resolve the real places on disk
 * when they are needed. Nothing is kept between calls, so a caller can load twice and compare the
 * fingerprints to learn of a change.
 */
import { createHash } from 'node:crypto';
import { realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { isSameOrInsidePath, resolveWorkspacePath } from '#local-api/files/path-policy.ts';
import { resolveCanonicalWorkspaceDirectory } from '#local-api/workspace/canonical-folder.ts';
import { readWorkspaceTextFile } from '#local-api/workspace/workspace-reads.ts';
import { codedError } from '#shared/coded-error.ts';
import { describeError } from '#shared/describe-error.ts';
import { fieldsOf, parseFields } from '#shared/fields.ts';
import { getPackageScriptName } from '#shared/package-script.ts';
import {
  parseAppPreviewManifest,
  type AppPreviewLaunch,
  type AppPreviewManifest,
} from '#shared/previews/app-preview-manifest.ts';

/** An app as its file describes it now, and what lies where it says. */
export interface AppContext {
  readonly rootPath: string;
  /** The file, relative to the root. */
  readonly appPath: string;
  /**
   * The id from the manifest, or the root and the path joined by a colon where it gives none.
   */
  readonly appId: string;
  readonly manifest: AppPreviewManifest;
  /**
   * The same as in the manifest, but known to be there: an app without it fails to load.
   */
  readonly launch: AppPreviewLaunch;
  /** Where it runs, relative to the root; the empty text for the root. */
  readonly cwd: string;
  /** What the command of the app runs besides itself. */
  readonly scripts: readonly PackageScript[];
  /** Another one means that something else would run. */
  readonly fingerprint: string;
}

export interface PackageScript {
  readonly name: string;
  /** Null when the package has no such script, or can't be read. */
  readonly text: string | null;
}

export function normalizeAppPath(value: unknown): string {
  if (typeof value !== 'string' || value.trim() === '') throw new Error('App path is required.');
  const given = value.trim().replaceAll('\\', '/');
  // Backslashes are slashes by now, so this one pattern catches "/x", "C:\x" and network paths.
  if (given.includes('\0') || /^(?:[a-z]:)?\//i.test(given)) {
    throw new Error('App path must be relative to the workspace.');
  }
  const appPath = path.posix.normalize(given);
  // Tested after normalizing, which turns "a/../../b" into "../b". A folder whose name merely
  // begins with two dots still passes.
  if (/^\.\.(?:\/|$)/.test(appPath)) throw new Error('App path must stay inside the workspace.');
  if (!/\.marrovekapp$/i.test(appPath)) {
    throw new Error('App Preview files must use the .marrovekapp extension.');
  }
  return appPath;
}

export async function loadAppPreviewContext(rootPath: string, appPath: string): Promise<AppContext> {
  const { content } = await readWorkspaceTextFile(rootPath, appPath);
  const manifest = parseAppPreviewManifest(content ?? '', { appPath });
  const { launch } = manifest;
  if (!launch) throw codedError('manifest-unconfigured', 'This App is not configured yet.');
  const appFolder = path.posix.dirname(appPath);
  // A server names its folder relative to the app's file: "apps/demo.marrovekapp" with the folder
  // "web" runs in "apps/web". Other kinds use the folder of the file itself.
  const cwd = launch.kind === 'local-server' ? path.posix.join(appFolder, launch.cwd) : appFolder;
  // For a file at the root the joined path is ".", which becomes the empty text that the context
  // promises.
  const inRoot = cwd === '.' ? '' : cwd;
  const scripts = launch.kind === 'local-server' ? await readScripts(rootPath, inRoot, launch.command) : [];
  return {
    rootPath,
    appPath,
    appId: manifest.id ?? `${rootPath}:${appPath}`,
    manifest,
    launch,
    cwd: inRoot,
    scripts,
    fingerprint: createTrustFingerprint(appPath, content ?? '', scripts),
  };
}

/** Package managers run those with "pre" and "post" before the name, too. */
async function readScripts(
  rootPath: string,
  folder: string,
  command: readonly string[],
): Promise<readonly PackageScript[]> {
  const name = getPackageScriptName(command);
  if (name === null) return [];
  // A package.json that can't be read does not stop the app from loading; the script then counts
  // as unavailable.
  const file = await readWorkspaceTextFile(rootPath, path.posix.join(folder, 'package.json')).catch(
    () => null,
  );
  const texts = fieldsOf(parseFields(file?.content)?.['scripts']);
  // For "dev" this looks up "predev", "dev" and "postdev" in that order and drops a missing
  // companion. The script itself stays even without a text, so its later appearance changes the
  // fingerprint.
  return [`pre${name}`, name, `post${name}`]
    .map((script) => ({ name: script, text: textOf(texts[script]) }))
    .filter((script) => script.name === name || script.text !== null);
}

function textOf(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}

function createTrustFingerprint(appPath: string, content: string, scripts: readonly PackageScript[]): string {
  // The zero character between the parts keeps "ab", "c" apart from "a", "bc". The root is left
  // out, so the same app in another folder gets the same fingerprint.
  const parts = ['marrovek-app-preview-trust-v2', appPath, 'manifest', content];
  for (const { name, text } of scripts) {
    parts.push('package-script', name, text ?? '<script unavailable>');
  }
  return createHash('sha256').update(parts.join('\0')).digest('hex');
}

/** Where a server of the app runs. */
export function findAppFolder({ rootPath, cwd }: AppContext): Promise<string> {
  return resolveCanonicalWorkspaceDirectory(rootPath, cwd || '.', { label: 'App preview cwd' });
}

/** The real path of the page that an app shows. */
export async function findAppPage({ rootPath, cwd }: AppContext, pagePath: string): Promise<string> {
  // The root is resolved as well as the file, since the two are compared as paths: a root reached
  // through a link would otherwise not seem to contain its own files. A link inside the root that
  // leads out of it fails the check below.
  const root = await realpath(rootPath);
  const named = resolveWorkspacePath(root, path.posix.join(cwd, pagePath));
  const file = await realpath(named).catch((error: unknown) => {
    throw new Error(`App preview HTML file could not be found. ${describeError(error)}`, { cause: error });
  });
  if (!isSameOrInsidePath(root, file)) {
    throw new Error('App preview HTML file must stay inside the assigned workspace.');
  }
  if (!(await stat(file)).isFile()) throw new Error('App preview HTML file must point to a file.');
  return file;
}
