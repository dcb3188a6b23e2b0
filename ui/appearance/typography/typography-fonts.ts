/**
 * Holds the built-in fonts, names a default font for each role and tells whether an unknown value
 * is a usable descriptor. Roles tie the three together: a font serves just the uses that it lists,
 * the check asks for at least one known role, and each default is a built-in font with that role.
 * The family ends up in CSS, so its text is checked for more than its type.
 */
export type TypographyRole = 'ui' | 'content' | 'code' | 'terminal';

export interface TypographyFontDescriptor {
  readonly id: string;
  readonly label: string;
  readonly description: string;
  /** A CSS font-family value. */
  readonly family: string;
  readonly category: 'sans' | 'serif' | 'monospace';
  readonly source: 'bundled' | 'system' | 'imported';
  readonly roles: readonly TypographyRole[];
}

/**
 * Groups of lower-case letters and digits, joined by single hyphens: 'geist-sans' fits, 'Geist'
 * and 'a--b' do not.
 */
export const FONT_ID_PATTERN = /^[a-z0-9]+(?:-[a-z0-9]+)*$/;
const MAX_FAMILY_LENGTH = 1024;
/** Would break out of the CSS declaration, or load something. */
const UNSAFE_FAMILY = /[\p{Cc};{}]|(?:url|var|env|attr|calc)\s*\(/iu;
const ROLES: readonly unknown[] = ['ui', 'content', 'code', 'terminal'];

export const DEFAULT_FONT_IDS: Readonly<Record<TypographyRole, string>> = Object.freeze({
  ui: 'geist-sans',
  content: 'geist-sans',
  code: 'geist-mono',
  terminal: 'system-monospace',
});

/** The fonts to choose from; each role has its default here. */
export const TYPOGRAPHY_FONTS: readonly TypographyFontDescriptor[] = Object.freeze([
  {
    id: 'geist-sans',
    label: 'Geist Sans',
    description: '',
    family: "'Geist Sans'",
    category: 'sans',
    source: 'bundled',
    roles: ['ui', 'content'],
  },
  {
    id: 'open-sans',
    label: 'Open Sans',
    description: '',
    family: "'MarroVek Open Sans'",
    category: 'sans',
    source: 'bundled',
    roles: ['ui', 'content'],
  },
  {
    id: 'pt-serif',
    label: 'PT Serif',
    description: '',
    family: "'MarroVek PT Serif'",
    category: 'serif',
    source: 'bundled',
    roles: ['content'],
  },
  {
    id: 'system-sans',
    label: 'system-ui',
    description: '',
    family: 'system-ui',
    category: 'sans',
    source: 'system',
    roles: ['ui', 'content'],
  },
  {
    id: 'geist-mono',
    label: 'Geist Mono',
    description: '',
    family: "'Geist Mono'",
    category: 'monospace',
    source: 'bundled',
    roles: ['code', 'terminal'],
  },
  {
    id: 'system-monospace',
    label: 'ui-monospace',
    description: '',
    family: 'ui-monospace',
    category: 'monospace',
    source: 'system',
    roles: ['code', 'terminal'],
  },
]);

/**
 * The type of the id is checked before the pattern, as a regular expression would turn other
 * values into strings. The description may be empty, but the label and the family may not.
 */
export function isTypographyFontDescriptor(value: unknown): value is TypographyFontDescriptor {
  // Object turns null and undefined into an empty object, so the answer is false where reading a
  // field would otherwise throw.
  const font: Partial<Record<keyof TypographyFontDescriptor, unknown>> = Object(value);
  return (
    typeof font.id === 'string' &&
    FONT_ID_PATTERN.test(font.id) &&
    typeof font.label === 'string' &&
    font.label.trim() !== '' &&
    typeof font.description === 'string' &&
    typeof font.family === 'string' &&
    font.family.trim() !== '' &&
    font.family.length <= MAX_FAMILY_LENGTH &&
    !UNSAFE_FAMILY.test(font.family) &&
    ['sans', 'serif', 'monospace'].includes(font.category as string) &&
    ['bundled', 'system', 'imported'].includes(font.source as string) &&
    Array.isArray(font.roles) &&
    font.roles.length > 0 &&
    font.roles.every((role) => ROLES.includes(role))
  );
}
