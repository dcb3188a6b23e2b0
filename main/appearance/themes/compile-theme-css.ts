/*
 * Turns the style sheet of one theme target into CSS that the page can take as it stands. Imports
 * are merged first; colour modes, selection colours and first paint are then handled under the
 * public token names; after that selectors are scoped, assets embedded and tokens renamed. All
 * steps work on one postcss tree and change it in place, so their order matters. Anything that a
 * theme may not do is thrown as an error and stops the compilation.
 */
import type { Declaration } from 'postcss';
import type { ColorMode, FirstPaint } from '#shared/appearance/sub-theme-first-paint.ts';
import { THEME_TARGETS, type ThemeTarget } from '#shared/appearance/theme-records.ts';
import { readCssTokens } from './css-tokens.ts';
import { parseWithImports, type LoadImport } from './inline-imports.ts';
import { sourcePathOf } from './parse-theme-css.ts';
import { completeSelectionPairs, validateSelectionColors } from './selection-colors.ts';
import { embedAssets } from './theme-addresses.ts';
import { readFirstPaint, validateColorModes } from './theme-color-modes.ts';
import { isThemeId, type ThemeIdRule } from './theme-manifest.ts';
import { scopeSelectorList } from './theme-selectors.ts';
import {
  applicationColorTokens,
  colorTokensOf,
  csvTokenMap,
  markdownIntegerSizeTokens,
  markdownTokenMap,
  typographyTokenMap,
  type TokenMap,
} from './theme-tokens.ts';

interface ThemeCssRequest extends ThemeIdRule {
  readonly css: string;
  readonly themeId: string;
  readonly target: ThemeTarget;
  /** Absent for a style sheet that promises nothing about colour modes. */
  readonly supportedModes?: readonly ColorMode[] | undefined;
  /** Of the entry file, within its theme. */
  readonly sourcePath?: string;
  readonly loadImport?: LoadImport;
  /** Answers a data URL for a path, seen from the file in which it is written. */
  readonly resolveAssetUrl?: (specifier: string, importerPath: string) => Promise<string>;
}

interface CompiledTheme {
  readonly css: string;
  readonly firstPaint?: Readonly<Partial<Record<ColorMode, FirstPaint>>>;
  readonly target: ThemeTarget;
  readonly themeId: string;
}

/**
 * Makes a style sheet that can only set public tokens, and only where its theme is shown. The page takes it without a
 * further look, so everything that could reach further or load anything fails here.
 */
export async function compileThemeCss(request: ThemeCssRequest): Promise<CompiledTheme> {
  const { css, themeId, target, supportedModes, resolveAssetUrl } = request;
  if (typeof css !== 'string') throw new TypeError('Theme CSS must be a string.');
  // The request serves as the id rule as well, since it extends ThemeIdRule.
  if (!isThemeId(themeId, request)) throw new TypeError('Theme id is invalid.');
  if (!THEME_TARGETS.includes(target)) throw new TypeError(`Unsupported theme target: ${target}.`);

  const sheet = await parseWithImports(css, [request.sourcePath ?? 'theme.css'], request.loadImport);
  sheet.walkAtRules(/^charset$/i, (rule) => void rule.remove());
  sheet.walkAtRules(({ name }) => {
    if (!/^(?:media|supports)$/i.test(name)) throw new TypeError(`Unsupported theme CSS at-rule: @${name}.`);
  });
  validateColorModes(sheet, target, supportedModes);
  // Checks the colours as the theme declares them, before the missing halves of pairs are added.
  // Those have to be in the tree before the walk over the declarations, so that they are renamed
  // like the rest.
  validateSelectionColors(sheet, {
    target,
    publicColors: colorTokensOf(target),
    inheritedColors: applicationColorTokens,
  });
  completeSelectionPairs(sheet, target);
  // Has to run before scoping, while the selectors are still those of the theme.
  const firstPaint = target === 'application' ? readFirstPaint(sheet, supportedModes) : null;

  sheet.walkRules((rule) => {
    rule.selector = scopeSelectorList(rule.selector, themeId, target);
  });
  // Gathered in a list because walkDecls does not wait for promises, and embedding has to be
  // awaited.
  const declarations: Declaration[] = [];
  sheet.walkDecls((declaration) => void declarations.push(declaration));
  for (const declaration of declarations) {
    // The path is resolved from the file in which the declaration was written, which after an
    // import is not the entry file.
    declaration.value = await embedAssets(
      declaration.value,
      resolveAssetUrl && ((path) => resolveAssetUrl(path, sourcePathOf(declaration))),
    );
  }
  // Comes last because it replaces the public names that the checks above look up.
  for (const declaration of declarations) setHostToken(declaration, target);
  return Object.freeze({
    css: sheet.toString().trim(),
    ...(firstPaint && { firstPaint }),
    target,
    themeId,
  });
}

