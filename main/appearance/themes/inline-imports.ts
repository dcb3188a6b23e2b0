import type { AtRule, Root } from 'postcss';
import { string, url } from 'css-tree';
import { readCssTokens } from './css-tokens.ts';
import { parseThemeCss } from './parse-theme-css.ts';
import { isSafeRelativePath } from './theme-addresses.ts';

/** The text of an imported file, and its path within the theme when that differs from what was written. */
export type LoadImport = (
  specifier: string,
  importerPath: string,
) => Promise<string | { readonly css: string; readonly sourcePath: string }>;

const MAX_IMPORT_DEPTH = 8;

/** The tree of a style sheet with everything that it imports. `chain` ends in its own path and begins with the entry's. */
export async function parseWithImports(
  css: string,
  chain: readonly string[],
  loadImport: LoadImport | undefined,
): Promise<Root> {
  if (chain.length - 1 > MAX_IMPORT_DEPTH) {
    throw new TypeError('Theme CSS import depth exceeds the supported limit.');
  }
  const sourcePath = chain.at(-1)!;
  const sheet = parseThemeCss(css, sourcePath);
  const imports: AtRule[] = [];
  sheet.walkAtRules(/^import$/i, (rule) => void imports.push(rule));
  for (const rule of imports) {
    const path = readImportPath(rule.params);
    if (!loadImport) throw new TypeError(`Theme CSS import cannot be loaded: ${path}.`);
    const answer: unknown = await loadImport(path, sourcePath);
    const imported: { css?: unknown; sourcePath?: unknown } =
      typeof answer === 'string' ? { css: answer, sourcePath: path } : Object(answer);
    if (typeof imported.css !== 'string' || typeof imported.sourcePath !== 'string') {
      throw new TypeError(`Theme CSS import did not return text: ${path}.`);
    }
    if (chain.includes(imported.sourcePath)) {
      throw new TypeError(`Theme CSS import cycle detected at ${imported.sourcePath}.`);
    }
    const tree = await parseWithImports(imported.css, [...chain, imported.sourcePath], loadImport);
    rule.replaceWith(tree.nodes);
  }
  return sheet;
}

/** Exactly one path: no media list, layer or condition. */
function readImportPath(params: string): string {
  const tokens = readCssTokens(params).filter(({ type }) => type !== 'whitespace-token');
  const [first, second] = tokens;
  let path = '';
  if (tokens.length === 1 && first?.type === 'string-token') path = string.decode(first.text);
  if (tokens.length === 1 && first?.type === 'url-token') path = url.decode(first.text);
  if (tokens.length === 3 && first?.text.toLowerCase() === 'url(' && second?.type === 'string-token') {
    path = string.decode(second.text);
  }
  if (!isSafeRelativePath(path) || !/\.css$/i.test(path)) {
    throw new TypeError('Theme CSS imports must reference a package-local CSS file.');
  }
  return path;
}
