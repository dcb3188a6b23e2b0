import { useEffect, useSyncExternalStore } from 'react';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import {
  getAiEditFileForPath,
  type AiEditFile,
  type AiEditRequest,
} from '#shared/edit-review/ai-edit-records.ts';
import { createStateStore } from '#ui/core/state-store.ts';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';

type EditReview = Pick<DesktopBridge, 'getLatestAiEditReviewRequest' | 'onAiEditReviewUpdated'>;

/** By folder: what others have changed there since somebody in this window wanted to know. */
const latestRequests = createStateStore<Readonly<Record<string, AiEditRequest | null>>>({});

/** The ids of changed files whose readers have gone on to another document. */
const seenFiles = createStateStore<ReadonlySet<string>>(new Set());

function useKnownAiEditRequest(rootPath: string): AiEditRequest | null {
  return useSyncExternalStore(latestRequests.subscribe, () => latestRequests.getState()[rootPath] ?? null);
}

/** What others have changed in a document. Whoever comes back to it has seen that already. */
export function useUnseenAiEditFile(rootPath: string, path: string): AiEditFile | null {
  const file = getAiEditFileForPath(useKnownAiEditRequest(rootPath), path);
  const seen = useStoreState(seenFiles);
  const id = file?.id;
  useEffect(() => {
    if (id === undefined) return;
    return () => seenFiles.replace(new Set([...seenFiles.getState(), id]));
  }, [id]);
  return file && seen.has(file.id) ? null : file;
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
