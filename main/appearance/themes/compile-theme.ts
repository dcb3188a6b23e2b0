/*
 * Compiles the style sheets of one theme one after another and gathers the results in one record.
 * The CSS compiler gets two callbacks that find and read files through the theme's folder. They
 * share one budget and one map of asset URLs across the loop, so the limits hold for the whole
 * theme and not for each target. The first error ends everything, without a partial result.
 */
import path from 'node:path';
import type { ThemeRecord, ThemeTarget } from '#shared/appearance/theme-records.ts';
import { compileThemeCss } from './compile-theme-css.ts';
import { readBounded, type ThemeFiles } from './theme-files.ts';
import type { ThemeIdRule } from './theme-manifest.ts';

const MEBIBYTE = 1024 * 1024;
const MAX_THEME_IMPORTS = 64;
const MAX_ASSET_BYTES = 8 * MEBIBYTE;
const MAX_THEME_ASSET_BYTES = 8 * MEBIBYTE;
const MAX_THEME_COMPILED_BYTES = 16 * MEBIBYTE;

/**
 * The extension alone decides the media type; the content is not looked at. An extension that is
 * not listed is refused.
 */
const ASSET_TYPES: Readonly<Record<string, string>> = {
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.otf': 'font/otf',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.svg': 'image/svg+xml',
};

/** The style sheet of one target, with the path of its file in the theme's folder. */
export interface ThemeStyleSheet {
  readonly target: ThemeTarget;
  readonly css: string;
  readonly sourcePath: string;
}

/** Compiles all targets of one theme; together they may take only so much. */
export async function compileTheme(
  files: ThemeFiles,
  theme: Pick<ThemeRecord, 'id'> & Partial<Pick<ThemeRecord, 'modes'>>,
  styleSheets: readonly ThemeStyleSheet[],
  idRule: ThemeIdRule = {},
): Promise<Pick<ThemeRecord, 'compiledCss' | 'firstPaint'>> {
  const budget = createCompilationBudget();
  const assetUrls = new Map<string, string>();
  const compiledCss: Partial<Record<ThemeTarget, string>> = {};
  let firstPaint: ThemeRecord['firstPaint'];

  for (const { target, css, sourcePath } of styleSheets) {
    const compiled = await compileThemeCss({
      ...idRule,
      css,
      sourcePath,
      target,
      themeId: theme.id,
      supportedModes: theme.modes,
      loadImport,
      resolveAssetUrl,
    });
    // Counted in bytes, since a character outside ASCII takes more than one.
    budget.compiledBytes(Buffer.byteLength(compiled.css));
    compiledCss[target] = compiled.css;
    // Only the application target yields a first paint, so the other targets leave this as it was.
    firstPaint ??= compiled.firstPaint;
  }
  return { compiledCss: Object.freeze(compiledCss), ...(firstPaint && { firstPaint }) };

  async function loadImport(specifier: string, importerPath: string) {
    // Counted before the file is looked up, so the 65th import fails unread. A file imported twice
    // counts twice.
    budget.importCount(1);
    const file = await files.find(specifier, importerPath);
    const css = await files.readCss(file, 'Theme CSS import exceeds the supported size limit.');
    return { css, sourcePath: file.relativePath };
  }

  async function resolveAssetUrl(specifier: string, importerPath: string): Promise<string> {
    const { filePath } = await files.find(specifier, importerPath);
    // Keyed by the resolved path, so different spellings of one file share an entry, and a later
    // use costs no second read and nothing from the assetBytes sum.
    const url = assetUrls.get(filePath) ?? (await readAsset(filePath));
    assetUrls.set(filePath, url);
    // A PNG of 3 MiB becomes 4 MiB of base64 plus a short prefix. Three uses fit into 16 MiB; the
    // fourth goes over because of the prefixes, though assetBytes counted only 3 MiB.
    budget.embeddedAssetBytes(url.length); // each use writes it into the style sheet again
    return url;
  }

  async function readAsset(filePath: string): Promise<string> {
    const extension = path.extname(filePath).toLowerCase();
    const type = ASSET_TYPES[extension];
    if (type === undefined) throw new Error(`Unsupported theme asset type: ${extension || 'unknown'}.`);
    const bytes = await readBounded(
      filePath,
      MAX_ASSET_BYTES,
      'Theme asset exceeds the supported size limit.',
    );
    budget.assetBytes(bytes.length);
    return `data:${type};base64,${bytes.toString('base64')}`;
  }
}

/** Each operation adds to its own sum, and throws above the limit. */
function createCompilationBudget() {
  // Each call makes a counter with a sum of its own. The limit itself still passes: 64 imports are
  // fine and one more throws.
  const counter = (limit: number, complaint: string) => {
    let sum = 0;
    return (amount: number): void => {
      sum += amount;
      if (sum > limit) throw new Error(complaint);
    };
  };
  return {
    importCount: counter(MAX_THEME_IMPORTS, 'Theme exceeds the aggregate import count limit.'),
    assetBytes: counter(MAX_THEME_ASSET_BYTES, 'Theme exceeds the aggregate asset size limit.'),
    embeddedAssetBytes: counter(
      MAX_THEME_COMPILED_BYTES,
      'Theme exceeds the embedded asset expansion limit.',
    ),
    compiledBytes: counter(MAX_THEME_COMPILED_BYTES, 'Theme exceeds the aggregate compiled CSS size limit.'),
  };
}
