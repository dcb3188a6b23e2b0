import { createContext, use } from 'react';
import type { AppearancePreferences } from '#ui/appearance/appearance-preferences.ts';
import type { AppearanceSettings } from '#ui/appearance/appearance-settings.ts';
import type { ThemePackCatalog } from '#ui/appearance/use-theme-pack-catalog.ts';

/** What the user has chosen about the look of the window, and how to choose anew. */
export interface AppearanceChoices {
  readonly preferences: AppearancePreferences;
  readonly settings: AppearanceSettings;
  readonly catalog: ThemePackCatalog;
}

export const AppearanceChoicesContext = createContext<AppearanceChoices | null>(null);

export function useAppearanceChoices(): AppearanceChoices {
  const choices = use(AppearanceChoicesContext);
  if (!choices) throw new Error('useAppearanceChoices must be used inside AppearanceChoicesContext.');
  return choices;
}
