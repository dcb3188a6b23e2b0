import { useSyncExternalStore, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { WorkbenchItemGlyph } from '../tabs/workbench-item-glyph.tsx';
import type { WorkbenchItemContribution } from '../workbench-item.ts';
import type { AuxiliaryWorkbenchStore } from '../workbench-store.ts';
import './workbench-launcher.css';

interface WorkbenchLauncherProps {
  readonly store: AuxiliaryWorkbenchStore;
  /** Null while the workbench has no tab at all. */
  readonly itemId: string | null;
}

/** What can be begun here. The new tab takes the place of the launcher's. */
export function WorkbenchLauncher({ store, itemId }: WorkbenchLauncherProps): ReactNode {
  return (
    <div className="desktop-workbench-launcher" data-mv-scrollbar="panel">
      {store.contributions.map((contribution) => (
        <LauncherSection
          key={contribution.kind}
          store={store}
          contribution={contribution}
          onChoose={(recipeId) =>
            store.create(contribution.kind, recipeId, itemId === null ? {} : { launcherId: itemId })
          }
        />
      ))}
    </div>
  );
}

interface LauncherSectionProps {
  readonly store: AuxiliaryWorkbenchStore;
  readonly contribution: WorkbenchItemContribution;
  readonly onChoose: (recipeId: string) => void;
}

function LauncherSection({ store, contribution, onChoose }: LauncherSectionProps): ReactNode {
  const { t } = useLocalization();
  useSyncExternalStore(store.subscribe, store.getSnapshot);
  const { kind, launcherTitle } = contribution;
  const recipes = useSyncExternalStore(contribution.recipes.subscribe, contribution.recipes.getSnapshot);
  const canCreate = store.canCreate(kind);
  if (recipes.length === 0) return null;
  return (
    <section aria-label={t(launcherTitle)}>
      <h3>{t(launcherTitle)}</h3>
      {recipes.map(({ id, label, detail, iconKey = null, unavailable }) => (
        <button
          key={id}
          type="button"
          disabled={!canCreate || unavailable !== undefined}
          onClick={() => onChoose(id)}
        >
          <WorkbenchItemGlyph kind={kind} snapshot={{ iconKey, status: 'idle', running: false }} />
          <span>{label}</span>
          {(unavailable ?? detail) !== undefined && <small>{unavailable ?? detail}</small>}
        </button>
      ))}
    </section>
  );
}
