/*
 * Reads the user's choice of fonts and scale from stored text and returns it in the shape of
 * version 11. Each field is judged by itself, so one bad value does not cost the others. The
 * version decides whether the document font is read from an object with a mode or from a single
 * id. Ids are checked for their form alone, not for whether such a font exists.
 */
import { fieldsOf, parseFields, type Fields } from '#shared/fields.ts';
import { DEFAULT_FONT_IDS, FONT_ID_PATTERN } from './typography-fonts.ts';
import { isTypographyScale, type TypographyScale } from './typography-scales.ts';

/** What documents are set in: what their theme says, or a font of the user's choice. */
export type ContentFontChoice =
  | { readonly mode: 'follow-theme' }
  | { readonly mode: 'explicit'; readonly fontId: string };

export interface TypographyPreferences {
  readonly version: 11;
  readonly uiFontId: string;
  readonly codeFontId: string;
  readonly terminalFontId: string;
  readonly contentFont: ContentFontChoice;
  readonly scale: TypographyScale;
}

const FOLLOW_THEME: ContentFontChoice = Object.freeze({ mode: 'follow-theme' });

export const DEFAULT_TYPOGRAPHY_PREFERENCES: TypographyPreferences = Object.freeze({
  version: 11,
  uiFontId: DEFAULT_FONT_IDS.ui,
  codeFontId: DEFAULT_FONT_IDS.code,
  terminalFontId: DEFAULT_FONT_IDS.terminal,
  contentFont: FOLLOW_THEME,
  scale: 'medium',
});

/** Reads a record of any release. Missing or damaged fields take their defaults. */
export function parseTypographyPreferences(text: string | null | undefined): TypographyPreferences {
  const record = parseFields(text);
  if (record === null) return DEFAULT_TYPOGRAPHY_PREFERENCES;
  const { uiFontId, codeFontId, terminalFontId, scale } = DEFAULT_TYPOGRAPHY_PREFERENCES;
  return Object.freeze({
    version: 11,
    uiFontId: parseFontId(record['uiFontId']) ?? uiFontId,
    codeFontId: parseFontId(record['codeFontId']) ?? codeFontId,
    terminalFontId: parseFontId(record['terminalFontId']) ?? terminalFontId,
    contentFont: parseContentFont(record),
    scale: isTypographyScale(record['scale']) ? record['scale'] : scale,
  });
}

export function withTypographyScale(
  preferences: TypographyPreferences,
  scale: TypographyScale,
): TypographyPreferences {
  return Object.freeze({ ...preferences, scale });
}

/**
 * The id 'geist-sans' means "follow the theme" in a record of version 2 or without a version, but
 * is an explicit choice in version 3.
 */
function parseContentFont({ version, contentFont, contentFontId }: Fields): ContentFontChoice {
  if (typeof version === 'number' && version >= 4 && version <= 11) {
    const { mode, fontId } = fieldsOf(contentFont);
    // An explicit mode whose id is missing or malformed also follows the theme.
    return explicitFont(mode === 'explicit' ? fontId : null);
  }
  const id = parseFontId(contentFontId);
  // The word 'theme' has the form of a font id, so it has to be caught before explicitFont takes
  // it for one.
  if (id === 'theme') return FOLLOW_THEME;
  // Before version 3, the default font also stood for "no choice".
  return version !== 3 && id === DEFAULT_FONT_IDS.content ? FOLLOW_THEME : explicitFont(id);
}

function explicitFont(value: unknown): ContentFontChoice {
  const fontId = parseFontId(value);
  return fontId === null ? FOLLOW_THEME : Object.freeze({ mode: 'explicit', fontId });
}

/**
 * Trims first, so ' pt-serif ' gives 'pt-serif'. Anything but a string gives null.
 */
function parseFontId(value: unknown): string | null {
  const id = typeof value === 'string' ? value.trim() : '';
  return FONT_ID_PATTERN.test(id) ? id : null;
}
