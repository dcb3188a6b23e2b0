import { Fragment, useState, type ReactNode } from 'react';
import { usePreference } from '../../preferences/preference.ts';
import { rightSidebarPane, rightSidebarToolsSettings } from '../../preferences/preferences.ts';
import { arrangeTitlebarActions } from '../../preferences/titlebar-actions-settings.ts';
import { MIN_TOOL_WIDTH, useSidePanes } from '../side-panes.ts';
import type { SidebarTool } from '../window-feature.ts';
import { RightSidebarPanel } from './right-sidebar-panel.tsx';

/** The place beside the documents, which shows one tool at a time. */
export interface RightSidebarState {
  readonly show: (toolId: string) => void;
  readonly toggleOf: (toolId: string) => ToggledTool;
}

/** A tool that a button opens and closes. */
export interface ToggledTool {
  readonly sidebarOpen: boolean;
  readonly onToggle: () => void;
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

/** Whose buttons show. One that the user has hidden can still be opened in another way, and then needs its button. */
export function useShownTools(): (tool: { readonly id: string }) => boolean {
  const { enabled } = usePreference(rightSidebarToolsSettings);
  const { tool: open } = usePreference(rightSidebarPane);
  return ({ id }) => enabled[id] !== false || id === open;
}

const MAX_WIDTH = 760;

export function RightSidebar(props: { readonly tools: readonly SidebarTool[] }): ReactNode {
  const settings = usePreference(rightSidebarToolsSettings);
  const { width, tool } = usePreference(rightSidebarPane);
  const { toolRoom } = useSidePanes();
  // What was open last stays in sight while the pane closes, and comes back when it is pulled open.
  const [lastTool, setLastTool] = useState(tool);
  if (tool !== null && tool !== lastTool) setLastTool(tool);
  const tools = arrangeTitlebarActions(props.tools, settings).filter(
    ({ id }) => settings.enabled[id] !== false || id === lastTool,
  );
  const shown = tools.find(({ id }) => id === lastTool) ?? tools[0];
  if (shown === undefined) return null;
  return (
    <RightSidebarPanel
      resizable
      open={tool !== null}
      width={width}
      minWidth={MIN_TOOL_WIDTH}
      maxWidth={Math.max(MIN_TOOL_WIDTH, Math.min(MAX_WIDTH, toolRoom))}
      onOpenChange={(open) => rightSidebarPane.set({ tool: open ? shown.id : null })}
      onWidthChange={(next) => rightSidebarPane.set({ width: next })}
    >
      {({ contentExpanded }): ReactNode =>
        tools.map(({ id, panel, staysInPage = false }) =>
          staysInPage ? (
            <div key={id} className="desktop-right-sidebar-tool" hidden={id !== shown.id}>
              {panel}
            </div>
          ) : (
            contentExpanded && id === shown.id && <Fragment key={id}>{panel}</Fragment>
          ),
        )
      }
    </RightSidebarPanel>
  );
}
