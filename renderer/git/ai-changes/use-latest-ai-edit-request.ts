import { useEffect, useSyncExternalStore } from 'react';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import type { AiEditRequest } from '#shared/files/ai-edits/ai-edit-records.ts';
import { createStateStore } from '#ui/core/state-store.ts';

type EditReview = Pick<DesktopBridge, 'getLatestAiEditReviewRequest' | 'onAiEditReviewUpdated'>;

/** By folder: what others have changed there since somebody in this window wanted to know. */
const latestRequests = createStateStore<Readonly<Record<string, AiEditRequest | null>>>({});

export function useKnownAiEditRequest(rootPath: string): AiEditRequest | null {
  return useSyncExternalStore(latestRequests.subscribe, () => latestRequests.getState()[rootPath] ?? null);
}

/** Follows the changes of others. The main process reads all texts of the folder for that. */
export function useLatestAiEditRequest(desktop: EditReview, rootPath: string): AiEditRequest | null {
  useEffect(() => {
    let isLeft = false;
    const take = (request: AiEditRequest | null): void => {
      if (!isLeft) latestRequests.set({ [rootPath]: request });
    };
    const stop = desktop.onAiEditReviewUpdated((update) => {
      if (update.rootPath === rootPath) take(update.request);
    });
    desktop.getLatestAiEditReviewRequest({ rootPath }).then(take, (error: unknown) => {
      console.warn('Unable to read latest AI edit request:', error);
    });
    return () => {
      isLeft = true;
      stop();
    };
  }, [desktop, rootPath]);
  return useKnownAiEditRequest(rootPath);
}
