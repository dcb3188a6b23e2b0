/*
 * Turns one entry of the themes folder into a frozen theme record, or into the error that
 * prevented it. A folder with a manifest takes its style sheets from the files named there, a
 * single CSS file supplies metadata and styles together, and a lone style sheet without metadata
 * becomes a markdown theme whose details are derived from its file name. Each route reads through
 * one ThemeFiles object and passes its sheets to compileTheme. The same object later answers
 * whether the result still holds, so it has to be the one that did the reading.
 */
import path from 'node:path';
import { describeError } from '#shared/describe-error.ts';
import { LEGACY_CUSTOM_THEME_ID, type ThemeRecord } from '#shared/appearance/theme-records.ts';
import { compileTheme, type ThemeStyleSheet } from './compile-theme.ts';
import { parseSingleFileThemeCss } from './single-file-theme.ts';
import { openThemeFiles, readBounded, type ThemeFile, type ThemeFiles } from './theme-files.ts';
import { parseThemeManifest, type ThemeMetadata } from './theme-manifest.ts';

const MAX_MANIFEST_BYTES = 65_536;
const CSS_TOO_LARGE = 'Theme CSS exceeds the supported size limit.';

/** What became of an entry of the themes folder. */
export interface LoadedTheme {
  readonly outcome: ThemeRecord | Error;
  /** Whether loading it again would give the same. */
  isCurrent(): Promise<boolean>;
}

/** `name` is that of a folder, or of a style sheet that lies directly in the themes folder. */
export async function loadTheme(
  themesPath: string,
  name: string,
  kind: 'folder' | 'style sheet',
): Promise<LoadedTheme> {
  // For a style sheet the root is the themes folder itself, and `name` is then looked up as a file
  // in it.
  const files = openThemeFiles(kind === 'folder' ? path.join(themesPath, name) : themesPath);
  try {
    // Awaited inside the try: a promise handed on as it is would reject past the catch, and the
    // caller would get an exception in place of an outcome.
    const outcome = await (kind === 'folder'
      ? loadDirectoryTheme(files)
      : loadStandaloneCssTheme(files, name));
    return { outcome, isCurrent: files.areUnchanged };
  } catch (error) {
    // Errors of parsing and validation carry no `syscall`, so they stand until the files change. A
    // read refused with EACCES does carry one, and isCurrent() then answers false.
    const outcome = error as NodeJS.ErrnoException;
    // What the system has refused may go well the next time. A missing file is missed until there is one.
    const isLasting = outcome.syscall === undefined || outcome.code === 'ENOENT';
    return { outcome, isCurrent: isLasting ? files.areUnchanged : async () => false };
  }
}

/** A folder with a manifest, or with one style sheet that says all about itself. */
async function loadDirectoryTheme(files: ThemeFiles): Promise<ThemeRecord> {
  // A manifest wins over a theme.css beside it. With neither file the folder is treated as a
  // package too, so theme.json is what gets looked for.
  if ((await files.has('theme.json')) || !(await files.has('theme.css'))) return loadPackageTheme(files);
  const file = await files.find('theme.css');
  const theme = await loadSingleFileTheme(
    files,
    file,
    await files.readCss(file, CSS_TOO_LARGE),
    'local-package',
  );
  if (theme === null) throw new Error('A directory theme.css must contain @marrovek-theme metadata.');
  return theme;
}

/** Without metadata it is one for documents. */
async function loadStandaloneCssTheme(files: ThemeFiles, name: string): Promise<ThemeRecord> {
  const file = await files.find(name);
  const css = await files.readCss(file, CSS_TOO_LARGE);
  return (await loadSingleFileTheme(files, file, css, 'local-css')) ?? loadMarkdownTheme(files, file, css);
}

