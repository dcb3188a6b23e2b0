/*
 * Looks through the folder of an app and its direct subfolders for package scripts and HTML pages
 * that could serve as the app. The folders are listed once, and both searches work on these
 * listings; only package descriptions are read in addition. Scripts become candidates with a
 * score, made of the script's name, a recognised framework and the closeness to the app, and are
 * sorted across all folders. A subfolder or description that cannot be read adds nothing and does
 * not stop the rest, but a failure to list the app's own folder ends the detection.
 */
import { fieldsOf, parseFields, type Fields } from '#shared/fields.ts';
import type { WorkspaceNode } from '#shared/files/workspace-file-records.ts';
import type {
  AppPreviewDetectionResult,
  AppPreviewHtmlCandidate,
  AppPreviewPackageManager,
  AppPreviewProjectCandidate,
} from '#ui/core/app-preview.ts';
import { getDataResourceName, getDataResourceParent } from '#ui/core/data-resource-path.ts';
import { findPackageFile, type FolderFiles } from './folder-files.ts';

interface ScannedFolder {
  /** Relative to the folder of the app. */
  readonly cwd: string;
  /**
   * Shown in place of `cwd`, which is just '.' for the app's own folder.
   */
  readonly label: string;
  readonly entries: readonly WorkspaceNode[];
}

/** A project uses the first framework whose word is in its script, else whose package it depends on. */
const FRAMEWORKS = [
  { label: 'Slidev', word: 'slidev', dependency: '@slidev/cli', needsPort: true },
  { label: 'Next.js', word: 'next', dependency: 'next' },
  { label: 'Astro', word: 'astro', dependency: 'astro', needsPort: true },
  { label: 'Vite', word: 'vite', dependency: 'vite', needsPort: true },
  { label: 'Create React App', word: 'react-scripts', dependency: 'react-scripts' },
  { label: 'Webpack', word: 'webpack', dependency: 'webpack', needsPort: true },
  { label: 'Parcel', word: 'parcel', dependency: 'parcel' },
];
const NO_FRAMEWORK = 'Node.js';

/**
 * The order decides when a folder has several lock files: with those of pnpm and yarn, pnpm is
 * taken.
 */
const LOCK_FILES: readonly (readonly [name: string, manager: AppPreviewPackageManager])[] = [
  ['pnpm-lock.yaml', 'pnpm'],
  ['yarn.lock', 'yarn'],
  ['bun.lock', 'bun'],
  ['bun.lockb', 'bun'],
];

/** Folders that are not searched for projects. */
const NO_PROJECT = /^\.|^(?:node_modules|dist|build|out|coverage|vendor|target)$/i;
const MAX_SUBFOLDERS = 24;
/**
 * Counts for each folder, unlike the limit on HTML files, which holds for all folders together.
 */
const MAX_SCRIPTS = 6;
const MAX_HTML_FILES = 32;

/**
 * The scores are added up. A plain `start` beside the app gets 50 + 30 = 80 and so precedes a Vite
 * `dev` in a subfolder with 60 + 10 = 70.
 */
const SCRIPT_SCORES: Readonly<Record<string, number>> = { dev: 60, start: 50, serve: 40, preview: 30 };
const FRAMEWORK_SCORE = 10;
const APP_FOLDER_SCORE = 30;

/** Finds scripts and HTML files that could be run, in the folder of the app and one level below it. */
export async function detectAppPreviewSetup(
  files: FolderFiles,
  appPath: string,
): Promise<AppPreviewDetectionResult> {
  const folders = await scanFolders(files, getDataResourceParent(appPath));
  const projects = await detectAppPreviewScripts(files, folders);
  return { projects, htmlFiles: detectAppPreviewHtmlFiles(folders) };
}

async function scanFolders(files: FolderFiles, appFolder: string | null): Promise<readonly ScannedFolder[]> {
  const entries = await files.list(appFolder);
  // The cut comes before the listing, so at most 24 subfolders are opened, all at the same time.
  const subfolders = entries
    .filter(({ type, name }) => type === 'folder' && !NO_PROJECT.test(name))
    .slice(0, MAX_SUBFOLDERS)
    .map(async ({ name, path }) => ({
      cwd: name,
      label: name,
      entries: await files.list(path).catch(() => []), // search the others all the same
    }));
  // An app at the root has no folder name to show.
  const label = getDataResourceName(appFolder) || '.';
  return [{ cwd: '.', label, entries }, ...(await Promise.all(subfolders))];
}

