export const THEME_LIST_CHANNEL = 'theme:list';
export const THEME_OPEN_DIRECTORY_CHANNEL = 'theme:open-directory';
export const THEME_CREATE_CHANNEL = 'theme:create';
export const THEME_SYNC_NATIVE_MENU_CHANNEL = 'theme:sync-native-menu';
export const THEME_SELECTION_REQUESTED_CHANNEL = 'theme:selection-requested';

export const APPEARANCE_WINDOW_BACKGROUND_CHANNEL = 'appearance:set-window-background';

export const PROJECT_APPEARANCE_CHANGED_CHANNEL = 'project-appearance:changed';
