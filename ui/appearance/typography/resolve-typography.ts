/*
 * Turns typography preferences into what a root element needs, in two steps that leave the DOM
 * alone. resolveTypography finds a font for each role, with a default where the wanted one will
 * not do; buildTypographyRootProps then writes the result as attributes and custom properties. The
 * font of documents is kept apart from the content role: it is an override, null while the theme
 * decides, with a record of how it came about.
 */
import type { TypographyRootProps } from '../appearance-root.ts';
import {
  DEFAULT_FONT_IDS,
  isTypographyFontDescriptor,
  TYPOGRAPHY_FONTS,
  type TypographyFontDescriptor,
  type TypographyRole,
} from './typography-fonts.ts';
import type { ContentFontChoice, TypographyPreferences } from './typography-preferences.ts';
import { TYPOGRAPHY_SCALE_METRICS, type TypographyScale } from './typography-scales.ts';

/** The fonts and the text size that a window shows. */
export interface ResolvedTypography extends Readonly<Record<TypographyRole, TypographyFontDescriptor>> {
  /** Replaces the theme's font in documents. */
  readonly editorContentOverride: TypographyFontDescriptor | null;
  /**
   * Keeps the request beside the outcome: an explicit choice of an unknown font 'gone' gives the
   * id 'geist-sans' and the source 'fallback'. The id is null when the theme decides.
   */
  readonly editorContentDecision: {
    readonly requestedValue: ContentFontChoice;
    readonly effectiveFontId: string | null;
    readonly source: 'theme' | 'user' | 'fallback';
  };
  readonly scale: TypographyScale;
}

export function resolveTypography(
  preferences: TypographyPreferences,
  fonts: readonly TypographyFontDescriptor[] = TYPOGRAPHY_FONTS,
): ResolvedTypography {
  // A malformed descriptor thus counts as unknown, and whoever asks for its id gets the default of
  // the role.
  const usable = fonts.filter(isTypographyFontDescriptor);
  const { override, decision } = resolveContentFont(preferences.contentFont, usable);
  return Object.freeze({
    ui: findFont(usable, 'ui', preferences.uiFontId),
    content: findFont(usable, 'content', DEFAULT_FONT_IDS.content),
    code: findFont(usable, 'code', preferences.codeFontId),
    terminal: findFont(usable, 'terminal', preferences.terminalFontId),
    editorContentOverride: override,
    editorContentDecision: decision,
    scale: preferences.scale,
  });
}

/** Attributes and custom properties for a root element. An undefined value removes an earlier one. */
export function buildTypographyRootProps(typography: ResolvedTypography): TypographyRootProps {
  return {
    attributes: buildTypographyDataAttributes(typography),
    style: buildTypographyCssVariables(typography),
  };
}

function resolveContentFont(
  choice: ContentFontChoice,
  fonts: readonly TypographyFontDescriptor[],
): {
  readonly override: TypographyFontDescriptor | null;
  readonly decision: ResolvedTypography['editorContentDecision'];
} {
  if (choice.mode === 'follow-theme') {
    return { override: null, decision: { requestedValue: choice, effectiveFontId: null, source: 'theme' } };
  }
  const override = findFont(fonts, 'content', choice.fontId);
  // Compares ids because findFont does not say whether it fell back. 'geist-mono' exists but lacks
  // the content role, so 'geist-sans' comes back and the source is 'fallback'; a choice of
  // 'geist-sans' itself counts as 'user'.
  const source = override.id === choice.fontId ? 'user' : 'fallback';
  return { override, decision: { requestedValue: choice, effectiveFontId: override.id, source } };
}

/** The font with this id, or the role's default when it is unknown or made for something else. */
function findFont(
  fonts: readonly TypographyFontDescriptor[],
  role: TypographyRole,
  id: string,
): TypographyFontDescriptor {
  const find = (source: readonly TypographyFontDescriptor[], wanted: string) =>
    source.find((font) => font.id === wanted && font.roles.includes(role));
  // The last search covers a given list that lacks the default: even with an empty list, the role
  // 'code' gets 'geist-mono'. It relies on the built-in list having each default with its role.
  return (
    find(fonts, id) ?? find(fonts, DEFAULT_FONT_IDS[role]) ?? find(TYPOGRAPHY_FONTS, DEFAULT_FONT_IDS[role])!
  );
}

function buildTypographyDataAttributes(typography: ResolvedTypography): TypographyRootProps['attributes'] {
  const { ui, content, code, terminal, editorContentOverride: override, scale } = typography;
  return {
    'data-font-ui': ui.id,
    'data-font-ui-category': ui.category,
    'data-font-content': content.id,
    'data-font-content-category': content.category,
    'data-font-editor-content-mode': override ? 'explicit' : 'follow-theme',
    'data-font-editor-content': override?.id,
    'data-font-code': code.id,
    'data-font-code-category': code.category,
    'data-font-terminal': terminal.id,
    'data-font-terminal-category': terminal.category,
    'data-typography-scale': scale,
  };
}

function buildTypographyCssVariables(typography: ResolvedTypography): TypographyRootProps['style'] {
  const { ui, content, code, terminal, editorContentOverride: override, scale } = typography;
  // For '--mv-control-size', small gives '30px' and large '34px'. Medium keeps the name with the
  // value undefined, so that the size of an earlier scale is removed and the style sheet decides
  // again.
  const sizes = Object.entries(TYPOGRAPHY_SCALE_METRICS).map(([name, [small, large]]) => {
    const pixels = { small: `${small}px`, medium: undefined, large: `${large}px` };
    return [name, pixels[scale]];
  });
  // The override names a generic fallback by category: 'pt-serif' is followed by
  // var(--mv-fallback-serif).
  return {
    '--mv-font-ui-primary': ui.family,
    '--mv-font-content-primary': content.family,
    '--mv-font-code-primary': code.family,
    '--mv-font-terminal-primary': terminal.family,
    '--mv-font-editor-content-user': override
      ? `${override.family}, var(--mv-fallback-${override.category})`
      : undefined,
    ...Object.fromEntries(sizes),
  };
}