async function detectAppPreviewScripts(
  files: FolderFiles,
  folders: readonly ScannedFolder[],
): Promise<readonly AppPreviewProjectCandidate[]> {
  const found = await Promise.all(
    folders.map(async (folder) => {
      const file = findPackageFile(folder.entries);
      // A missing or unreadable file leaves no text, which ends as an empty description without
      // scripts.
      const text = file && (await files.read(file.path).catch(() => null))?.content;
      return createCandidates(folder, parseFields(text) ?? {});
    }),
  );
  // Each folder's scripts arrive sorted, but only this sort compares them between folders. Label
  // and script name settle equal scores, so the order does not depend on the listing.
  return found
    .flat()
    .toSorted(
      (one, other) =>
        other.score - one.score ||
        one.directoryLabel.localeCompare(other.directoryLabel) ||
        one.script.localeCompare(other.script),
    );
}

function createCandidates(
  { cwd, label, entries }: ScannedFolder,
  description: Fields,
): readonly AppPreviewProjectCandidate[] {
  const names = new Set(entries.map(({ name }) => name));
  const packageManager = LOCK_FILES.find(([name]) => names.has(name))?.[1] ?? 'npm';
  const dependencies = {
    ...fieldsOf(description['dependencies']),
    ...fieldsOf(description['devDependencies']),
  };
  // The first match in the table wins: a package that depends on both next and vite counts as
  // Next.js.
  const ofPackage = FRAMEWORKS.find(({ dependency }) => Object.hasOwn(dependencies, dependency));
  const scoreOf = (script: string) => SCRIPT_SCORES[script] ?? 0;

  // Blank scripts go first, and sorting precedes the cut, so that `dev` or `start` is not lost in
  // a package with many scripts.
  return Object.entries(fieldsOf(description['scripts']))
    .flatMap(([script, text]) => (typeof text === 'string' && text.trim() ? [{ script, text }] : []))
    .toSorted(
      (one, other) => scoreOf(other.script) - scoreOf(one.script) || one.script.localeCompare(other.script),
    )
    .slice(0, MAX_SCRIPTS)
    .map(({ script, text }) => {
      // Whole words are compared, so 'vite build' names Vite but 'vitest' does not.
      const words = text.toLowerCase().split(/\s+/);
      // Kept apart from the framework of the package, because only a script that names the tool
      // itself is given a port. A `lint` script in a Vite package could not take one.
      const tool = FRAMEWORKS.find(({ word }) => words.includes(word));
      const framework = tool ?? ofPackage;
      // The label shows this much; the port arguments are added to the command alone.
      const command = [packageManager, 'run', script];
      return {
        id: [cwd, packageManager, script].join('\n'),
        cwd,
        directoryLabel: label,
        script,
        packageManager,
        framework: framework?.label ?? NO_FRAMEWORK,
        command: tool?.needsPort ? [...command, ...passPort(packageManager)] : command,
        commandLabel: command.join(' '),
        score: scoreOf(script) + (framework ? FRAMEWORK_SCORE : 0) + (cwd === '.' ? APP_FOLDER_SCORE : 0),
      };
    });
}

/** For servers that do not read their port from the environment. */
function passPort(packageManager: AppPreviewPackageManager): readonly string[] {
  // In plain quotes '${port}' is no template but literal text, a placeholder that stays in the
  // command.
  const port = ['--port', '${port}'];
  return packageManager === 'npm' ? ['--', ...port] : port; // npm would take it for itself
}

function detectAppPreviewHtmlFiles(folders: readonly ScannedFolder[]): readonly AppPreviewHtmlCandidate[] {
  // Matches 'index.html' and 'docs/index.htm', but not 'reindex.html', as the name must start the
  // path or follow a slash.
  const isIndex = ({ path }: AppPreviewHtmlCandidate) => /(?:^|\/)index\.html?$/i.test(path);
  // Paths are built relative to the app's folder, and the cut comes last so that index pages
  // survive it.
  return folders
    .flatMap(({ cwd, entries }) =>
      entries
        .filter(({ name, type }) => type !== 'folder' && /\.html?$/i.test(name))
        .map(({ name }) => (cwd === '.' ? name : `${cwd}/${name}`)),
    )
    .map((path) => ({ path, label: path }))
    .toSorted(
      (one, other) => Number(isIndex(other)) - Number(isIndex(one)) || one.label.localeCompare(other.label),
    )
    .slice(0, MAX_HTML_FILES);
}
