/** The build compiles the files in `sub-themes/` into it. */
declare module 'virtual:builtin-sub-themes' {
  import type { ThemeRecord } from '#shared/appearance/theme-records.ts';
  import type { SubTheme } from './sub-theme.ts';

  const themes: readonly (Omit<ThemeRecord, 'source'> & Pick<SubTheme, 'legacyPresets'>)[];
  export default themes;
}
