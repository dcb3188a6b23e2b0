/*
 * Parses and compiles each CSS file of one folder while the module loads, so an import waits for
 * all of them and fails when one fails.
 */
import { globSync, readFileSync } from 'node:fs';
import { compileTheme } from '../main/appearance/themes/compile-theme.ts';
import { parseSingleFileThemeCss } from '../main/appearance/themes/single-file-theme.ts';
import { openThemeFiles } from '../main/appearance/themes/theme-files.ts';

const FOLDER = 'ui/appearance/sub-themes';

const themes = await Promise.all(
  globSync(`${FOLDER}/*.css`).map(async (sourcePath) => {
    const options = { sourcePath, allowReservedBuiltinId: true, allowBuiltinCompatibilityMetadata: true };
    const theme = parseSingleFileThemeCss(readFileSync(sourcePath, 'utf8'), options);
    if (theme === null) throw new Error(`${sourcePath} has no metadata.`);
    const { stylesheets, builtinOrder = 0, ...metadata } = theme;
    // A target that the theme names without styles for it still gets a sheet, an empty one.
    const sheets = theme.targets.map((target) => ({ target, css: stylesheets[target] ?? '', sourcePath }));
    const compiled = await compileTheme(openThemeFiles(FOLDER), theme, sheets, options);
    return { builtinOrder, theme: { ...metadata, ...compiled } };
  }),
);

/**
 * A theme without an order counts as 0. Those with equal numbers keep the order in which they were
 * found.
 */
export default themes
  .toSorted((one, other) => one.builtinOrder - other.builtinOrder)
  .map(({ theme }) => theme);
