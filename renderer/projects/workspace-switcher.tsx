/*
 * Draws the project button of the title bar and the popover menu below it. One view value decides
 * whether the menu is open and which of two pages it holds: the folders in the window, or the
 * recent projects that can be added. The rows only change that value or call back through the
 * props, so opening folders and going home are left to the parent, whose new props then change
 * what is listed.
 */
import { ArrowLeft, FolderPlus } from 'lucide-react';
import { useRef, useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import type { WorkspaceFolder } from '#ui/core/workbench-workspace.ts';
import { DesktopMenuItem, DesktopMenuSeparator } from '#ui/kit/overlays/desktop-menu.tsx';
import { TitlebarPopover } from '#ui/kit/overlays/titlebar-popover.tsx';
import { formatProjectParentPath } from './recent/recent-projects.ts';
import { ContextAssetMark, workspaceContextKind } from './context-asset-mark.tsx';

interface DesktopWorkspaceSwitcherProps {
  /** At least one. */
  readonly workspaceFolders: readonly WorkspaceFolder[];
  /** Recent projects; the menu leaves out those that the window already shows. */
  readonly availableProjects: readonly Workspace[];
  /** Absent when a window holds one folder only. */
  readonly onAddExistingProject?: ((path: string) => void) | undefined;
  /**
   * Either this or onAddExistingProject is enough to offer the page for adding; without this one,
   * its folder row is disabled.
   */
  readonly onOpenFolder?: (() => void) | undefined;
  /** Absent while the window has no cloud. */
  readonly onOpenCloud?: (() => void) | undefined;
  /**
   * Only announced as the expanded state of the cloud row; when absent it counts as false.
   */
  readonly cloudOpen?: boolean;
  readonly onGoHome: () => void;
}

/** The name of the project in the title bar. Its menu leads home, and adds projects to the window. */
export function DesktopWorkspaceSwitcher(props: DesktopWorkspaceSwitcherProps): ReactNode {
  const { workspaceFolders, availableProjects, onAddExistingProject, onOpenFolder, onOpenCloud } = props;
  const { t } = useLocalization();
  const wrapper = useRef<HTMLDivElement>(null);
  // Open state and page share one value, so closing also forgets the page and the button opens the
  // menu at 'projects' again.
  const [view, setView] = useState<'closed' | 'projects' | 'add'>('closed');
  // The first folder alone gives the title bar its name and mark. The cast relies on the list not
  // being empty: taking the workspace out of a missing first folder would throw.
  const [{ workspace }] = workspaceFolders as [WorkspaceFolder];
  const canAdd = Boolean(onAddExistingProject ?? onOpenFolder);
  const kind = workspaceContextKind(workspace);
  // Puts the kind of project into words for the button's label and tooltip, which cannot carry the
  // mark.
  const place = t(
    kind === 'cloud'
      ? 'shell.workspaceSwitcher.contextAssetCloud'
      : 'shell.workspaceSwitcher.contextAssetLocal',
  );
  // The name is set into translated sentences, also in attributes where no bdi element can go.
  // Isolating it keeps a right-to-left name from reordering the words around it.
  const name = bidiIsolate(workspace.name);
  const close = () => setView('closed');
  // Paths decide what is already shown: with /a and /b in the window, the recent projects /b and
  // /c leave only /c to add.
  const shownPaths = new Set(workspaceFolders.map((folder) => folder.workspace.path));

  // The hidden heading names the project for screen readers. The visible name is trimmed unless
  // that would leave nothing, and the popover is anchored to the wrapper around both.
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
        <ContextAssetMark className="desktop-titlebar-workspace-mark" kind={kind} size={14} />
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
        <div className="desktop-project-home-group">
          <DesktopMenuItem
            key={view} // whoever goes back with a double click does not go home
            className="desktop-project-add desktop-project-home"
            icon={<ArrowLeft className="mv-directional-icon" size={15} strokeWidth={1.75} />}
            label={t(view === 'add' ? 'shell.workspaceSwitcher.projects' : 'shell.workspaceSwitcher.home')}
            onClick={() => {
              // On the page for adding, this row is the way back: it changes the page and must
              // return before the lines that close the menu and go home.
              if (view === 'add') {
                setView('projects');
                return;
              }
              // Nothing here waits for the way home, so the menu closes even if leaving the
              // folders fails later.
              close();
              props.onGoHome();
            }}
          />
        </div>
        <DesktopMenuSeparator />
        {view === 'add' ? (
          <div className="desktop-project-list" data-mv-scrollbar="menu">
            {availableProjects
              .filter(({ path }) => !shownPaths.has(path))
              .map((project) => (
                <DesktopMenuItem
                  key={project.id}
                  className="desktop-project-add"
                  icon={
                    <ContextAssetMark className="desktop-project-mark" kind={workspaceContextKind(project)} />
                  }
                  label={<bdi>{project.name}</bdi>}
                  detail={<ParentPath path={project.path} />}
                  title={`${project.name} - ${project.path}`}
                  onClick={() => {
                    close();
                    // The parent gets the path, not the id that serves as the row's key.
                    onAddExistingProject?.(project.path);
                  }}
                />
              ))}
            <DesktopMenuItem
              className="desktop-project-add desktop-project-add-folder"
              icon={<FolderPlus size={15} strokeWidth={1.75} />}
              label={t('shell.workspaceSwitcher.openFolder')}
              disabled={!onOpenFolder}
              onClick={() => {
                // The menu does not stay open behind the folder dialog, so whoever cancels there
                // has to open it again.
                close();
                onOpenFolder?.();
              }}
            />
          </div>
        ) : (
          <div
            className="desktop-project-list"
            data-mv-scrollbar="menu"
            data-workspace-menu-layout="workspace-composition-v1"
          >
            {workspaceFolders.map((folder) => (
              <WorkspaceFolderRow key={folder.id} folder={folder} />
            ))}
            {(canAdd || onOpenCloud) && <DesktopMenuSeparator />}
            {canAdd && (
              <DesktopMenuItem
                className="desktop-project-add desktop-project-add-folder"
                icon={<FolderPlus size={15} strokeWidth={1.75} />}
                label={t('shell.workspaceSwitcher.addProject')}
                onClick={() => setView('add')}
              />
            )}
            {onOpenCloud && (
              <DesktopMenuItem
                className="desktop-project-cloud"
                icon={<ContextAssetMark kind="cloud" />}
                label={t('shell.navigation.cloud')}
                aria-haspopup="dialog"
                aria-expanded={props.cloudOpen ?? false}
                onClick={() => {
                  close();
                  // Needs no optional call, since the row is drawn only when the callback is
                  // present.
                  onOpenCloud();
                }}
              />
            )}
          </div>
        )}
      </TitlebarPopover>
    </div>
  );
}

/** Tells what the window shows; it does nothing. */
function WorkspaceFolderRow({ folder }: { readonly folder: WorkspaceFolder }): ReactNode {
  // The row shows the folder's own name, while the title bar takes the name from the workspace
  // record.
  const { name, workspace } = folder;
  return (
    <DesktopMenuItem
      className="desktop-project-option"
      aria-disabled
      icon={<ContextAssetMark className="desktop-project-mark" kind={workspaceContextKind(workspace)} />}
      label={<bdi>{name}</bdi>}
      detail={<ParentPath path={workspace.path} />}
      title={`${name} - ${workspace.path}`}
    />
  );
}

/**
 * The outer right-to-left direction moves the overflow to the left, and the inner left-to-right
 * element keeps the slashes and segments in order. For /srv/app/site the text is /srv/app, while
 * the tooltip holds the whole path.
 */
function ParentPath({ path }: { readonly path: string }): ReactNode {
  return (
    // Cut at its beginning: the end tells projects apart.
    <bdi dir="rtl" title={path}>
      <bdi dir="ltr">{formatProjectParentPath(path)}</bdi>
    </bdi>
  );
}
