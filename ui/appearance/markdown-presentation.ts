/*
 * Turns stored choices for headings and strong text into a checked, frozen preference, and that
 * into a CSS rule of custom properties. Text without version 2 takes a detour that translates
 * words whose meaning has changed. Both ways end in the same field check, where an unknown word
 * becomes "theme". The token tables map "theme" to nothing, so such a choice adds no declaration.
 */
import { parseFields, type Fields } from '#shared/fields.ts';

const HEADING_SCALES = ['theme', 'compact', 'default', 'large'] as const;
const STRONG_COLORS = ['theme', 'default', 'accent', 'warm'] as const;
const STRONG_WEIGHTS = ['theme', 'medium', 'semibold', 'bold', 'heavy'] as const;

/** How documents look under every sub-theme; "theme" leaves it to the sub-theme. */
export interface MarkdownPresentationPreference {
  readonly headingScale: (typeof HEADING_SCALES)[number];
  readonly strongColor: (typeof STRONG_COLORS)[number];
  readonly strongWeight: (typeof STRONG_WEIGHTS)[number];
}

export const DEFAULT_MARKDOWN_PRESENTATION: MarkdownPresentationPreference = Object.freeze({
  headingScale: 'theme',
  strongColor: 'theme',
  strongWeight: 'theme',
});

type Tokens = Readonly<Record<string, string>>;

/**
 * The tables are filled while the module loads; `headingSizes` can stand further down because
 * function declarations are hoisted.
 */
const HEADING_TOKENS: Record<MarkdownPresentationPreference['headingScale'], Tokens> = {
  theme: {},
  compact: headingSizes(26, 20, 17),
  default: headingSizes(30, 23, 19),
  large: headingSizes(34, 26, 21),
};
const STRONG_WEIGHT_TOKENS: Record<MarkdownPresentationPreference['strongWeight'], Tokens> = {
  theme: {},
  medium: { '--mv-user-md-strong-weight': '550' },
  semibold: { '--mv-user-md-strong-weight': '600' },
  bold: { '--mv-user-md-strong-weight': '650' },
  heavy: { '--mv-user-md-strong-weight': '700' },
};
const STRONG_COLOR_TOKENS: Record<MarkdownPresentationPreference['strongColor'], Tokens> = {
  theme: {},
  default: { '--mv-user-md-strong-color': 'var(--mv-text)' },
  accent: { '--mv-user-md-strong-color': 'var(--mv-accent)' },
  warm: { '--mv-user-md-strong-color': 'color-mix(in srgb, #c45c26 78%, var(--mv-text))' },
};

/** Reads the choice of early releases: a colour alone, fields without a version, or version 2. */
export function parseMarkdownPresentationPreference(text: string | null): MarkdownPresentationPreference {
  // The bare word `warm` is not JSON, so it is looked for before the text is parsed as fields.
  const color = STRONG_COLORS.find((word) => word === text);
  if (color !== undefined) return parseEarlierPresentation({ strongColor: color });
  const fields = parseFields(text) ?? {};
  // The version decides what a word means: a strong colour "default" stays "default" in version 2
  // and becomes "theme" without it. Null or unreadable text has no fields and gives "theme"
  // throughout.
  return fields['version'] === 2 ? parseMarkdownPresentation(fields) : parseEarlierPresentation(fields);
}

/**
 * As `parseMarkdownPresentationPreference` reads it.
 *
 * @public for hosts that store the choice alone
 */
export function serializeMarkdownPresentationPreference(preference: MarkdownPresentationPreference): string {
  // Without the version, reading this back would turn "default" and "semibold" into "theme".
  return JSON.stringify({ version: 2, ...preference });
}

export function parseMarkdownPresentation(stored: Fields): MarkdownPresentationPreference {
  const { headingScale, strongColor, strongWeight } = stored;
  return Object.freeze({
    headingScale: oneOf(HEADING_SCALES, headingScale) ?? 'theme',
    strongColor: oneOf(STRONG_COLORS, strongColor) ?? 'theme',
    strongWeight: oneOf(STRONG_WEIGHTS, strongWeight) ?? 'theme',
  });
}

/** Here "default" and "semibold" mean what "theme" means today, and each heading has its own size. */
function parseEarlierPresentation(stored: Fields): MarkdownPresentationPreference {
  const { headingScale, h1Scale, h2Scale, h3Scale } = stored;
  // Unknown sizes are dropped and equal ones merge. "large", "large" and a missing third leave one
  // entry, so "large" holds for all headings; "large" and "compact" leave two, and no entry or
  // several give "theme".
  const headings = new Set(
    [h1Scale, h2Scale, h3Scale].flatMap((scale) => oneOf(HEADING_SCALES, scale) ?? []),
  );
  const shared = headings.size === 1 ? [...headings][0] : 'theme';
  // A valid common scale wins over the one derived from the single headings.
  const read = parseMarkdownPresentation({
    ...stored,
    headingScale: oneOf(HEADING_SCALES, headingScale) ?? shared,
  });
  // Translated only after the check, so that words from any of the earlier forms are treated
  // alike.
  return Object.freeze({
    headingScale: read.headingScale === 'default' ? 'theme' : read.headingScale,
    strongColor: read.strongColor === 'default' ? 'theme' : read.strongColor,
    strongWeight: read.strongWeight === 'semibold' ? 'theme' : read.strongWeight,
  });
}

/**
 * Gives undefined rather than a default, so that callers can tell an unknown word from a chosen
 * "theme".
 */
function oneOf<Value extends string>(values: readonly Value[], value: unknown): Value | undefined {
  return values.find((candidate) => candidate === value);
}

/** A CSS rule with the user's choices; empty when the sub-theme decides everything. */
export function buildMarkdownPresentationRule(presentation: MarkdownPresentationPreference): string {
  // The three tables use different property names, so no choice overwrites another. "compact" with
  // "theme" for the rest gives just the heading sizes 26, 20 and 17 pixels.
  const tokens = Object.entries({
    ...HEADING_TOKENS[presentation.headingScale],
    ...STRONG_WEIGHT_TOKENS[presentation.strongWeight],
    ...STRONG_COLOR_TOKENS[presentation.strongColor],
  });
  if (tokens.length === 0) return '';
  const declarations = tokens.map(([name, value]) => `  ${name}: ${value};`);
  // Both attributes must be on the same element, so the rule does not apply to a root without a
  // sub-theme id.
  return ['[data-mv-appearance-root][data-sub-theme-id] {', ...declarations, '}'].join('\n');
}

function headingSizes(first: number, second: number, third: number): Tokens {
  return {
    '--mv-user-md-h1-size': `${first}px`,
    '--mv-user-md-h2-size': `${second}px`,
    '--mv-user-md-h3-size': `${third}px`,
  };
}
