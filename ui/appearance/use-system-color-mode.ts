import { useSyncExternalStore } from 'react';
import type { ColorMode } from '#shared/appearance/sub-theme-first-paint.ts';

const DARK_QUERY = '(prefers-color-scheme: dark)';

/** The colour mode of the operating system, or of the application where it has set one. */
export function useSystemColorMode(): ColorMode {
  return useSyncExternalStore(followSystem, readSystem);
}

function followSystem(onChange: () => void): () => void {
  const query = matchMedia(DARK_QUERY);
  query.addEventListener('change', onChange);
  return () => query.removeEventListener('change', onChange);
}

function readSystem(): ColorMode {
  return matchMedia(DARK_QUERY).matches ? 'dark' : 'light';
}
