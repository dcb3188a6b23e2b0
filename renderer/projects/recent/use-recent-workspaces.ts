import { useCallback, useEffect, useState } from 'react';
import { describeError } from '#shared/describe-error.ts';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import type { RecentWorkspacesResult } from '#shared/projects/workspace-navigation-results.ts';
import type { WindowWorkspaces } from '../window-workspaces.ts';

const NONE: RecentWorkspacesResult = { workspaces: [], items: [], errors: [], hydrated: false };

/** The projects that were open last, and how to read them anew. Null until they have been read. */
export function useRecentWorkspaces(
  desktop: DesktopBridge,
  workspaces: WindowWorkspaces,
): readonly [RecentWorkspacesResult | null, () => Promise<void>] {
  const [recent, setRecent] = useState<RecentWorkspacesResult | null>(null);

  const read = useCallback(async (): Promise<void> => {
    try {
      setRecent(await desktop.getRecentWorkspaces());
    } catch (reason) {
      const errors = [{ path: '', error: describeError(reason) }];
      setRecent((known) => ({ ...(known ?? NONE), errors }));
    }
  }, [desktop]);

  useEffect(() => {
    const readAgain = () => void read();
    readAgain();
    window.addEventListener('focus', readAgain); // other windows open projects too
    const unsubscribe = workspaces.subscribe(readAgain); // a folder that comes into the window is recent from then on
    return () => {
      window.removeEventListener('focus', readAgain);
      unsubscribe();
    };
  }, [read, workspaces]);

  return [recent, read];
}