async function loadSingleFileTheme(
  files: ThemeFiles,
  file: ThemeFile,
  css: string,
  source: ThemeRecord['source'],
): Promise<ThemeRecord | null> {
  // Built-in metadata is not allowed for here, so a local theme that declares `builtin-order`
  // fails as having an unsupported property.
  const theme = parseSingleFileThemeCss(css, { sourcePath: file.relativePath });
  if (theme === null) return null;
  // The CSS is taken out so that the record receives metadata only. It goes on separately, as one
  // sheet for each target.
  const { stylesheets, ...metadata } = theme;
  const styleSheets = theme.targets.map((target) => ({
    target,
    css: stylesheets[target] ?? '',
    sourcePath: file.relativePath,
  }));
  return buildRecord(files, metadata, source, styleSheets);
}

async function loadPackageTheme(files: ThemeFiles): Promise<ThemeRecord> {
  const manifestFile = await files.find('theme.json');
  const complaint = 'Theme manifest exceeds the supported size limit.';
  const bytes = await readBounded(manifestFile.filePath, MAX_MANIFEST_BYTES, complaint);
  const text = new TextDecoder().decode(bytes); // without the mark that some editors put first
  // `schemaVersion` and `entrypoints` serve only the loading and are kept out of the record.
  const { schemaVersion: _, entrypoints, ...metadata } = parseThemeManifest(parseManifestJson(text));
  const styleSheets: ThemeStyleSheet[] = [];
  for (const target of metadata.targets) {
    const file = await files.find(entrypoints[target]!);
    styleSheets.push({
      target,
      css: await files.readCss(file, CSS_TOO_LARGE),
      sourcePath: file.relativePath,
    });
  }
  return buildRecord(files, metadata, 'local-package', styleSheets);
}

async function buildRecord(
  files: ThemeFiles,
  metadata: ThemeMetadata,
  source: ThemeRecord['source'],
  styleSheets: readonly ThemeStyleSheet[],
): Promise<ThemeRecord> {
  if (metadata.id === LEGACY_CUSTOM_THEME_ID) {
    throw new Error(`Theme id is reserved for legacy compatibility: ${metadata.id}.`);
  }
  // The compiled fields are spread last, so they win over metadata of the same name.
  return Object.freeze({ ...metadata, source, ...(await compileTheme(files, metadata, styleSheets)) });
}

async function loadMarkdownTheme(files: ThemeFiles, file: ThemeFile, css: string): Promise<ThemeRecord> {
  const name = path.parse(file.relativePath).name;
  // "Solarized_Dark.css" gets the id "local.css.solarized-dark" and the name "Solarized Dark".
  const id = `local.css.${slugOf(name)}`;
  const styleSheet = { target: 'markdown', css, sourcePath: file.relativePath } as const;
  return Object.freeze({
    id,
    name: readableName(name),
    version: '0.0.0',
    contractVersion: 1,
    compatibleRootThemeIds: Object.freeze(['default']),
    modes: Object.freeze(['light', 'dark'] as const),
    targets: Object.freeze(['markdown'] as const),
    source: 'local-css',
    ...(await compileTheme(files, { id }, [styleSheet])),
  });
}

function parseManifestJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new Error(`Theme manifest is not valid JSON: ${describeError(error)}`, { cause: error });
  }
}

/** "Mon Thème" becomes "mon-the-me". */
function slugOf(name: string): string {
  // Lower case has to come before the replacement, which would otherwise turn capitals into
  // hyphens. A name without Latin letters or digits leaves nothing and becomes "theme"; "2024
  // Dark" becomes "theme-2024-dark", since the result must begin with a letter.
  const slug = name
    .normalize('NFKD')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 80);
  if (slug === '') return 'theme';
  return /^[a-z]/.test(slug) ? slug : `theme-${slug}`;
}

/** "solarized_dark-v2" becomes "Solarized Dark V2". */
function readableName(name: string): string {
  const words = name.split(/[-_]+/).filter((word) => word !== '');
  return words.map((word) => word.charAt(0).toUpperCase() + word.slice(1)).join(' ') || 'Theme';
}
