import type { Declaration, Root } from 'postcss';
import type { ColorMode, FirstPaint } from '#shared/appearance/sub-theme-first-paint.ts';
import { THEME_COLOR_MODES, type ThemeTarget } from '#shared/appearance/theme-records.ts';
import { isDarkSelector, splitSelectorList } from './theme-selectors.ts';
import { applicationColorTokens } from './theme-tokens.ts';

interface ModeRule {
  /** Which modes the selectors of the rule name; a list can name both. */
  readonly light: boolean;
  readonly dark: boolean;
  readonly declarations: readonly Declaration[];
}

const MODE_ADAPTIVE_VALUE = /(?<![a-z-])(?:var|light-dark)\s*\(/i;

/** Throws when the style sheet has not the variants that its theme promises. Without modes, nothing is promised. */
export function validateColorModes(
  sheet: Root,
  target: ThemeTarget,
  modes: readonly ColorMode[] | undefined,
): void {
  if (modes && (modes.length === 0 || modes.some((mode) => !THEME_COLOR_MODES.includes(mode)))) {
    throw new TypeError('Theme CSS received an invalid supported Color Mode contract.');
  }
  sheet.walkAtRules(/^media$/i, ({ params }) => {
    if (/prefers-color-scheme/i.test(params)) {
      throw new TypeError(
        'Sub Themes must use their declared light/dark variants, not prefers-color-scheme.',
      );
    }
  });
  if (!modes) return;
  const rules = readRules(sheet);
  const hasDarkRule = rules.some(({ dark }) => dark);
  if (!modes.includes('dark') && hasDarkRule) {
    throw new TypeError('A light-only Sub Theme cannot declare dark selectors.');
  }
  if (modes.length < 2 || target === 'typography') return;
  if (!hasDarkRule && rules.some(({ declarations }) => declarations.length > 0)) {
    throw new TypeError('A dual-mode Sub Theme target must declare explicit dark root tokens.');
  }
  if (target === 'application') validateDarkIsolation(rules);
}

/** A colour that is right in light mode is seldom right in dark mode; each needs one of its own. */
function validateDarkIsolation(rules: readonly ModeRule[]): void {
  const covered = new Set<string>();
  const fixed = new Set<string>();
  for (const { light, dark, declarations } of rules) {
    for (const { prop, value } of declarations) {
      if (!applicationColorTokens.has(prop)) continue;
      if (dark) covered.add(prop);
      if (light && !MODE_ADAPTIVE_VALUE.test(value)) fixed.add(prop);
    }
  }
  const missing = [...fixed].filter((token) => !covered.has(token)).toSorted();
  if (missing.length > 0) {
    throw new TypeError(
      `A dual-mode Application Sub Theme must override static color tokens in its dark variant: ${missing.join(', ')}.`,
    );
  }
}

/** The colours of the window before the style sheet is there, as far as the canvas has opaque ones. */
export function readFirstPaint(
  sheet: Root,
  modes: readonly ColorMode[] = THEME_COLOR_MODES,
): Partial<Record<ColorMode, FirstPaint>> | null {
  const backgrounds: Partial<Record<ColorMode, string>> = {};
  for (const rule of readRules(sheet)) {
    for (const { prop, value } of rule.declarations) {
      const background = prop === '--mv-canvas' ? parseOpaqueColor(value) : null;
      if (background === null) continue;
      if (rule.light) backgrounds.light = background;
      if (rule.dark) backgrounds.dark = background;
    }
  }
  const painted = modes.flatMap((mode) => {
    const background = backgrounds[mode];
    return background === undefined ? [] : [[mode, Object.freeze({ background, colorScheme: mode })]];
  });
  return painted.length === 0 ? null : Object.freeze(Object.fromEntries(painted));
}

function readRules(sheet: Root): ModeRule[] {
  const rules: ModeRule[] = [];
  sheet.walkRules(({ selector, nodes }) => {
    const darkSelectors = splitSelectorList(selector).map(isDarkSelector);
    rules.push({
      light: darkSelectors.includes(false),
      dark: darkSelectors.includes(true),
      declarations: nodes.filter((node) => node.type === 'decl'),
    });
  });
  return rules;
}

/** "#rrggbb" in lower case, or null for any other form. */
function parseOpaqueColor(value: string): string | null {
  const color = value.toLowerCase();
  if (/^#[0-9a-f]{6}$/.test(color)) return color;
  return /^#[0-9a-f]{3}$/.test(color) ? color.replace(/[0-9a-f]/g, '$&$&') : null;
}
