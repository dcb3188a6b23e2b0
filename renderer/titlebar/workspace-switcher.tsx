/*
 * Draws the project button of the title bar and its popover menu, both steered by one view state:
 * closed, the projects of the window, or the projects that can be added. The button moves between
 * closed and the window's projects; the add view is entered from an item there, and its first item
 * leads back. Choosing a project or a folder closes the menu and then calls a callback from the
 * props. The component opens nothing by itself: a new folder shows up once the owner passes a
 * longer list.
 */
import { ArrowLeft, FolderPlus } from 'lucide-react';
import { useRef, useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { Workspace } from '#shared/workspace-record.ts';
import type { WorkspaceFolder } from '#ui/core/workbench-workspace.ts';
import { DesktopMenuItem, DesktopMenuSeparator } from '#ui/overlays/desktop-menu.tsx';
import { TitlebarPopover } from '#ui/overlays/titlebar-popover.tsx';
import { formatProjectParentPath } from '../recent-projects/recent-projects.ts';
import { ContextAssetMark, workspaceContextKind } from './context-asset-mark.tsx';

interface DesktopWorkspaceSwitcherProps {
  /** At least one. */
  readonly workspaceFolders: readonly WorkspaceFolder[];
  /** Recent projects; the menu leaves out those that the window already shows. */
  readonly availableProjects: readonly Workspace[];
  /** Absent when a window holds one folder only. */
  readonly onAddExistingProject?: ((path: string) => void) | undefined;
  /**
   * Without it the add view still has its item for opening a folder, but disabled.
   */
  readonly onOpenFolder?: (() => void) | undefined;
  readonly onGoHome: () => void;
}

/** The name of the project in the title bar. Its menu leads home, and adds projects to the window. */
export function DesktopWorkspaceSwitcher(props: DesktopWorkspaceSwitcherProps): ReactNode {
  const { workspaceFolders, availableProjects, onAddExistingProject, onOpenFolder, onGoHome } = props;
  const { t } = useLocalization();
  const wrapper = useRef<HTMLDivElement>(null);
  // Closed is a view of its own, not a flag beside the view, so a menu that was left at “add”
  // opens again at “projects”.
  const [view, setView] = useState<'closed' | 'projects' | 'add'>('closed');
  // The first folder gives the button its name and mark, even when the window holds several. The
  // cast tells the type checker that there is one; an empty list would throw here.
  const [{ workspace }] = workspaceFolders as [WorkspaceFolder];
  // One of the two callbacks is enough to offer the add view.
  const canAdd = Boolean(onAddExistingProject ?? onOpenFolder);
  const kind = workspaceContextKind(workspace);
  const place = t(
    kind === 'cloud'
      ? 'shell.workspaceSwitcher.contextAssetCloud'
      : 'shell.workspaceSwitcher.contextAssetLocal',
  );
  // For use inside translated sentences: isolated, a name in a right-to-left script cannot reorder
  // the words around it. Where the name stands alone, a bdi element does the same.
  const name = bidiIsolate(workspace.name);
  const close = () => setView('closed');
  // Projects are matched by exact path, not by name: with /work/a in the window, a recent /work/a
  // is left out, while /work/b/a stays even if both are called “a”.
  const shownPaths = new Set(workspaceFolders.map((folder) => folder.workspace.path));

  // The visible name is trimmed, but a name of nothing except spaces is kept as it is: “ shop ”
  // shows as “shop”.
  return (
    <div ref={wrapper} className="desktop-titlebar-workspace-wrap">
      <h1 className="mv-visually-hidden">{workspace.name}</h1>
      <button
        type="button"
        className="desktop-titlebar-workspace-button"
        aria-label={`${t('shell.workspaceSwitcher.openMenu', { workspace: name })} · ${place}`}
        title={`${t('shell.workspaceSwitcher.projectTitle', { project: name })} · ${place}`}
        aria-haspopup="menu"
        aria-expanded={view !== 'closed'}
        onClick={() => setView(view === 'closed' ? 'projects' : 'closed')}
      >
        <ContextAssetMark kind={kind} size={14} />
        <bdi className="desktop-titlebar-workspace-name">{workspace.name.trim() || workspace.name}</bdi>
      </button>
      <TitlebarPopover
        open={view !== 'closed'}
        anchorRef={wrapper}
        onDismiss={close}
        className="desktop-project-menu"
        ariaLabel={t('shell.workspaceSwitcher.openMenu', { workspace: name })}
        gap={4}
        preferredMaxHeight={520}
      >
        <DesktopMenuItem
          icon={<ArrowLeft className="mv-directional-icon" size={15} strokeWidth={1.75} />}
          label={t(view === 'add' ? 'shell.workspaceSwitcher.projects' : 'shell.workspaceSwitcher.home')}
          onClick={() => {
            // The same item goes back in the add view and goes home in the other. Returning here
            // keeps the menu open and the window where it is.
            if (view === 'add') {
              setView('projects');
              return;
            }
            close();
            onGoHome();
          }}
        />
        <DesktopMenuSeparator />
        {view === 'add' ? (
          <>
            {availableProjects
              .filter(({ path }) => !shownPaths.has(path))
              .map((project) => (
                <DesktopMenuItem
                  key={project.id}
                  icon={<ContextAssetMark kind={workspaceContextKind(project)} />}
                  label={<bdi>{project.name}</bdi>}
                  detail={<ParentPath path={project.path} />}
                  title={`${project.name} - ${project.path}`}
                  onClick={() => {
                    close();
                    onAddExistingProject?.(project.path);
                  }}
                />
              ))}
            <DesktopMenuItem
              icon={<FolderPlus size={15} strokeWidth={1.75} />}
              label={t('shell.workspaceSwitcher.openFolder')}
              disabled={!onOpenFolder}
              onClick={() => {
                close();
                onOpenFolder?.();
              }}
            />
          </>
        ) : (
          <>
            {workspaceFolders.map((folder) => (
              <DesktopMenuItem
                key={folder.id}
                aria-disabled
                icon={<ContextAssetMark kind={workspaceContextKind(folder.workspace)} />}
                label={<bdi>{folder.name}</bdi>}
                detail={<ParentPath path={folder.workspace.path} />}
                title={`${folder.name} - ${folder.workspace.path}`}
              />
            ))}
            {canAdd && <DesktopMenuSeparator />}
            {canAdd && (
              <DesktopMenuItem
                icon={<FolderPlus size={15} strokeWidth={1.75} />}
                label={t('shell.workspaceSwitcher.addProject')}
                onClick={() => setView('add')}
              />
            )}
          </>
        )}
      </TitlebarPopover>
    </div>
  );
}

/**
 * A path reads from left to right in every language; without the fixed direction, its separators
 * could change places in a right-to-left page. The text is shortened to the parent, so the tooltip
 * carries the whole path.
 */
function ParentPath({ path }: { readonly path: string }): ReactNode {
  return (
    <bdi dir="ltr" title={path}>
      {formatProjectParentPath(path)}
    </bdi>
  );
}
