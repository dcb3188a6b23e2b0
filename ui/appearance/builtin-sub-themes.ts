import themes from 'virtual:builtin-sub-themes';
import { createSubTheme, type SubTheme } from './sub-theme.ts';

/** The sub-themes that come with MarroVek, in the order in which they are offered. */
export const BUILTIN_SUB_THEMES: readonly SubTheme[] = Object.freeze(
  themes.map((theme) => createSubTheme({ ...theme, source: 'builtin' })),
);
