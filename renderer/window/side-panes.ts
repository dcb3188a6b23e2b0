import { useSyncExternalStore } from 'react';
import { usePreference } from '../preferences/preference.ts';
import { explorerPane, rightSidebarPane } from '../preferences/preferences.ts';

export const MIN_TOOL_WIDTH = 320;
const MIN_DOCUMENT_WIDTH = 300;

export interface SidePanes {
  readonly fileList: { readonly width: number; readonly collapsed: boolean };
  readonly setFileListCollapsed: (collapsed: boolean) => void;
  /** What the tool beside the documents can take, in pixels. */
  readonly toolRoom: number;
}

/** The files and a tool stand on both sides of the documents. A narrow window shows the files only without the tool. */
export function useSidePanes(): SidePanes {
  const { width, collapsed } = usePreference(explorerPane);
  const { tool } = usePreference(rightSidebarPane);
  const room = useSyncExternalStore(followWindowWidth, () => innerWidth) - MIN_DOCUMENT_WIDTH;
  const hasRoomForBoth = room - width >= MIN_TOOL_WIDTH;
  const isHidden = collapsed || (tool !== null && !hasRoomForBoth);
  return {
    fileList: { width, collapsed: isHidden },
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
