import { useState, useSyncExternalStore, type ReactNode } from 'react';
import { usePreference } from '../../preferences/preference.ts';
import { rightSidebarPane } from '../../preferences/preferences.ts';
import type { ToggledTool } from '../titlebar/titlebar-actions.tsx';
import { RightSidebarPanel } from './right-sidebar-panel.tsx';

export type RightSidebarToolId = 'changes' | 'terminal';

/** The place beside the documents, which shows one tool at a time. */
export interface RightSidebarState {
  readonly show: (tool: RightSidebarToolId) => void;
  readonly toggleOf: (tool: RightSidebarToolId) => ToggledTool;
}

export function useRightSidebar(): RightSidebarState {
  const { tool: open } = usePreference(rightSidebarPane);
  return {
    show: (tool) => rightSidebarPane.set({ tool }),
    toggleOf: (tool) => ({
      sidebarOpen: open === tool,
      onToggle: () => rightSidebarPane.set({ tool: open === tool ? null : tool }),
    }),
  };
}

interface RightSidebarProps {
  readonly changes: ReactNode;
  /** Stays in the page while it does not show. */
  readonly terminal: ReactNode;
}

/** The least that the files and the documents need beside it. */
const WIDTH_BESIDE = 600;
const MIN_WIDTH = 320;
const MAX_WIDTH = 760;

export function RightSidebar({ changes, terminal }: RightSidebarProps): ReactNode {
  const { width, tool } = usePreference(rightSidebarPane);
  const room = useSyncExternalStore(followWindowWidth, () => innerWidth) - WIDTH_BESIDE;
  const available = (['terminal', 'changes'] as const).filter((id) => Boolean({ changes, terminal }[id]));
  // What was open last stays in sight while the pane closes, and comes back when it is pulled open.
  const [lastTool, setLastTool] = useState(tool);
  if (tool !== null && tool !== lastTool) setLastTool(tool);
  const shown = available.find((id) => id === lastTool) ?? available[0];
  if (shown === undefined) return null;
  return (
    <RightSidebarPanel
      resizable
      open={tool !== null}
      width={width}
      minWidth={MIN_WIDTH}
      maxWidth={Math.max(MIN_WIDTH, Math.min(MAX_WIDTH, room))}
      onOpenChange={(open) => rightSidebarPane.set({ tool: open ? shown : null })}
      onWidthChange={(next) => rightSidebarPane.set({ width: next })}
    >
      {({ contentExpanded }): ReactNode => (
        <>
          {terminal && (
            <div className="desktop-right-sidebar-tool" hidden={shown !== 'terminal'}>
              {terminal}
            </div>
          )}
          {contentExpanded && shown === 'changes' && changes}
        </>
      )}
    </RightSidebarPanel>
  );
}

function followWindowWidth(onChange: () => void): () => void {
  addEventListener('resize', onChange);
  return () => removeEventListener('resize', onChange);
}
