const SUB_THEME_SELECTION_STORAGE_KEY = 'marrovek.desktop.surfaceThemes';

/** Where the page keeps the user's choices in its local storage; the first-paint script reads some of them too. */
export const APPEARANCE_STORAGE_KEYS = Object.freeze({
  appearancePreferences: 'marrovek.desktop.appearancePreferences',
  // One choice each, as earlier releases stored them.
  interfaceStyle: 'marrovek.desktop.interfaceStyle',
  themeMode: 'marrovek.desktop.themeMode',
  lightThemePreset: 'marrovek.desktop.lightThemePreset',
  darkThemePreset: 'marrovek.desktop.darkThemePreset',
  legacyThemePreset: 'marrovek.desktop.themePreset',
  subThemeSelection: SUB_THEME_SELECTION_STORAGE_KEY,
  markdownPresentation: 'marrovek.desktop.markdownPresentation',
  markdownEmphasis: 'marrovek.desktop.markdownEmphasis',
  textSize: 'marrovek.desktop.textSize',
  typography: 'marrovek.desktop.typography',
  pointerCursors: 'marrovek.desktop.pointerCursors',
  loadingAnimationPreset: 'marrovek.desktop.loadingAnimationPreset',
  fileIconTheme: 'marrovek.desktop.fileIconTheme',
  sidebarNavigationLayout: 'marrovek.desktop.sidebarNavigationLayout',
});
