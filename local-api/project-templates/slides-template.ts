import { readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import type { WorkspaceTemplateResult } from '#shared/files/workspace-file-bridge.ts';
import { explained } from '../files/explained-failure.ts';
import { joinRelativePath, normalizeEntryPath, resolveExistingWorkspacePath } from '../files/path-policy.ts';
import { renameWithoutReplacing } from '../files/rename-without-replacing.ts';
import { materializeTemplate } from './materialize-template.ts';
import { requireRelativeTemplatePath, validateTemplatePlan } from './template-plan.ts';

const TEMPLATE = { id: 'slides.default', version: 1 } as const;
const MAX_TITLE_LENGTH = 120; // UTF-16 code units
const MAX_FOLDER_INDEX = 9_999;

/** Creates a slide deck in a new folder. The application's own folder has the texts and the font. */
export async function instantiateWorkspaceTemplate(
  applicationFolder: string,
  rootPath: string,
  request: { readonly templateId?: unknown; readonly parentPath?: unknown; readonly name?: unknown },
): Promise<WorkspaceTemplateResult> {
  if (request.templateId !== TEMPLATE.id) throw new Error('Unsupported workspace template.');
  const title = normalizeTemplateName(request.name);
  const parentPath = normalizeEntryPath(request.parentPath);
  const parent = await resolveExistingWorkspacePath(rootPath, parentPath);
  const failure = 'Unable to create Slides';
  if (!(await explained(failure, stat(parent))).isDirectory()) {
    throw new Error('Create target is not a folder.');
  }

  const files = await createSlidesTemplateFiles(applicationFolder, title);
  const [manifest] = files;
  const plan = validateTemplatePlan({ files, initialOpenPath: manifest.path });
  const name = await explained(
    failure,
    materializeTemplate(parent, plan, (stagingPath) => publishUnderFreeName(stagingPath, parent, title)),
  );
  const folderPath = joinRelativePath(parentPath, name);
  const created = files.flatMap((file) =>
    file.path.startsWith('assets/') ? ['assets', file.path] : file.path,
  );
  return {
    rootPath: folderPath,
    openPath: joinRelativePath(folderPath, manifest.path),
    createdPaths: [folderPath, ...created.map((entry) => joinRelativePath(folderPath, entry))],
    template: TEMPLATE,
  };
}

/** The title as the user typed it, which becomes the name of a folder and a file. */
function normalizeTemplateName(value: unknown): string {
  const title = typeof value === 'string' ? value.trim().replace(/\.marrovekapp$/i, '') : '';
  if (!title) throw new Error('Slides name is required.');
  if (title === '.' || title === '..' || /[/\\\0]/.test(title)) throw new Error('Slides name is invalid.');
  if (title.length > MAX_TITLE_LENGTH) throw new Error('Slides name is too long.');
  return requireRelativeTemplatePath(title);
}

/** The app manifest, through which the deck is opened, and the page that it shows with all that belongs to it. */
async function createSlidesTemplateFiles(applicationFolder: string, title: string) {
  const read = (name: string) => readFile(path.join(applicationFolder, 'assets/slides', name), 'utf8');
  const manifest = {
    id: 'marrovek.slides.default',
    name: title,
    type: 'marrovek.app',
    version: 1,
    launch: { kind: 'static-file', path: 'index.html' },
    permissions: { workspace: [] },
  };
  const page = await read('index.html');
  return [
    { path: `${title}.marrovekapp`, content: `${JSON.stringify(manifest, null, 2)}\n` },
    { path: 'index.html', content: page.replaceAll('{{title}}', () => escapeHtml(title)) },
    { path: 'marrovek-slides.css', content: await read('marrovek-slides.css') },
    { path: 'marrovek-slides.js', content: await read('marrovek-slides.js') },
    { path: 'assets/geist-sans.woff2', content: await loadBundledSlidesFont(applicationFolder) },
  ] as const;
}

/** The page build holds a copy, which is all that an installed application has. */
async function loadBundledSlidesFont(applicationFolder: string): Promise<Uint8Array> {
  for (const folder of ['dist', 'public']) {
    const font = path.join(applicationFolder, folder, 'fonts/geist/Geist-Variable.woff2');
    const bytes = await readFile(font).catch(() => null);
    if (bytes) return bytes;
  }
  throw new Error('The built-in Slides font asset is missing from this application build.');
}

/** Answers the name. It is taken by the rename itself, so two decks at the same time end with two names. */
async function publishUnderFreeName(stagingPath: string, parent: string, title: string): Promise<string> {
  for (let index = 1; index <= MAX_FOLDER_INDEX; index += 1) {
    const name = index === 1 ? title : `${title} ${index}`;
    try {
      await renameWithoutReplacing(stagingPath, path.join(parent, name));
      return name;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
  throw new Error('Unable to choose an available Slides name.');
}

function escapeHtml(text: string): string {
  return text.replaceAll(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}
