import { lstat } from 'node:fs/promises';
import path from 'node:path';
import { describeError } from '#shared/describe-error.ts';
import { LEGACY_CUSTOM_THEME_ID, type ThemeRecord } from '#shared/appearance/theme-records.ts';
import { compileTheme, MAX_CSS_BYTES, type ThemeStyleSheet } from './compile-theme.ts';
import { parseSingleFileThemeCss } from './single-file-theme.ts';
import { readBounded, resolvePackageFile, type ThemeFile } from './theme-files.ts';
import { parseThemeManifest, type ThemeMetadata } from './theme-manifest.ts';

const MAX_MANIFEST_BYTES = 65_536;

/** A folder with a manifest, or with one style sheet that says all about itself. */
export async function loadDirectoryTheme(folderPath: string): Promise<ThemeRecord> {
  const isPackage = await exists(path.join(folderPath, 'theme.json'));
  if (isPackage || !(await exists(path.join(folderPath, 'theme.css')))) return loadPackageTheme(folderPath);
  const file = await resolvePackageFile(folderPath, '', 'theme.css');
  const theme = await loadSingleFileTheme(folderPath, file, 'local-package');
  if (theme === null) throw new Error('A directory theme.css must contain @marrovek-theme metadata.');
  return theme;
}

/** A style sheet that lies directly in the themes folder; without metadata it is one for documents. */
export async function loadStandaloneCssTheme(themesPath: string, fileName: string): Promise<ThemeRecord> {
  const file = { filePath: path.join(themesPath, fileName), relativePath: fileName };
  return (await loadSingleFileTheme(themesPath, file, 'local-css')) ?? loadMarkdownTheme(themesPath, file);
}

async function loadSingleFileTheme(
  packagePath: string,
  file: ThemeFile,
  source: ThemeRecord['source'],
): Promise<ThemeRecord | null> {
  const theme = parseSingleFileThemeCss(await readCss(file), { sourcePath: file.relativePath });
  if (theme === null) return null;
  const { stylesheets, ...metadata } = theme;
  const styleSheets = theme.targets.map((target) => ({
    target,
    css: stylesheets[target] ?? '',
    sourcePath: file.relativePath,
  }));
  return buildRecord(packagePath, metadata, source, styleSheets);
}

async function loadPackageTheme(folderPath: string): Promise<ThemeRecord> {
  const manifestFile = await resolvePackageFile(folderPath, '', 'theme.json');
  const complaint = 'Theme manifest exceeds the supported size limit.';
  const bytes = await readBounded(manifestFile.filePath, MAX_MANIFEST_BYTES, complaint);
  const text = new TextDecoder().decode(bytes); // without the mark that some editors put first
  const { schemaVersion: _, entrypoints, ...metadata } = parseThemeManifest(parseManifestJson(text));
  const styleSheets: ThemeStyleSheet[] = [];
  for (const target of metadata.targets) {
    const file = await resolvePackageFile(folderPath, '', entrypoints[target]!);
    styleSheets.push({ target, css: await readCss(file), sourcePath: file.relativePath });
  }
  return buildRecord(folderPath, metadata, 'local-package', styleSheets);
}

async function buildRecord(
  packagePath: string,
  metadata: ThemeMetadata,
  source: ThemeRecord['source'],
  styleSheets: readonly ThemeStyleSheet[],
): Promise<ThemeRecord> {
  if (metadata.id === LEGACY_CUSTOM_THEME_ID) {
    throw new Error(`Theme id is reserved for legacy compatibility: ${metadata.id}.`);
  }
  return Object.freeze({ ...metadata, source, ...(await compileTheme(packagePath, metadata, styleSheets)) });
}

async function loadMarkdownTheme(themesPath: string, file: ThemeFile): Promise<ThemeRecord> {
  const name = path.parse(file.relativePath).name;
  const id = `local.css.${slugOf(name)}`;
  const styleSheet = { target: 'markdown', css: await readCss(file), sourcePath: file.relativePath } as const;
  return Object.freeze({
    id,
    name: readableName(name),
    version: '0.0.0',
    contractVersion: 1,
    compatibleRootThemeIds: Object.freeze(['default']),
    modes: Object.freeze(['light', 'dark'] as const),
    targets: Object.freeze(['markdown'] as const),
    source: 'local-css',
    ...(await compileTheme(themesPath, { id }, [styleSheet])),
  });
}

async function readCss({ filePath }: ThemeFile): Promise<string> {
  return (
    await readBounded(filePath, MAX_CSS_BYTES, 'Theme CSS exceeds the supported size limit.')
  ).toString();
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

async function exists(filePath: string): Promise<boolean> {
  return lstat(filePath).then(
    () => true,
    () => false,
  );
}