/** Gives the declaration the name by which the page reads it. Throws when a theme may not set it so. */
function setHostToken(declaration: Declaration, target: ThemeTarget): void {
  const { prop, value, important } = declaration;
  if (important) {
    throw new TypeError('Theme CSS cannot use !important; cascade precedence is managed by MarroVek.');
  }
  switch (target) {
    case 'application':
      // Application tokens are read by the page under their public name, so prop stays as it is.
      if (!applicationColorTokens.has(prop)) {
        throw new TypeError('Application Sub Themes may only declare public color tokens.');
      }
      break;
    case 'typography': {
      const token = typographyTokenMap.get(prop);
      if (!token)
        throw new TypeError('Typography Sub Themes may only declare public typography size tokens.');
      const { host, least, most } = token;
      // 18px gives 18, while 1rem and 18.5px give null. Both ends of the range are allowed.
      const pixels = parseWholePixels(value);
      if (pixels === null || pixels < least || pixels > most) {
        throw new TypeError(
          `Typography token ${prop} must be a plain pixel value between ${least}px and ${most}px.`,
        );
      }
      declaration.prop = host;
      break;
    }
    case 'markdown': {
      const host = markdownTokenMap.get(prop);
      if (!host) throw new TypeError('Markdown Sub Themes may only declare public Markdown tokens.');
      if (markdownIntegerSizeTokens.has(prop) && parseWholePixels(value) === null) {
        throw new TypeError(`Markdown size token ${prop} must be a plain integer pixel value.`);
      }
      // Name and value change together: a declaration under its host name must refer to the host
      // names of its neighbours, as the public ones are no longer set by this sheet.
      declaration.assign({ prop: host, value: projectTokenReferences(value, markdownTokenMap) });
      break;
    }
    case 'csv': {
      const host = csvTokenMap.get(prop);
      if (!host) throw new TypeError('CSV Sub Themes may only declare public CSV tokens.');
      declaration.assign({ prop: host, value: projectTokenReferences(value, csvTokenMap) });
      break;
    }
  }
  // Stands behind the switch so that it holds for all targets. It reads the value from before the
  // renaming, which changes nothing but token names.
  if (/expression\(|-moz-binding/i.test(value)) {
    throw new TypeError('Theme CSS contains an unsupported executable value.');
  }
}

function parseWholePixels(value: string): number | null {
  const digits = /^(\d+)px$/i.exec(value)?.[1];
  return digits === undefined ? null : Number(digits);
}

/** A reference to a token that the same theme can set means the value that the theme has set. */
function projectTokenReferences(value: string, tokenMap: TokenMap): string {
  if (!/var\(/i.test(value)) return value;
  // Set by var( and cleared by the next token that is not whitespace, so var( --x ) works too and
  // names elsewhere are left alone. In var(--mv-csv-surface-background, var(--mv-accent)) the
  // first name is in the map and replaced; the second is not and stays.
  let isNameNext = false;
  const projected = readCssTokens(value).map(({ type, text }) => {
    // Read before the flag is updated, as it tells about the token in front of this one.
    const isName = isNameNext && type === 'ident-token';
    if (type !== 'whitespace-token') isNameNext = /^var\($/i.test(text);
    return isName ? (tokenMap.get(text) ?? text) : text;
  });
  return projected.join('');
}
