/*
 * Shows the recent projects as a grid of cards, with a last card that opens a folder. Clicks and
 * drops both go through useProjectOpening, which supplies the actions, the opening in progress and
 * the error to show. That progress and the window's own operation status combine into one busy
 * flag, which holds back cards and drops alike.
 */
import { CircleAlert, FolderOpen, Plus } from 'lucide-react';
import type { ReactNode } from 'react';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { useAppearanceRootProps } from '#ui/appearance/appearance-root-provider.tsx';
import { useFolderDropZone } from '../entry/use-folder-drop-zone.ts';
import type { RecentProjectItem } from '../recent/recent-projects.ts';
import { WindowDragRegion } from '../../window/titlebar/window-drag-region.tsx';
import { WindowInlineLoading } from '../../window/window-loaders.tsx';
import './asset-library-home.css';
import { RecentProjectCard } from './recent-project-card.tsx';
import { useProjectOpening, type HomeProjectActions } from './use-project-opening.ts';

interface AssetLibraryHomeProps extends HomeProjectActions {
  readonly projectItems: readonly RecentProjectItem[];
  /** Of long work that the window does before a project can be opened. */
  readonly operationStatus?: { readonly title: string; readonly detail?: string } | null;
}

/** The experimental home screen, with a card for every project. */
export function AssetLibraryHome(props: AssetLibraryHomeProps): ReactNode {
  // A missing status and an explicit null mean the same, so the checks below compare with null
  // alone.
  const { projectItems, operationStatus = null } = props;
  const { t } = useLocalization();
  const { opening, error, refuse, openProject, openFolder, openDropped } = useProjectOpening(props);
  // Either reason is enough: long work in the window blocks the cards even when no project is
  // being opened.
  const busy = opening !== null || operationStatus !== null;
  // The flag is taken out of the result so that only event handlers are spread onto the main
  // element.
  const { dragging, ...dropHandlers } = useFolderDropZone({
    disabled: busy,
    onDropFolder: openDropped,
    // Runs when a drop does not hold exactly one file.
    onInvalidDrop: () => refuse(t('onboarding.library.error.dropLocalFolder')),
  });
  // Opening has two kinds, and each marks a different card. With kind 'project', the card whose
  // localPath equals the opening path shows as opening; with kind 'dialog', the last card is
  // marked busy instead. That card calls openFolder in spite of its label for a new project. The
  // drop handlers sit on the outermost element, so the whole screen accepts a folder.
  return (
    <main
      {...useAppearanceRootProps('onboarding-shell asset-library-home-shell', dragging && 'is-dragging')}
      {...dropHandlers}
      data-mv-scrollbar="content"
    >
      <WindowDragRegion className="asset-library-home-titlebar" />
      <section className="asset-library-home" data-home-screen aria-label={t('onboarding.projects.title')}>
        <h1>{t('onboarding.projects.title')}</h1>
        {operationStatus !== null && (
          <output className="asset-library-operation-status">
            <WindowInlineLoading label={null} ariaLabel={t('onboarding.status.opening')} />
            <strong>{operationStatus.title}</strong>
            {operationStatus.detail}
          </output>
        )}
        {error !== null && (
          <div className="onboarding-home-error" role="alert">
            <CircleAlert size={15} strokeWidth={1.75} aria-hidden />
            <span>{explainFailure(error, t)}</span>
          </div>
        )}
        <div className="asset-library-grid">
          {projectItems.map((item) => (
            <RecentProjectCard
              key={item.id}
              item={item}
              busy={busy}
              isOpening={opening?.kind === 'project' && opening.path === item.localPath}
              onOpen={openProject}
            />
          ))}
          <button
            type="button"
            className="asset-library-card is-new"
            disabled={busy}
            aria-busy={opening?.kind === 'dialog' || undefined}
            onClick={openFolder}
          >
            <Plus size={18} strokeWidth={1.75} aria-hidden />
            {t('onboarding.library.newProject')}
          </button>
        </div>
      </section>
      {dragging && (
        <div className="asset-library-drop-overlay" aria-hidden>
          <FolderOpen size={22} strokeWidth={1.75} />
          {t('onboarding.library.dropOverlay')}
        </div>
      )}
    </main>
  );
}
