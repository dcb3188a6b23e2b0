/*
 * Draws the home screen from the list of recent projects: with none it puts creating first and
 * plays an intro, otherwise it shows the list. `useProjectOpening` provides the opening actions
 * with their progress and error, `useProjectEntryFlow` drives creating and importing, and local
 * state covers removal, dragging and the intro. Removal takes two steps, a question and then the
 * work. While a project is opening or being removed, `busy` disables the buttons and the drop
 * zone.
 */
import { CircleAlert, FolderOpen, Import, Plus } from 'lucide-react';
import { useState, type DragEvent, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DesktopBridge } from '#shared/desktop-bridge/desktop-bridge.ts';
import { useAppearanceRootProps } from '#ui/appearance/appearance-root-provider.tsx';
import { Button } from '#ui/controls/button.tsx';
import { InlineLoading } from '#ui/controls/loading-indicator.tsx';
import { ConfirmDialog } from '#ui/overlays/confirm-dialog.tsx';
import { BrandMark } from '../brand-mark.tsx';
import type { ProjectEntryActions } from '../project-entry/connect-project-entry.ts';
import { ProjectEntryFlow, useProjectEntryFlow } from '../project-entry/project-entry-flow.tsx';
import { useFolderDropZone } from '../project-entry/use-folder-drop-zone.ts';
import { RecentProjectList } from '../recent-projects/recent-project-list.tsx';
import { getProjectDisplayLabel, type RecentProjectItem } from '../recent-projects/recent-projects.ts';
import { WindowDragRegion } from '../titlebar/window-drag-region.tsx';
import { EmptyStateIntro } from './empty-state-intro.tsx';
import './home-page.css';
import { HomeTelemetryDisclosure } from './home-telemetry-disclosure.tsx';
import { useProjectOpening, type HomeProjectActions } from './use-project-opening.ts';

interface HomePageProps extends HomeProjectActions {
  readonly desktop: DesktopBridge;
  readonly projectEntry: ProjectEntryActions;
  readonly projectItems: readonly RecentProjectItem[];
  readonly onRemoveProject: (path: string) => Promise<unknown>;
}

