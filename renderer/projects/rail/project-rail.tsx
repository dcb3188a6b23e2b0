/*
 * Builds the rail of project buttons from the recent and the shown projects, with a button for a
 * new project at its end. Icons come from the appearance map, looked up by workspace instance, and
 * fall back to the initial of the name. A right click stores the project and the pointer position,
 * which opens the icon menu. Opening, creating and reporting failures are left to the owner.
 */
import { Plus } from 'lucide-react';
import { useState, type MouseEvent, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import { mergeRecentWorkspaces } from '../recent/recent-projects.ts';
import { workspaceContextKind } from '../context-asset-mark.tsx';
import { ProjectIconMenu } from './project-icon-menu.tsx';
import { ProjectRailAvatar } from './project-rail-avatar.tsx';
import './project-rail.css';
import { beginProjectRootDrag, prepareProjectRootDrag } from '../project-root-drag.ts';
import { useProjectAppearanceMap } from './use-project-appearance-map.ts';

interface ProjectRailProps {
  readonly desktop: DesktopBridge;
  /** The projects that the window shows now. */
  readonly shownProjects: readonly Workspace[];
  readonly recentProjects: readonly Workspace[];
  /** Tells the user when it fails. */
  readonly report: (work: Promise<unknown>) => void;
  /**
   * Called only for projects that the window does not show yet.
   */
  readonly onOpen: (path: string) => void;
  readonly onCreate: () => void;
}

/**
 * Bounds the buttons and also the number of appearances asked for.
 */
const MAX_PROJECTS = 40;

/** Icons of all recent projects at the side of the window. A right click changes an icon. */
export function ProjectRail(props: ProjectRailProps): ReactNode {
  const { desktop, shownProjects, recentProjects, report, onOpen, onCreate } = props;
  const { t, getCollator } = useLocalization();
  // Compared by path, while keys and icons go by workspace instance.
  const shownPaths = new Set(shownProjects.map(({ path }) => path));
  // Numbers in names compare by value, so "Project 2" stands before "Project 10".
  const { compare } = getCollator({ numeric: true });
  // The cut comes before the sort on purpose: it follows the merged order, and the sort only
  // arranges what is left. Sorted first, a project late in the alphabet would drop out however
  // recent it is. The path settles equal names.
  const projects = mergeRecentWorkspaces(recentProjects, shownProjects)
    .slice(0, MAX_PROJECTS)
    .toSorted((one, other) => compare(one.name, other.name) || compare(one.path, other.path)); // so that none changes its place when it is opened
  // A new array on each render is fine here, as the hook compares the contents.
  const appearances = useProjectAppearanceMap(
    desktop,
    projects.map(({ workspaceInstanceId }) => workspaceInstanceId),
  );
  // Holds the project together with the pointer position, so the same object also serves as the
  // menu's point. Null means closed.
  const [menu, setMenu] = useState<{ project: Workspace; clientX: number; clientY: number } | null>(null);

  const openMenu = (event: MouseEvent, project: Workspace): void => {
    // Keeps the default context menu from opening over this one.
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
        const { name, path, workspaceInstanceId } = project;
        // Null both while the appearances load and for a project without an icon; the avatar then
        // shows the initial.
        const icon = appearances.get(workspaceInstanceId)?.icon ?? null;
        const isShown = shownPaths.has(path);
        // A shown project stays a live button that can be dragged and right-clicked, but its click
        // does nothing and its label is the bare name. The initial is read as a whole code point,
        // so a name that starts with an emoji is not cut in half.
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
            onPointerEnter={() => prepareProjectRootDrag(path)}
            onDragStart={(event) => beginProjectRootDrag(event, name, path)}
          >
            <ProjectRailAvatar
              compact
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
          report={report}
          onClose={() => setMenu(null)}
        />
      )}
    </nav>
  );
}
