import { parseFields } from '#shared/fields.ts';
import { parseCreateNewMenuSettings } from '#ui/explorer/entry-actions/create-new-menu-settings.ts';
import { parseFilesVisibilitySettings } from '#ui/core/files-visibility.ts';
import { parseAgentPreferences, parseAgentRoutes } from './agent-preferences.ts';
import { parseExperimentalSettings } from './experimental-settings.ts';
import { createPreference } from './preference.ts';
import { parseTitlebarActionsSettings } from './titlebar-actions-settings.ts';

export const experimentalSettings = createPreference('experimentalSettings', parseExperimentalSettings);
export const createNewMenuSettings = createPreference('createNewMenuSettings', parseCreateNewMenuSettings);
export const filesVisibilitySettings = createPreference('filesVisibility', parseFilesVisibilitySettings);
export const titlebarActionsSettings = createPreference('titlebarActions', parseTitlebarActionsSettings);
/** The same choices for the tools beside the documents. Until there are some, agents and terminals come first. */
export const rightSidebarToolsSettings = createPreference('rightSidebarTools', (text) =>
  parseTitlebarActionsSettings(text ?? '{"order":["terminal"]}'),
);

/** Whether files show which agent works on them. */
export const agentFileActivityIndicators = createPreference('agentFileActivityIndicators', (text) => ({
  enabled: parseFields(text)?.['enabled'] !== false,
}));

export const agentPreferences = createPreference('agentPreferences', parseAgentPreferences);

/** With what each agent worked last, by its id. */
export const agentRoutes = createPreference('agentRoutes', parseAgentRoutes);

/** The pane with the explorer. */
export const explorerPane = createPreference(
  'explorerPane',
  (text) => {
    const { width, collapsed } = parseFields(text) ?? {};
    return { width: Number(width) || 272, collapsed: collapsed === true };
  },
  { isShared: false },
);

/** The pane with the tools beside the documents, and which of them is open. */
export const rightSidebarPane = createPreference(
  'rightSidebarPane',
  (text) => {
    const { width, tool } = parseFields(text) ?? {};
    return { width: Number(width) || 440, tool: typeof tool === 'string' ? tool : null };
  },
  { isShared: false },
);

/** Who makes the commits where git has not been told; empty until the user has been asked. */
export const commitAuthor = createPreference('commitAuthor', (text) => {
  const { authorName, authorEmail } = parseFields(text) ?? {};
  const isKnown = typeof authorName === 'string' && typeof authorEmail === 'string';
  return isKnown ? { authorName, authorEmail } : { authorName: '', authorEmail: '' };
});
