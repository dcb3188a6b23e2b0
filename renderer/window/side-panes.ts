import { useSyncExternalStore } from 'react';
import { createStateStore } from '#ui/core/state-store.ts';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import { usePreference } from '../preferences/preference.ts';
import { explorerPane, rightSidebarPane } from '../preferences/preferences.ts';

export const MIN_TOOL_WIDTH = 320;
export const MIN_FILE_LIST_WIDTH = 180;
const MAX_FILE_LIST_WIDTH = 480;
const MIN_DOCUMENT_WIDTH = 300;

/** How many documents stand side by side: each of them needs its width. */
export const documentColumns = createStateStore(1);

export interface SidePanes {
  readonly fileList: { readonly width: number; readonly maxWidth: number; readonly collapsed: boolean };
  readonly setFileListCollapsed: (collapsed: boolean) => void;
  /** What the tool beside the documents can take, in pixels. */
  readonly toolRoom: number;
}

/**
 * The files and a tool stand on both sides of the documents. In a narrow window the files make room, and in a very narrow
 * one they are shown only without the tool.
 */
export function useSidePanes(): SidePanes {
  const { width: ownWidth, collapsed } = usePreference(explorerPane);
  const { tool } = usePreference(rightSidebarPane);
  const windowWidth = useSyncExternalStore(followWindowWidth, () => innerWidth);
  const room = Math.max(MIN_TOOL_WIDTH, windowWidth - useStoreState(documentColumns) * MIN_DOCUMENT_WIDTH);
  const roomBesideTool = room - MIN_TOOL_WIDTH;
  const hasRoomForBoth = roomBesideTool >= MIN_FILE_LIST_WIDTH;
  const isHidden = collapsed || (tool !== null && !hasRoomForBoth);
  const maxWidth = Math.min(MAX_FILE_LIST_WIDTH, tool !== null && hasRoomForBoth ? roomBesideTool : room);
  const width = Math.min(ownWidth, maxWidth);
  return {
    fileList: { width, maxWidth, collapsed: isHidden },
    setFileListCollapsed(next) {
      explorerPane.set({ collapsed: next });
      if (!next && !hasRoomForBoth) rightSidebarPane.set({ tool: null });
    },
    toolRoom: isHidden ? room : room - width,
  };
}

function followWindowWidth(onChange: () => void): () => void {
  addEventListener('resize', onChange);
  return () => removeEventListener('resize', onChange);
}
