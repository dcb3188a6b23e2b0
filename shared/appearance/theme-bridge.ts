import { inquiry, message, request, subscription, type MembersOf } from '../bridge-member.ts';
import type { ThemeListing, ThemeTarget } from './theme-records.ts';

export interface WindowBackgroundRequest {
  /** "#rrggbb"; any other colour is ignored. */
  readonly background: string;
  readonly titlebarBackground?: string;
  readonly themeSource: 'system' | 'light' | 'dark';
}

/** What the native menu shows. */
export interface ThemeMenuState {
  /** The id of the sub-theme in use. */
  readonly pack: string;
  /** A theme is offered when it has all of these. */
  readonly requiredTargets: readonly ThemeTarget[];
  readonly themes: readonly {
    readonly id: string;
    readonly name: string;
    readonly targets: readonly ThemeTarget[];
  }[];
}

/** What the user has picked in the native menu. */
export interface ThemeSelectionRequest {
  readonly kind: 'pack';
  readonly themeId: string;
}

/** The window behind the page. */
export const windowBackgroundBridge = {
  setWindowBackground: message<WindowBackgroundRequest>('appearance:set-window-background'),
};

/** The user's themes folder, and the native menu in which themes are offered. */
export const themeBridge = {
  themes: {
    /** Given the revision that the page has; null when there is no newer one. */
    list: request<string | null, ThemeListing | null>('theme:list'),
    openDirectory: inquiry<{ readonly opened: boolean }>('theme:open-directory'),
    create: inquiry<{ readonly created: boolean; readonly themeId?: string }>('theme:create'),
    syncNativeMenu: request<ThemeMenuState, { readonly synced: true }>('theme:sync-native-menu'),
    onSelectionRequested: subscription<ThemeSelectionRequest>('theme:selection-requested'),
  },
};

export type ThemeBridge = MembersOf<typeof themeBridge>;
