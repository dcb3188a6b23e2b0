/*
 * Builds the home screen in two states, chosen by whether there are recent projects: a list with
 * actions, or an invitation to create the first project, preceded by a short intro. Opening by
 * click, folder dialog or drop goes through useProjectOpening, and removal borrows its attempt
 * function. Creating and importing go through the entry flow, whose folder option returns to the
 * same openFolder. An opening or a removal in progress makes the screen busy, which disables the
 * actions and the drop zone.
 */
import { CircleAlert } from 'lucide-react';
import { useState, type DragEvent, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import { hasService } from '#shared/has-service.ts';
import { useAppearanceRootProps } from '#ui/appearance/appearance-root-provider.tsx';
import { ConfirmDialog } from '#ui/kit/overlays/confirm-dialog.tsx';
import type { ProjectEntryActions } from '../entry/connect-project-entry.ts';
import { ProjectEntryFlow, useProjectEntryFlow } from '../entry/project-entry-flow.tsx';
import { beginProjectRootDrag } from '../project-root-drag.ts';
import { useFolderDropZone } from '../entry/use-folder-drop-zone.ts';
import { RecentProjectList } from '../recent/recent-project-list.tsx';
import { getProjectDisplayLabel, type RecentProjectItem } from '../recent/recent-projects.ts';
import { WindowDragRegion } from '../../window/titlebar/window-drag-region.tsx';
import { HomeEmptyStateIntro } from './home-empty-state-intro.tsx';
import { CreateProjectAction, ImportFromAppsAction, OpenFolderAction } from './home-entry-actions.tsx';
import { HomeBrandHeader, HomePrimarySlot } from './home-layout.tsx';
import './home-page.css';
import { HomeTelemetryDisclosure } from './home-telemetry-disclosure.tsx';
import { useProjectOpening, type HomeProjectActions } from './use-project-opening.ts';

interface HomePageProps extends HomeProjectActions {
  readonly desktop: DesktopBridge;
  readonly projectEntry: ProjectEntryActions;
  readonly projectItems: readonly RecentProjectItem[];
  /**
   * Receives the project's localPath; the resolved value is ignored.
   */
  readonly onRemoveProject: (path: string) => Promise<unknown>;
}

/** The home screen: recent projects, and buttons that create, open or import one. */
export function HomePage(props: HomePageProps): ReactNode {
  const { projectItems } = props;
  const { t } = useLocalization();
  const flow = useProjectEntryFlow();
  const { opening, error, attempt, refuse, openProject, openFolder, openDropped } = useProjectOpening(props);
  // Asking holds the project whose removal awaits confirmation, removing the one being removed; an
  // item moves from the first to the second on confirmation.
  const [removing, setRemoving] = useState<RecentProjectItem | null>(null);
  const [asking, setAsking] = useState<RecentProjectItem | null>(null);
  const [draggingPath, setDraggingPath] = useState<string | null>(null);
  const isEmpty = projectItems.length === 0;
  const homeState = isEmpty ? 'empty' : 'projects';
  const [introPlayed, setIntroPlayed] = useState(false);
  // Derived rather than stored, so the intro ends at once if a project appears while it is
  // playing.
  const isIntro = isEmpty && !introPlayed;
  // Setting state during render is allowed here because the condition turns false straight away.
  // Traced: the intro has played on an empty screen, a project arrives and resets the flag, and
  // when the list is empty again isIntro is true once more.
  if (!isEmpty && introPlayed) setIntroPlayed(false); // it plays again when the last project goes
  // Asking is left out, because nothing is running while the question is open.
  const busy = opening !== null || removing !== null;

  async function remove(item: RecentProjectItem): Promise<void> {
    // The question closes before the work starts, and the item then marks its row as being
    // removed. The mark is cleared after attempt settles, so this relies on attempt to resolve
    // even when the removal fails.
    setAsking(null);
    setRemoving(item);
    await attempt(() => props.onRemoveProject(item.localPath));
    setRemoving(null);
  }

  // While busy, a drop does not reach openDropped. The flag is split off because the main element
  // takes only the handlers, while the folder button and the root class use the flag.
  const { dragging, ...dropHandlers } = useFolderDropZone({
    disabled: busy,
    onDropFolder: openDropped,
    onInvalidDrop: () => refuse(t('onboarding.error.dropLocalFolder')),
  });
  // The drag and the removal question share this label, so an unnamed project reads the same in
  // both.
  const labelOf = (item: RecentProjectItem) =>
    getProjectDisplayLabel(item, t('onboarding.projects.untitled'));
  const dragOut = (event: DragEvent, item: RecentProjectItem): void => {
    const { localPath } = item;
    beginProjectRootDrag(event, labelOf(item), localPath);
    // Marks the dragged row in the list until its drag end clears the path.
    setDraggingPath(localPath);
    // Copies the path as an extra, so a refused clipboard is ignored and does not disturb the
    // drag.
    navigator.clipboard.writeText(localPath).catch(() => {}); // the drag itself carries it
  };

  // During the intro the section is inert, so nothing beneath the cover can be clicked or focused,
  // and the telemetry notice is told that it is not ready. The entry flow, the question and the
  // cover lie outside that section and are not affected by it. The alert element stays mounted
  // without an error, because screen readers announce text more reliably when it is added to an
  // existing live region.
  return (
    <main
      {...useAppearanceRootProps(
        'onboarding-shell onboarding-homepage-shell',
        dragging && 'dragging',
        isIntro && 'is-empty-state-intro',
      )}
      {...dropHandlers}
      data-onboarding-state={homeState}
      data-mv-scrollbar="content"
    >
      <WindowDragRegion className="onboarding-titlebar" />
      <section
        className="onboarding-home"
        data-home-screen
        aria-label={t('onboarding.projects.title')}
        inert={isIntro}
      >
        <HomeBrandHeader homeState={homeState} />
        <HomePrimarySlot kind={isEmpty ? 'create' : 'projects'}>
          {isEmpty ? (
            <CreateProjectAction prominent disabled={busy} onClick={flow.openCreate} />
          ) : (
            <RecentProjectList
              items={projectItems}
              busy={busy}
              openingPath={opening?.kind === 'project' ? opening.path : null}
              removingPath={removing?.localPath ?? null}
              draggingPath={draggingPath}
              onOpen={openProject}
              onRemove={setAsking}
              onDragStart={dragOut}
              onDragEnd={() => setDraggingPath(null)}
            />
          )}
        </HomePrimarySlot>
        <div className="onboarding-home-actions" role="group" aria-label={t('onboarding.projects.title')}>
          {!isEmpty && <CreateProjectAction disabled={busy} onClick={flow.openCreate} />}
          <OpenFolderAction
            disabled={busy}
            opening={opening?.kind === 'dialog'}
            dragging={dragging}
            onClick={openFolder}
          />
          <ImportFromAppsAction disabled={busy} onClick={flow.openImport} />
        </div>
        {isEmpty && hasService(props.desktop, 'telemetry') && (
          <HomeTelemetryDisclosure desktop={props.desktop} ready={!isIntro} />
        )}
        <div className="onboarding-home-error" role="alert">
          {error !== null && (
            <>
              <CircleAlert size={15} strokeWidth={1.75} aria-hidden />
              <span>{explainFailure(error, t)}</span>
            </>
          )}
        </div>
      </section>
      <ProjectEntryFlow controller={flow} actions={props.projectEntry} onOpenFolder={openFolder} />
      {asking && (
        <ConfirmDialog
          question={t('settings.localProject.unlink.confirm', {
            workspace: bidiIsolate(labelOf(asking)),
          })}
          detail={t('settings.localProject.unlink.detail')}
          confirmLabel={t('common.action.remove')}
          onConfirm={() => void remove(asking)}
          onCancel={() => setAsking(null)}
        />
      )}
      {isIntro && <HomeEmptyStateIntro onComplete={() => setIntroPlayed(true)} />}
    </main>
  );
}
