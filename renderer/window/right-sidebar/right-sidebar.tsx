import { useState, type ReactNode } from 'react';
import { usePreference } from '../../preferences/preference.ts';
import { rightSidebarPane } from '../../preferences/preferences.ts';
import { MIN_TOOL_WIDTH, useSidePanes } from '../side-panes.ts';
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

const MAX_WIDTH = 760;

export function RightSidebar({ changes, terminal }: RightSidebarProps): ReactNode {
  const { width, tool } = usePreference(rightSidebarPane);
  const { toolRoom } = useSidePanes();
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
      minWidth={MIN_TOOL_WIDTH}
      maxWidth={Math.max(MIN_TOOL_WIDTH, Math.min(MAX_WIDTH, toolRoom))}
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
