import {
  normalizeAppPreviewManifest,
  parseAppPreviewManifest,
  type AppPreviewLaunch,
} from '#shared/previews/app-preview-manifest.ts';
import { fieldsOf, parseFields, type Fields } from '#shared/fields.ts';
import { getPackageScriptName } from '#shared/package-script.ts';
import type {
  AppPreviewConfigureRequest,
  AppPreviewConfigureResult,
  AppPreviewSetup,
} from '#ui/core/app-preview.ts';
import { getDataResourceParent, joinDataResourcePath } from '#ui/core/data-resource-path.ts';
import { findPackageFile, type FolderFiles } from './folder-files.ts';

const CHANGED = 'This App changed while setup was open. Review the latest version and try again.';

/** Checks that the chosen way to run the app exists, and writes it into the app's file. */
export async function configureAppPreview(
  files: FolderFiles,
  { path, name, setup, expectedContent }: AppPreviewConfigureRequest,
): Promise<AppPreviewConfigureResult> {
  const file = await files.read(path);
  if (file.content !== expectedContent) throw new Error(CHANGED);
  const content = serializeAppPreviewManifest(name, setup, parseFields(file.content));
  const { launch } = parseAppPreviewManifest(content, { appPath: path });
  if (launch) await validateAppPreviewLaunch(files, getDataResourceParent(path), launch);
  const written = await files.write(path, content, file.version);
  if (!written.ok) throw new Error(written.kind === 'conflict' ? CHANGED : written.message);
  return { content, version: written.version };
}

/** What the setup does not ask for stays as it was: the id of the app, and the variables of its server. */
function serializeAppPreviewManifest(name: string, setup: AppPreviewSetup, before: Fields | null): string {
  const isServer = setup.kind === 'local-server';
  const { kind, env = {}, health = {} } = fieldsOf(before?.['launch']);
  const kept = kind === 'local-server' ? { env, health } : {};
  const manifest = normalizeAppPreviewManifest({
    id: before?.['id'],
    name,
    type: 'marrovek.app',
    version: 1,
    // `localhost` finds the server whether it listens on IPv4 or on IPv6.
    launch: isServer ? { url: 'http://localhost:${port}/', ...kept, ...setup } : setup,
    permissions: { workspace: setup.kind === 'existing-url' ? [] : isServer ? ['read', 'write'] : ['read'] },
  });
  return `${JSON.stringify(manifest, null, 2)}\n`;
}

/** The setup screen recognises these messages by their words, so keep them as they are. */
async function validateAppPreviewLaunch(
  files: FolderFiles,
  appFolder: string | null,
  launch: AppPreviewLaunch,
): Promise<void> {
  if (launch.kind === 'existing-url') return;
  if (launch.kind === 'static-file') {
    await files.read(joinDataResourcePath(appFolder, launch.path)).catch((cause: unknown) => {
      throw new Error(`HTML file not found: ${launch.path}`, { cause });
    });
    return;
  }
  const { cwd, command } = launch;
  const folder = joinDataResourcePath(appFolder, cwd) || null;
  const entries = await files.list(folder).catch((cause: unknown) => {
    throw new Error(`Working folder not found: ${cwd}`, { cause });
  });
  const script = getPackageScriptName(command);
  if (script === null) return;
  const file = findPackageFile(entries);
  if (!file) throw new Error(`No package.json was found in ${cwd}.`);
  const description = parseFields((await files.read(file.path)).content);
  if (!description) throw new Error(`package.json in ${cwd} is not valid JSON.`);
  if (typeof fieldsOf(description['scripts'])[script] !== 'string') {
    throw new Error(`Package script not found: ${script}`);
  }
}
