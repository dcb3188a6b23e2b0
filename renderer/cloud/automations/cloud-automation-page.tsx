/*
 * Switches between four views of a project's automations: the list, the catalog of templates, the
 * creation of a new one and the detail of a single one. One state value, `shown`, says which is
 * wanted, and the branches below test it in turn; a view whose condition fails falls through to
 * the list at the end. The list of rows and the provider specs are asked for once here and handed
 * down, so the views share the same answers. Callbacks that may come late go through `goOn`, while
 * direct clicks set the state at once.
 */
import { ExternalLink, Plus } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button, IconButton } from '#ui/kit/controls/button.tsx';
import { useCloud, useCloudAnswer } from '../answers/cloud.ts';
import type { CloudProjectPageProps } from '../dialog/cloud-page-props.ts';
import { CloudAnswered, CloudPage } from '../dialog/cloud-page.tsx';
import { AutomationConnectionDetail } from './automation-connection-detail.tsx';
import { AutomationCreation } from './automation-creation.tsx';
import { listCloudAutomationProviderSpecs, type AutomationProvider } from './automation-questions.ts';
import { listCloudAutomations } from './automation-rows.ts';
import { AutomationTable } from './automation-table.tsx';
import { AutomationCatalog } from './automation-template-card.tsx';
import './cloud-automation-page.css';

type Shown =
  | { readonly kind: 'catalog' }
  | {
      readonly kind: 'all';
      /** The one that was shown is no longer there. */
      readonly isOneGone?: boolean;
    }
  | { readonly kind: 'new'; readonly provider: AutomationProvider }
  | { readonly kind: 'one'; readonly id: string };

/**
 * One shared object, because `goOn` compares states by identity: setting `ALL` while it is already
 * shown leaves the state the same, where a fresh literal would count as a move.
 */
const ALL: Shown = { kind: 'all' };

/** What copies data of other services into the project, and how to add more. */
export function CloudAutomationPage({ projectId, may }: CloudProjectPageProps): ReactNode {
  const { t } = useLocalization();
  const { openCloudWebPage } = useCloud();
  // Both questions stand before the early returns below, since React needs the same hooks in the
  // same order on each render.
  const rows = useCloudAnswer(listCloudAutomations(projectId));
  const providers = useCloudAnswer(listCloudAutomationProviderSpecs());
  const [shown, setShown] = useState<Shown>(ALL);
  /** The one that the user deletes: nobody needs to tell them that it is gone. */
  const [unwantedId, setUnwantedId] = useState<string | null>(null);
  /** From here only: what takes a while may end when the user is elsewhere. */
  const goOn = (next: Shown) => setShown((now) => (now === shown ? next : now));
  const canChange = may('access_surface.manage');
  const choose = (provider: AutomationProvider) => setShown({ kind: 'new', provider });

  // The row is looked up anew on each render, so the detail follows the latest answer. Without any
  // answer yet, the wanted id is kept and the list page shows instead. If an answer lacks the id,
  // the state is set during rendering; React then renders again at once, and as the kind is now
  // `all`, this doesn't repeat.
  if (shown.kind === 'one') {
    const row = rows.value?.find(({ id }) => id === shown.id);
    if (row) {
      const detail = { projectId, row, rows, providers, canChange };
      return (
        <AutomationConnectionDetail
          key={row.id}
          {...detail}
          onDelete={() => setUnwantedId(row.id)}
          onBack={() => goOn(ALL)}
        />
      );
    }
    // An answer from before a new one was made doesn't know it yet.
    if (rows.value) setShown({ kind: 'all', isOneGone: unwantedId !== shown.id && rows.failure === null });
  }
  // Whoever loses the right to change things while creating lands on the list.
  if (shown.kind === 'new' && canChange) {
    return (
      <AutomationCreation
        projectId={projectId}
        provider={shown.provider}
        onBack={() => setShown({ kind: 'catalog' })}
        onCreated={(id) => goOn(id === '' ? ALL : { kind: 'one', id })}
      />
    );
  }
  // With no rows, the list page shows the catalog itself, so a second page for it would be
  // redundant. While the count is unknown, `undefined !== 0` holds and the catalog stays; at 0 the
  // code falls through.
  if (shown.kind === 'catalog' && canChange && rows.value?.length !== 0) {
    return (
      <CloudPage
        key="catalog"
        title={t('automation.create.title')}
        detail={t('automation.page.detail')}
        answers={[providers]}
        onBack={() => setShown(ALL)}
      >
        <AutomationCatalog providers={providers} onChoose={choose} />
      </CloudPage>
    );
  }
  // The fallback for all that was not returned above. Its key differs from that of the catalog, so
  // React mounts a new page instead of reusing the other one's state.
  return (
    <CloudPage
      key="all"
      title={t('cloud.route.automation.label')}
      detail={t('automation.page.detail')}
      answers={[rows, providers]}
      actions={
        <>
          {canChange && Boolean(rows.value?.length) && (
            <Button
              leadingIcon={<Plus size={14} strokeWidth={1.75} aria-hidden />}
              onClick={() => setShown({ kind: 'catalog' })}
            >
              {t('automation.create.title')}
            </Button>
          )}
          <IconButton
            label={t('cloud.common.openWeb')}
            icon={<ExternalLink size={15} strokeWidth={1.75} aria-hidden />}
            onClick={() => openCloudWebPage('automation', projectId)}
          />
        </>
      }
    >
      {shown.kind === 'all' && shown.isOneGone && (
        <p className="automation-error" role="alert">
          {t('automation.page.gone')}
        </p>
      )}
      <CloudAnswered
        answer={rows}
        label={t('cloud.loading.automation')}
        empty={
          canChange ? (
            <AutomationCatalog providers={providers} onChoose={choose} />
          ) : (
            <p className="automation-note">{t('automation.page.none')}</p>
          )
        }
      >
        {(all) => (
          <AutomationTable
            rows={all}
            providers={providers.value}
            onOpenRow={(id) => setShown({ kind: 'one', id })}
          />
        )}
      </CloudAnswered>
    </CloudPage>
  );
}
