/*
 * Draws the title bar with a project switcher over three made-up projects, and clicks the
 * workspace button after the first drawing, so that the menu stands open without input. The
 * callbacks do nothing, so no project is added or opened from here.
 */
import { GitBranch } from 'lucide-react';
import { useEffect, type ReactNode } from 'react';
import { createWorkbenchWorkspace } from '#ui/core/workbench-workspace.ts';
import { DesktopWorkspaceSwitcher } from '../projects/workspace-switcher.tsx';
import { DesktopTitlebar } from '../window/titlebar/desktop-titlebar.tsx';
import { createFixtureProject } from './fixture-workspace.tsx';
import { HarnessScreen } from './harness-screen.tsx';

/**
 * Built once at load, so the switcher gets the same `folders` on each render.
 */
const { folders } = createWorkbenchWorkspace([
  createFixtureProject('todo', 'To-Do-List', '/Users/demo/Desktop/To-Do-List'),
  createFixtureProject('marrovek', 'MarroVek', '/Users/demo/Code/marrovek'),
  createFixtureProject('notes', 'Notes', '/Users/demo/Documents/Notes'),
]);
const ignore = (): void => {};

/** The menu of the window's projects, open. */
export function WorkspaceMenuVisualSmokeHarness(): ReactNode {
  // An effect runs after the commit, when the button is in the DOM; during rendering the query
  // would find nothing. If the selector stops matching, the click throws.
  useEffect(() => document.querySelector<HTMLElement>('.desktop-titlebar-workspace-button')!.click(), []);
  return (
    <HarnessScreen mode="dark" data-workspace-menu-visual-ready="true">
      <div className="desktop-shell">
        <DesktopTitlebar
          context={
            <>
              <DesktopWorkspaceSwitcher
                workspaceFolders={folders}
                availableProjects={[]}
                onAddExistingProject={ignore}
                onOpenFolder={ignore}
                onGoHome={ignore}
              />
              <span className="workspace-menu-visual-branch">
                <GitBranch size={14} strokeWidth={1.75} aria-hidden />
                main
              </span>
            </>
          }
        />
      </div>
    </HarnessScreen>
  );
}
