import type { ThemeListing, ThemeTarget } from './theme-records.ts';
import type { Unsubscribe } from '../unsubscribe.ts';

/** The user's themes folder, and the native menu in which themes are offered. */
export interface ThemeBridge {
  readonly themes: {
    list(): Promise<ThemeListing>;
    openDirectory(): Promise<{ readonly opened: boolean }>;
    create(): Promise<{ readonly created: boolean; readonly themeId?: string }>;
    syncNativeMenu(state: ThemeMenuState): Promise<{ readonly synced: true }>;
    onSelectionRequested(listener: (request: ThemeSelectionRequest) => void): Unsubscribe;
  };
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