/** The home screen: recent projects, and buttons that create, open or import one. */
export function HomePage(props: HomePageProps): ReactNode {
  const { projectItems } = props;
  const { t } = useLocalization();
  const flow = useProjectEntryFlow();
  const { opening, error, attempt, refuse, openProject, openFolder, openDropped } = useProjectOpening(props);
  // The project whose removal is under way; `asking` is the one the dialog still asks about. They
  // are apart so that an open question doesn't count as busy.
  const [removing, setRemoving] = useState<RecentProjectItem | null>(null);
  const [asking, setAsking] = useState<RecentProjectItem | null>(null);
  // The row being dragged out of the list, whereas `dragging` below concerns a folder brought to
  // the page.
  const [draggingPath, setDraggingPath] = useState<string | null>(null);
  const isEmpty = projectItems.length === 0;
  const [introPlayed, setIntroPlayed] = useState(false);
  const isIntro = isEmpty && !introPlayed;
  // Setting state while rendering makes React render again at once with the new value. The
  // condition is false by then, so this can't loop.
  if (!isEmpty && introPlayed) setIntroPlayed(false); // it plays again when the last project goes
  const busy = opening !== null || removing !== null;

  // Closes the question first, then marks the row, which keeps the page busy until `attempt` is
  // done. Without the last step the buttons would stay disabled.
  async function remove(item: RecentProjectItem): Promise<void> {
    setAsking(null);
    setRemoving(item);
    await attempt(() => props.onRemoveProject(item.localPath));
    setRemoving(null);
  }

  // The handlers go on `<main>`, so the whole page takes a dropped folder, not just the open
  // button, which merely changes its look while `dragging`.
  const { dragging, ...dropHandlers } = useFolderDropZone({
    disabled: busy,
    onDropFolder: openDropped,
    onInvalidDrop: () => refuse(t('onboarding.error.dropLocalFolder')),
  });
  const dragOut = (event: DragEvent, { localPath }: RecentProjectItem): void => {
    // Keeps the start of this drag from handlers further up the tree.
    event.stopPropagation();
    // Offers the target a copy only, neither a move nor a link, since what leaves the page is just
    // the path as text.
    event.dataTransfer.effectAllowed = 'copy';
    event.dataTransfer.setData('text/plain', localPath);
    setDraggingPath(localPath);
    // Replaces what was on the clipboard, so the path can also be pasted where a drop isn't
    // accepted. A failed write is ignored.
    navigator.clipboard.writeText(localPath).catch(() => {}); // the drag itself carries it
  };

  // One element for two places: alone and primary when the list is empty, neutral in the row of
  // actions otherwise. The two conditions below exclude each other, so it's never shown twice.
  const create = (
    <Button
      data-onboarding-action="create"
      tone={isEmpty ? 'primary' : 'neutral'}
      disabled={busy}
      leadingIcon={<Plus size={14} strokeWidth={1.75} aria-hidden />}
      onClick={flow.openCreate}
    >
      {t('onboarding.action.createLocalProject')}
    </Button>
  );
  // The spinner stands for the folder dialog only; a project opened from the list is passed to its
  // row as `openingPath`.
  const folderIcon =
    opening?.kind === 'dialog' ? (
      <InlineLoading label={null} />
    ) : (
      <FolderOpen size={14} strokeWidth={1.75} aria-hidden />
    );

  // `inert` keeps focus and clicks out of the section while the intro plays, and the telemetry
  // notice is told it's ready only afterwards. The entry flow, the question and the intro lie
  // outside that section, so `inert` doesn't reach them. `aria-busy` gets `undefined` in place of
  // `false`, which leaves the attribute out. The project's label goes through `bidiIsolate`, so
  // that a name written right to left doesn't reorder the question around it.
  return (
    <main
      {...useAppearanceRootProps(
        'onboarding-shell onboarding-homepage-shell',
        dragging && 'dragging',
        isIntro && 'is-empty-state-intro',
      )}
      {...dropHandlers}
      data-onboarding-state={isEmpty ? 'empty' : 'projects'}
      data-mv-scrollbar="content"
    >
      <WindowDragRegion className="onboarding-titlebar" />
      <section className="onboarding-home" aria-label={t('onboarding.projects.title')} inert={isIntro}>
        <header className="onboarding-home-brand">
          <BrandMark size={42} />
          <h1>{t(isEmpty ? 'onboarding.brand.agentReadyMessage' : 'onboarding.section.chooseProject')}</h1>
        </header>
        <div className="onboarding-home-primary" data-onboarding-primary={isEmpty ? 'create' : 'projects'}>
          {isEmpty ? (
            create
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
        </div>
        <div className="onboarding-home-actions" role="group" aria-label={t('onboarding.projects.title')}>
          {!isEmpty && create}
          <Button
            data-onboarding-action="open"
            className={dragging ? 'is-dragging' : undefined}
            disabled={busy}
            aria-busy={opening?.kind === 'dialog' || undefined}
            leadingIcon={folderIcon}
            onClick={openFolder}
          >
            {t('onboarding.action.openFolder')}
          </Button>
          <Button
            data-onboarding-action="clone"
            disabled={busy}
            aria-haspopup="dialog"
            leadingIcon={<Import size={14} strokeWidth={1.75} aria-hidden />}
            onClick={flow.openImport}
          >
            {t('onboarding.action.importFromApps')}
          </Button>
        </div>
        {error !== null && (
          <div className="onboarding-home-error" role="alert">
            <CircleAlert size={15} strokeWidth={1.75} aria-hidden />
            <span>{explainFailure(error, t)}</span>
          </div>
        )}
        {isEmpty && <HomeTelemetryDisclosure desktop={props.desktop} ready={!isIntro} />}
      </section>
      <ProjectEntryFlow controller={flow} actions={props.projectEntry} onOpenFolder={openFolder} />
      {asking && (
        <ConfirmDialog
          question={t('settings.localProject.unlink.confirm', {
            workspace: bidiIsolate(getProjectDisplayLabel(asking, t('onboarding.projects.untitled'))),
          })}
          confirmLabel={t('common.action.remove')}
          onConfirm={() => void remove(asking)}
          onCancel={() => setAsking(null)}
        />
      )}
      {isIntro && <EmptyStateIntro onComplete={() => setIntroPlayed(true)} />}
    </main>
  );
}
