/*
 * Draws what can be begun in a workbench: a section of buttons for each contribution that has
 * recipes, then whatever setup the contributions render themselves. Choosing a recipe goes to
 * store.create along with the id of the launcher's own tab. A contribution's history button swaps
 * the whole view for the browser of that history, until its back callback clears the choice.
 * Meanwhile the title and sign of the launcher's tab follow what is shown.
 */
import { History, RefreshCw } from 'lucide-react';
import { Fragment, useEffect, useEffectEvent, useState, useSyncExternalStore, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { IconButton } from '../../kit/controls/button.tsx';
import { WorkbenchItemGlyph } from '../tabs/workbench-item-glyph.tsx';
import type { WorkbenchHistory, WorkbenchItemContribution } from '../workbench-item.ts';
import type { AuxiliaryWorkbenchStore } from '../workbench-store.ts';
import './workbench-launcher.css';

interface WorkbenchLauncherProps {
  readonly store: AuxiliaryWorkbenchStore;
  /** Null while the workbench has no tab at all. */
  readonly itemId: string | null;
}

/** What can be begun here, or gone on with. The new tab takes the place of the launcher's. */
export function WorkbenchLauncher({ store, itemId }: WorkbenchLauncherProps): ReactNode {
  const { t } = useLocalization();
  // The subscription also redraws the launcher when the store changes, so canCreate below is asked
  // afresh.
  const { items } = useSyncExternalStore(store.subscribe, store.getSnapshot);
  // The kind is kept beside the history because store.create needs both the kind and the recipe
  // when something is opened from the browser.
  const [browsed, setBrowsed] = useState<{
    readonly kind: string;
    readonly history: WorkbenchHistory;
  } | null>(null);
  const title = t(browsed?.history.title ?? 'workspace.workbench.newTab');
  const iconKey = browsed ? 'history' : null;
  // An effect event reads the latest store, itemId and iconKey without making them dependencies.
  // The effect runs on mount and when the title differs, as when a history is opened or left, or
  // the language changes.
  const report = useEffectEvent(() => {
    if (itemId !== null)
      store.itemContext(itemId)?.updateSnapshot({ title, iconKey, status: 'idle', running: false });
  });
  // oxlint-disable-next-line react/exhaustive-effect-dependencies -- this is what it reports
  useEffect(() => report(), [title]);

  // This return has to stay below the hooks, which React needs in the same order on every render.
  if (browsed) {
    const { kind, history } = browsed;
    // Items without a resourceId give an empty array, which flatMap drops, so openIds holds real
    // ids only.
    return history.renderBrowser({
      project: store.context,
      openIds: [...items.values()].flatMap(({ snapshot }) => snapshot.resourceId ?? []),
      onOpen: (recipeId, target) => store.create(kind, recipeId, { launcherId: itemId, target }),
      onBack: () => setBrowsed(null),
    });
  }
  return (
    <div className="desktop-workbench-launcher" data-mv-scrollbar="panel">
      {store.contributions.map((contribution) => (
        <LauncherSection
          key={contribution.kind}
          contribution={contribution}
          canCreate={store.canCreate(contribution.kind)}
          onChoose={(recipeId) => store.create(contribution.kind, recipeId, { launcherId: itemId })}
          onBrowse={(history) => setBrowsed({ kind: contribution.kind, history })}
        />
      ))}
      {store.contributions.map(({ kind, renderSetup }) => (
        <Fragment key={kind}>{renderSetup?.()}</Fragment>
      ))}
    </div>
  );
}

interface LauncherSectionProps {
  readonly contribution: WorkbenchItemContribution;
  readonly canCreate: boolean;
  readonly onChoose: (recipeId: string) => void;
  readonly onBrowse: (history: WorkbenchHistory) => void;
}

function LauncherSection({ contribution, canCreate, onChoose, onBrowse }: LauncherSectionProps): ReactNode {
  const { t } = useLocalization();
  const { kind, launcherTitle, refresh, history } = contribution;
  const recipes = useSyncExternalStore(contribution.recipes.subscribe, contribution.recipes.getSnapshot);
  // Without recipes the refresh and history buttons are left out too. The subscription above
  // stays, so the section appears once recipes arrive.
  if (recipes.length === 0) return null;
  // The reason in unavailable disables a recipe and takes the place of its detail. When canCreate
  // is false, the recipes and the history are all disabled under one message.
  return (
    <section aria-label={t(launcherTitle)}>
      <header>
        <h2>{t(launcherTitle)}</h2>
        {refresh && (
          <IconButton
            label={t(refresh.label)}
            icon={<RefreshCw size={13} strokeWidth={1.75} aria-hidden />}
            onClick={refresh.run}
          />
        )}
      </header>
      {!canCreate && <p>{t('common.failure.tooManyTabs')}</p>}
      {recipes.map(({ id, label, detail, description, iconKey = null, unavailable }) => (
        <button
          key={id}
          type="button"
          title={description}
          disabled={!canCreate || unavailable !== undefined}
          onClick={() => onChoose(id)}
        >
          <WorkbenchItemGlyph kind={kind} snapshot={{ iconKey, status: 'idle', running: false }} />
          <span>{label}</span>
          {(unavailable ?? detail) !== undefined && <small>{unavailable ?? detail}</small>}
        </button>
      ))}
      {history && (
        <button type="button" disabled={!canCreate} onClick={() => onBrowse(history)}>
          <History size={16} strokeWidth={1.75} aria-hidden />
          <span>{t(history.title)}</span>
        </button>
      )}
    </section>
  );
}
