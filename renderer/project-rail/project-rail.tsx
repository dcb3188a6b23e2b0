/*
 * Draws a row of project buttons, those shown in the window before the recent ones, and ends it
 * with a button for a new project. A click opens a project that is not shown yet, and a drag hands
 * its folder to `beginProjectRootDrag`. A right click stores the project with the pointer
 * position, and the icon menu is rendered from that state. Icons are looked up by
 * `workspaceInstanceId` in one map for the whole list.
 */
import { Plus } from 'lucide-react';
import { useState, type MouseEvent, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DesktopBridge } from '#shared/desktop-bridge/desktop-bridge.ts';
import type { Workspace } from '#shared/workspace-record.ts';
import { workspaceContextKind } from '../titlebar/context-asset-mark.tsx';
import { ProjectIconMenu } from './project-icon-menu.tsx';
import { ProjectRailAvatar } from './project-rail-avatar.tsx';
import './project-rail.css';
import { beginProjectRootDrag } from './project-root-drag.ts';
import { useProjectAppearanceMap } from './use-project-appearance-map.ts';

interface ProjectRailProps {
  readonly desktop: DesktopBridge;
  /** Those of the window. */
  readonly shownProjects: readonly Workspace[];
  readonly recentProjects: readonly Workspace[];
  readonly onOpen: (path: string) => void;
  readonly onCreate: () => void;
}

/**
 * Limits the merged list, not each of its two sources.
 */
const MAX_PROJECTS = 40;

/** All projects in reach at the window's side; a right click changes a project's icon. */
export function ProjectRail(props: ProjectRailProps): ReactNode {
  const { desktop, shownProjects, recentProjects, onOpen, onCreate } = props;
  const { t } = useLocalization();
  // The path decides whether a recent project is the same as a shown one, so a project in both
  // lists gets one button. The buttons below use the same set to tell whether their project is
  // shown.
  const shownPaths = new Set(shownProjects.map(({ path }) => path));
  const others = recentProjects.filter(({ path }) => !shownPaths.has(path));
  // Shown projects stand first, so the cut falls on the recent ones before them: with 3 shown and
  // 50 others, 37 of the others remain.
  const projects = [...shownProjects, ...others].slice(0, MAX_PROJECTS);
  const appearances = useProjectAppearanceMap(
    desktop,
    projects.map(({ workspaceInstanceId }) => workspaceInstanceId),
  );
  // Null means that the menu is closed. The coordinates lie directly on the object, so it can be
  // passed as the menu's `point` as it is.
  const [menu, setMenu] = useState<{ project: Workspace; clientX: number; clientY: number } | null>(null);

  const openMenu = (event: MouseEvent, project: Workspace): void => {
    // Keeps the platform's own context menu from opening as well.
    event.preventDefault();
    setMenu({ project, clientX: event.clientX, clientY: event.clientY });
  };
  return (
    <nav
      className="desktop-project-switcher-rail"
      aria-label={t('onboarding.projects.title')}
      data-mv-scrollbar="content"
    >
      {projects.map((project) => {
        // The avatar's initial is read as a code point, so a first character that takes two UTF-16
        // units is not cut in half. A blank name has no code point and falls back to 63, which is
        // `?`.
        const { name, path, workspaceInstanceId } = project;
        const icon = appearances.get(workspaceInstanceId)?.icon ?? null;
        // A shown project is marked as the current one, is labelled with its bare name, and
        // ignores clicks.
        const isShown = shownPaths.has(path);
        return (
          <button
            key={workspaceInstanceId}
            type="button"
            className="desktop-project-switcher-rail-button"
            aria-label={isShown ? name : t('onboarding.projects.open', { project: bidiIsolate(name) })}
            aria-current={isShown ? 'page' : undefined}
            title={`${name} - ${path}`}
            draggable
            onClick={() => !isShown && onOpen(path)}
            onContextMenu={(event) => openMenu(event, project)}
            onDragStart={(event) =>
              beginProjectRootDrag(desktop, event, path, () =>
                console.warn('The project folder could not be dragged.'),
              )
            }
          >
            <ProjectRailAvatar
              imageUrl={icon?.kind === 'asset' ? icon.url : null}
              emoji={icon?.kind === 'emoji' ? icon.value : null}
              initial={String.fromCodePoint(name.trim().codePointAt(0) ?? 63).toLocaleUpperCase()}
              contextAssetKind={workspaceContextKind(project)}
            />
          </button>
        );
      })}
      <button
        type="button"
        className="desktop-project-switcher-rail-button"
        aria-label={t('shell.workspaceSwitcher.createNew')}
        title={t('shell.workspaceSwitcher.createNew')}
        aria-haspopup="dialog"
        onClick={onCreate}
      >
        <Plus size={16} strokeWidth={1.75} aria-hidden />
      </button>
      {menu && (
        <ProjectIconMenu
          desktop={desktop}
          projectIdentity={menu.project.workspaceInstanceId}
          hasIcon={Boolean(appearances.get(menu.project.workspaceInstanceId)?.icon)}
          point={menu}
          onClose={() => setMenu(null)}
        />
      )}
    </nav>
  );
}
