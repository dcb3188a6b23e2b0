/*
 * Holds the sub-theme catalog for React, starting from the built-in one and replacing it with the
 * merged one when the bridge delivers a listing. Mounting, window focus and the creation of a
 * theme all go through the same load, in which only the newest request may change the state.
 * Failures of any operation end up in the state as an error beside the last good catalog, so
 * callers get a plain result and no rejection.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { failureOf, type Failure } from '#shared/coded-error.ts';
import type { ThemeBridge } from '#shared/appearance/theme-bridge.ts';
import {
  BUILTIN_SUB_THEME_CATALOG,
  mergeSubThemeCatalog,
  type SubThemeCatalog,
} from './sub-theme-catalog.ts';

interface ThemePackCatalogState {
  /** The last good one. */
  readonly snapshot: SubThemeCatalog;
  readonly status: 'loading' | 'ready' | 'error';
  readonly error: Failure | null;
}

export interface ThemePackCatalog extends ThemePackCatalogState {
  openDirectory(): Promise<{ readonly opened: boolean }>;
  /** The new theme is in the catalog when this completes. */
  createTheme(): Promise<{ readonly created: boolean; readonly themeId?: string }>;
}

/** All themes. The user's own are read again whenever the window gets the focus. */
export function useThemePackCatalog(themes: ThemeBridge['themes'] | undefined): ThemePackCatalog {
  const [state, setState] = useState<ThemePackCatalogState>({
    snapshot: BUILTIN_SUB_THEME_CATALOG,
    status: themes ? 'loading' : 'ready',
    error: null,
  });
  // The number of the newest load. An answer or failure that belongs to a lower number is dropped.
  const lastLoad = useRef(0);
  // The revision of the last listing taken, sent with each request. It is a ref because a change
  // of it needs no new render.
  const revision = useRef<string | null>(null);

  const fail = useCallback((reason: unknown) => {
    const error = failureOf(reason);
    setState(({ snapshot }) => ({ snapshot, status: 'error', error }));
  }, []);

  const load = useCallback(async () => {
    if (!themes) return;
    lastLoad.current += 1;
    const ownLoad = lastLoad.current;
    try {
      const listing = await themes.list(revision.current);
      if (ownLoad !== lastLoad.current) return;
      if (listing) revision.current = listing.revision;
      setState((last) => {
        if (listing) return { snapshot: mergeSubThemeCatalog(listing), status: 'ready', error: null };
        // Handing back the same object lets React skip the render when a focus brought nothing
        // new.
        return last.status === 'ready' ? last : { ...last, status: 'ready', error: null };
      });
    } catch (reason) {
      if (ownLoad === lastLoad.current) fail(reason);
    }
  }, [themes, fail]);

  useEffect(() => {
    const onFocus = () => void load();
    onFocus();
    window.addEventListener('focus', onFocus);
    return () => {
      // Makes a load still under way outdated, so that it sets no state after unmounting or for a
      // former bridge.
      lastLoad.current += 1;
      window.removeEventListener('focus', onFocus);
    };
  }, [load]);

  const openDirectory = useCallback(async () => {
    try {
      return (await themes?.openDirectory()) ?? { opened: false };
    } catch (reason) {
      fail(reason);
      return { opened: false };
    }
  }, [themes, fail]);

  const createTheme = useCallback(async () => {
    try {
      const answer = (await themes?.create()) ?? { created: false };
      // `load` handles its own failures, so a theme that was created is still reported as created
      // when reading the list fails.
      await load();
      return answer;
    } catch (reason) {
      fail(reason);
      return { created: false };
    }
  }, [themes, load, fail]);

  return { ...state, openDirectory, createTheme };
}
