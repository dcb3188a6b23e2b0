/*
 * Shows the step between choosing a provider and having an account there. While the status is
 * unknown it renders a loading state or a failure with a retry; after that it offers a button that
 * fetches an authorization address and opens it in the browser. The browser reports nothing back
 * here, so an opened page switches on repeated refreshes of the status that the caller handed in.
 * The caller takes this component away once that status names an account.
 */
import { useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import { InlineLoading } from '#ui/kit/controls/loading-indicator.tsx';
import { useCloud, type AskedAnswer } from '../answers/cloud.ts';
import { useCloudChange } from '../answers/use-cloud-change.ts';
import { CloudLoadingState } from '../dialog/cloud-page.tsx';
import {
  getCloudAutomationOauthAuthorizeUrl,
  type AutomationProvider,
  type getCloudAutomationOauthStatus,
} from './automation-questions.ts';
import { explainAutomationFailure } from './automation-texts.ts';
import { useRepeatedRefresh } from './use-repeated-refresh.ts';

/**
 * Taken from what the question's `ask` resolves to, so the type follows the request without being
 * declared twice.
 */
type OauthStatus = Awaited<ReturnType<ReturnType<typeof getCloudAutomationOauthStatus>['ask']>>;

interface AutomationAuthorizationStateProps {
  readonly provider: AutomationProvider;
  /** Whether an account is connected. Once one is, there is nothing to show here. */
  readonly status: AskedAnswer<OauthStatus>;
}

/** Leads through the browser to an account of the provider. */
export function AutomationAuthorizationState({
  provider,
  status,
}: AutomationAuthorizationStateProps): ReactNode {
  const { t } = useLocalization();
  const { desktop } = useCloud();
  const { waits, failure, run } = useCloudChange();
  const [isOpened, setIsOpened] = useState(false);
  const name = provider.display_name;
  // Isolated for sentences in either writing direction; `explainAutomationFailure` gets the bare
  // name instead.
  const shownName = { provider: bidiIsolate(name) };
  useRepeatedRefresh(isOpened, status.refresh);

  async function connect(): Promise<void> {
    // Fetching the address and opening it count as one change, so a rejection of either ends up in
    // `failure` and makes `run` return false.
    const isMade = await run(async (request) => {
      await desktop.openExternalUrl(await getCloudAutomationOauthAuthorizeUrl(request, provider.provider));
    });
    // A failed attempt also ends the waiting: the refreshes stop and the button reads as a first
    // try again.
    setIsOpened(isMade);
  }

  if (status.value === null) {
    // A null value without a failure means that no answer has come yet. A failure is shown only
    // while nothing is known.
    if (!status.failure)
      return <CloudLoadingState label={t('automation.connection.checkingProvider', shownName)} />;
    return (
      <div className="cloud-failure" role="alert" dir="auto">
        <span>{explainAutomationFailure(status.failure, name, t)}</span>
        <Button isCompact disabled={status.loading} onClick={status.refresh}>
          {t('cloud.common.tryAgain')}
        </Button>
      </div>
    );
  }
  return (
    <div className="automation-account">
      <h3>{t('automation.connection.connectAccount', shownName)}</h3>
      <p>{t('automation.connection.finishInBrowser')}</p>
      {failure && (
        <p role="alert" dir="auto">
          {explainAutomationFailure(failure, name, t)}
        </p>
      )}
      <footer>
        <Button tone={isOpened ? 'neutral' : 'primary'} disabled={waits} onClick={() => void connect()}>
          {t(isOpened ? 'cloud.auth.openBrowserAgain' : 'automation.connection.connect')}
        </Button>
        {isOpened && <InlineLoading label={t('automation.connection.waiting')} />}
      </footer>
    </div>
  );
}
