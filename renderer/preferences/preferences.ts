import { parseFields } from '#shared/fields.ts';
import { parseCreateNewMenuSettings } from '#ui/entry-actions/create-new-menu-settings.ts';
import { parseFilesVisibilitySettings } from '#ui/explorer/files-visibility.ts';
import { parseExperimentalSettings } from './experimental-settings.ts';
import { createPreference } from './preference.ts';
import { parseTitlebarActionsSettings } from './titlebar-actions-settings.ts';

export const experimentalSettings = createPreference('experimentalSettings', parseExperimentalSettings);
export const createNewMenu = createPreference('createNewMenuSettings', parseCreateNewMenuSettings);
export const filesVisibility = createPreference('filesVisibility', parseFilesVisibilitySettings);
export const titlebarActions = createPreference('titlebarActions', parseTitlebarActionsSettings);

/** The pane with the explorer. */
export const explorerPane = createPreference('explorerPane', (text) => {
  const { width, collapsed } = parseFields(text) ?? {};
  return { width: Number(width) || 272, collapsed: collapsed === true };
});
