/*
 * Offers the providers that a new automation can copy from, as cards that report the chosen
 * provider to the caller. The catalogue is built inside CloudAnswered from the answered providers.
 * A card whose provider needs an account then asks for the status of that account itself, and the
 * answer becomes the short readiness line at its bottom. That line only informs: the card can be
 * pressed whatever it says.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import { useCloudAnswer, type AskedAnswer } from '../answers/cloud.ts';
import { CloudAnswered } from '../dialog/cloud-page.tsx';
import {
  mergeAutomationProviderCatalog,
  needsAutomationAccount,
  type AutomationTemplateId,
} from './automation-catalog.ts';
import { AutomationProviderIcon } from './automation-provider-icon.tsx';
import { getCloudAutomationOauthStatus, type AutomationProvider } from './automation-questions.ts';

interface AutomationCatalogProps {
  readonly providers: AskedAnswer<readonly AutomationProvider[]>;
  readonly onChoose: (provider: AutomationProvider) => void;
}

/** Where a new automation can copy from. */
export function AutomationCatalog({ providers, onChoose }: AutomationCatalogProps): ReactNode {
  const { t } = useLocalization();
  return (
    <CloudAnswered answer={providers} label={t('automation.page.loadingSources')}>
      {(specs) => {
        const templates = mergeAutomationProviderCatalog(specs);
        // Judged after the merge, because the cards are drawn from the merged list and not from
        // `specs`.
        if (templates.length === 0)
          return <p className="automation-note">{t('automation.page.noSources')}</p>;
        return (
          <ul className="automation-catalog">
            {templates.map(({ provider, template }) => (
              <li key={provider.provider}>
                <AutomationTemplateCard
                  provider={provider}
                  template={template}
                  onAdd={() => onChoose(provider)}
                />
              </li>
            ))}
          </ul>
        );
      }}
    </CloudAnswered>
  );
}

interface AutomationTemplateCardProps {
  readonly provider: AutomationProvider;
  /**
   * Null selects the generic description.
   */
  readonly template: AutomationTemplateId | null;
  readonly onAdd: () => void;
}

function AutomationTemplateCard({ provider, template, onAdd }: AutomationTemplateCardProps): ReactNode {
  const { t } = useLocalization();
  const needsAccount = needsAutomationAccount(provider);
  // React needs the same hooks in each render, so the hook is called with null rather than skipped
  // when no account is needed.
  const status = useCloudAnswer(needsAccount ? getCloudAutomationOauthStatus(provider.provider) : null);
  return (
    <button type="button" onClick={onAdd}>
      <AutomationProviderIcon provider={provider.provider} iconUrl={provider.icon_url} />
      <strong dir="auto">{provider.display_name}</strong>
      <span>{t(`automation.template.${template ?? 'generic'}`)}</span>
      <small>{describeAutomationConnectionReadiness(provider, status, t)}</small>
    </button>
  );
}

/** What must be done before it can copy. Empty while nobody knows. */
function describeAutomationConnectionReadiness(
  provider: AutomationProvider,
  { value, failure }: AskedAnswer<{ readonly account: { readonly workspaceName: string } | null }>,
  t: MessageFormatter,
): string {
  if (provider.auth === 'none') return t('automation.connection.ready');
  // The provider wants some kind of authorization, but not through an account, so the account
  // status below has no bearing on it.
  if (!needsAutomationAccount(provider)) return t('automation.connection.configurationRequired');
  // An account whose workspace has no name still counts as connected.
  if (value?.account) return value.account.workspaceName || t('automation.connection.connected');
  // An answer with a null account is a definite no, unlike a missing answer.
  if (value) return t('automation.connection.required');
  // Without a value, a failure is told apart from an answer that is still awaited, which leaves
  // the line empty.
  return failure ? t('automation.connection.statusUnavailableShort') : '';
}
