/*
 * Gives React components the state of the desktop window and sends window actions to it.
 * Capabilities are read once and shared, while full screen and focus are followed through events.
 * Without the desktop bridge, capabilities stay null, full screen stays false and actions do
 * nothing.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import type { PlatformCapabilities } from '#shared/desktop/platform-capabilities.ts';

/**
 * Holds the promise and not its result, so that components mounting at the same time share one
 * request.
 */
let capabilities: Promise<PlatformCapabilities | null> | undefined;

function readPlatformCapabilities(): Promise<PlatformCapabilities | null> {
  // A failure resolves to null and is kept as well, so it is not asked again while the page lives.
  capabilities ??= (async () => {
    try {
      return (await globalThis.marrovekDesktop?.getPlatformCapabilities()) ?? null;
    } catch (error) {
      console.warn('Unable to read MarroVek Desktop platform capabilities:', error);
      return null;
    }
  })();
  return capabilities;
}

/** Null until they are known. */
export function usePlatformCapabilities(): PlatformCapabilities | null {
  const [known, setKnown] = useState<PlatformCapabilities | null>(null);
  useEffect(() => {
    let left = false;
    void readPlatformCapabilities().then((read) => !left && setKnown(read));
    return () => void (left = true);
  }, []);
  return known;
}

export function useWindowFullScreen(): boolean {
  const [fullScreen, setFullScreen] = useState(false);
  useEffect(() => {
    const desktop = globalThis.marrovekDesktop;
    let left = false;
    const take = (state: { readonly fullScreen: boolean }): void => {
      if (!left) setFullScreen(state.fullScreen);
    };
    // Subscribes before asking for the current state, so that no change in between is missed.
    const unsubscribe = desktop?.onWindowChromeStateChanged(take);
    desktop?.getWindowChromeState().then(take, () => {});
    return () => {
      left = true;
      unsubscribe?.();
    };
  }, []);
  return fullScreen;
}

export function useWindowFocus(): boolean {
  // The events only prompt a new reading; the value itself comes from the document.
  return useSyncExternalStore(subscribeToFocus, () => document.hasFocus());
}

function subscribeToFocus(listener: () => void): () => void {
  addEventListener('focus', listener);
  addEventListener('blur', listener);
  return () => {
    removeEventListener('focus', listener);
    removeEventListener('blur', listener);
  };
}

export function performDesktopWindowAction(action: 'minimize' | 'toggle-maximize' | 'close'): void {
  globalThis.marrovekDesktop?.performWindowAction({ action }).catch(() => {}); // the window has gone
}
