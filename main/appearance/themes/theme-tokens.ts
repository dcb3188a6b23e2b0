/*
 * Holds the names of the CSS custom properties for themes, grouped into interface colours, text
 * sizes, Markdown and CSV. The interface colours are a plain set; the maps lead from the name a
 * theme writes to a second name, and the one for text sizes adds a range. The groups are built
 * once when the module loads, the Markdown ones from short names that get their prefixes there.
 * `colorTokensOf` joins groups for one target.
 */
import type { ThemeTarget } from '#shared/appearance/theme-records.ts';

/**
 * What a theme may set. Tokens of documents and tables have a second name for the page: it falls back to its own value
 * where a theme has set none.
 */
export type TokenMap = ReadonlyMap<string, string>;

/** Shared by the whole interface; `--mv-canvas` is also the colour of the window behind the page. */
export const applicationColorTokens: ReadonlySet<string> = new Set(
  `
  surface-canvas surface-chrome surface-panel surface-panel-raised surface-overlay surface-inset surface-editor
  canvas header sidebar
  text text-muted text-subtle text-disabled text-inverse text-fill-hover
  border border-subtle border-strong divider hover active selected control control-hover focus-ring
  accent accent-text success warning danger info purple
  filetree-rail tree-guide file-icon-body file-icon-fold file-icon-stroke file-icon-shadow
  file-accent-default file-accent-markdown file-accent-json file-accent-html file-accent-pdf file-accent-image
  file-accent-audio file-accent-video file-accent-code file-accent-word file-accent-sheet file-accent-presentation
  diff-added-bg diff-added-text diff-removed-bg diff-removed-text editor-line scrollbar-thumb scrollbar-thumb-hover
  text-selection-bg text-selection-inactive-bg terminal-selection terminal-selection-inactive
  `
    .trim()
    .split(/\s+/)
    .map((name) => `--mv-${name}`),
);

/**
 * The second name of a text size, with the limits for its value. They differ between tokens: 22 is
 * within the range for content (12 to 24) but above that for the interface (11 to 18).
 */
interface TypographyToken {
  readonly host: string;
  /** In whole pixels; both are allowed. */
  readonly least: number;
  readonly most: number;
}

export const typographyTokenMap: ReadonlyMap<string, TypographyToken> = new Map([
  ['--mv-text-size-interface', { host: '--mv-theme-text-size-interface', least: 11, most: 18 }],
  ['--mv-text-size-content', { host: '--mv-theme-text-size-content', least: 12, most: 24 }],
  ['--mv-text-size-conversation', { host: '--mv-theme-text-size-conversation', least: 12, most: 20 }],
  ['--mv-text-size-data', { host: '--mv-theme-text-size-data', least: 10, most: 18 }],
  ['--mv-code-font-size', { host: '--mv-theme-code-font-size', least: 10, most: 20 }],
  ['--mv-terminal-font-size', { host: '--mv-theme-terminal-font-size', least: 10, most: 20 }],
]);

/**
 * Short names without a prefix. They feed both the token map and the set of whole-pixel sizes, so
 * a size added here enters both.
 */
const MARKDOWN_SIZES = ['content-size', 'h1-size', 'h2-size', 'h3-size', 'h4-size', 'h5-size', 'h6-size'];
/**
 * Also read by `colorTokensOf`, so only colours belong here; a size or font in this list would be
 * offered as a colour.
 */
const MARKDOWN_COLORS = [
  'selection-bg',
  'selection-inactive-bg',
  'strong-color',
  'link-color',
  'quote-color',
  'code-background',
  ...['keyword', 'string', 'number', 'function', 'type', 'property', 'variable'].map(syntaxToken),
  ...['constant', 'tag', 'attribute', 'operator', 'comment', 'meta', 'invalid'].map(syntaxToken),
];

/**
 * `h1-size` becomes the pair `--mv-md-h1-size` and `--mv-host-md-h1-size`. The font and the weight
 * are added here by hand because they are neither sizes nor colours.
 */
export const markdownTokenMap: TokenMap = new Map(
  [...MARKDOWN_SIZES, ...MARKDOWN_COLORS, 'content-font', 'strong-weight'].map((name) => [
    `--mv-md-${name}`,
    `--mv-host-md-${name}`,
  ]),
);
/** These take whole pixels only. */
export const markdownIntegerSizeTokens: ReadonlySet<string> = new Set(
  MARKDOWN_SIZES.map((name) => `--mv-md-${name}`),
);

/**
 * Written out in full because the names follow no single pattern. The header and the sticky header
 * share one second name, so the way back from a second name to a theme's name is not unique.
 */
export const csvTokenMap: TokenMap = new Map([
  ['--mv-csv-selection-bg', '--mv-host-csv-selection-bg'],
  ['--mv-csv-selection-inactive-bg', '--mv-host-csv-selection-inactive-bg'],
  ['--mv-csv-surface-background', '--mv-host-csv-surface-background'],
  ['--mv-csv-surface-color', '--mv-host-csv-surface-color'],
  ['--mv-editable-table-background', '--mv-host-csv-table-background'],
  ['--mv-editable-table-border', '--mv-host-csv-table-border'],
  ['--mv-editable-table-cell-border', '--mv-host-csv-cell-border'],
  ['--mv-editable-table-header-background', '--mv-host-csv-header-background'],
  ['--mv-editable-table-sticky-header-background', '--mv-host-csv-header-background'],
  ['--csv-table-record-index-background', '--mv-host-csv-index-background'],
  ['--mv-editable-table-cell-hover-background', '--mv-host-csv-cell-hover-background'],
  ['--mv-editable-table-cell-focus-background', '--mv-host-csv-cell-focus-background'],
  ['--mv-editable-table-cell-focus-ring', '--mv-host-csv-cell-focus-ring'],
]);

/** What the selection colours of a target may be made of. */
export function colorTokensOf(target: ThemeTarget): ReadonlySet<string> {
  // For Markdown only the colours are added, without sizes, font and weight; for CSV all keys of
  // its map are.
  if (target === 'markdown') {
    return new Set([...applicationColorTokens, ...MARKDOWN_COLORS.map((name) => `--mv-md-${name}`)]);
  }
  // Any other target receives the shared set itself and not a copy, whereas Markdown and CSV get a
  // new set on each call.
  return target === 'csv'
    ? new Set([...applicationColorTokens, ...csvTokenMap.keys()])
    : applicationColorTokens;
}

/**
 * `keyword` becomes `syntax-keyword`, and the token map turns that into `--mv-md-syntax-keyword`.
 * As a function declaration it is hoisted, so the lists above can use it while the module loads.
 */
function syntaxToken(name: string): string {
  return `syntax-${name}`;
}
