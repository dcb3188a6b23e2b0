import type { ColorMode, FirstPaint } from './sub-theme-first-paint.ts';

/** What the CSS of a theme can recolour or resize, each in a style sheet of its own. */
export const THEME_TARGETS = ['application', 'typography', 'markdown', 'csv'] as const;
export type ThemeTarget = (typeof THEME_TARGETS)[number];

export const THEME_COLOR_MODES: readonly ColorMode[] = ['light', 'dark'];

/** Words joined by dots: two in what comes with MarroVek, more in what the user has added. */
const SUB_THEME_ID_PATTERN = /^[a-z][a-z0-9-]*(?:\.[a-z][a-z0-9-]*)+$/;

export function isSubThemeId(value: unknown): value is string {
  return typeof value === 'string' && SUB_THEME_ID_PATTERN.test(value);
}

/** Names a style sheet that earlier releases kept for the user. No theme may take its place. */
export const LEGACY_CUSTOM_THEME_ID = 'local.marrovek.custom-css';

/** A theme of the themes folder, ready for the page. */
export interface ThemeRecord {
  readonly id: string;
  readonly name: string;
  readonly version: string;
  readonly contractVersion: number;
  readonly compatibleRootThemeIds: readonly string[];
  readonly author?: string;
  readonly modes: readonly ColorMode[];
  readonly targets: readonly ThemeTarget[];
  /** A folder, or a style sheet that lies directly in the themes folder. */
  readonly source: 'local-package' | 'local-css';
  /** One text serves all colour modes of the theme. */
  readonly compiledCss: Readonly<Partial<Record<ThemeTarget, string>>>;
  readonly firstPaint?: Readonly<Partial<Record<ColorMode, FirstPaint>>>;
}

/** Why something in the themes folder is not offered. */
export interface ThemeDiagnostic {
  /** Its name in the folder. */
  readonly source: string;
  readonly message: string;
}

export interface ThemeListing {
  /** Another one whenever anything of the listing has changed. */
  readonly revision: string;
  readonly themes: readonly ThemeRecord[];
  readonly diagnostics: readonly ThemeDiagnostic[];
}
