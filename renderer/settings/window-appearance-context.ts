import { createContext, use } from 'react';
import type { WindowAppearance } from '../use-window-appearance.ts';

export const WindowAppearanceContext = createContext<WindowAppearance | null>(null);

/** The look of the window and all that changes it, for the pages that let the user choose. */
export function useAppearanceChoices(): WindowAppearance {
  const appearance = use(WindowAppearanceContext);
  if (!appearance) throw new Error('useAppearanceChoices must be used inside WindowAppearanceContext.');
  return appearance;
}
