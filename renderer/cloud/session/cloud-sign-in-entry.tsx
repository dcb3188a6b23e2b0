/*
 * Fills the landing page of a cloud route with a way to sign in through the browser. The route
 * supplies the title and the description. Waiting for the browser replaces both, and an account
 * with another service replaces the description only. The button starts the sign-in through
 * useCloudSignIn, and its outcome comes back through the account store.
 */
import type { ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { formatCloudApiHost } from '#shared/cloud/cloud-address.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import { useCloud } from '../answers/cloud.ts';
import { CLOUD_ACTIVATIONS } from '../dialog/cloud-activation.tsx';
import { CloudLanding } from '../dialog/cloud-landing.tsx';
import type { CloudRouteId } from '../dialog/cloud-page-props.ts';
import { useCloudSignIn } from './use-cloud-sign-in.ts';

/** Leads from any page of the cloud through the browser and back. */
export function CloudSignInEntry({ routeId }: { readonly routeId: CloudRouteId }): ReactNode {
  const { t } = useLocalization();
  const { desktop, account } = useCloud();
  const state = useStoreState(account);
  const { busy, error, signIn } = useCloudSignIn(desktop, state);
  const { session, apiBase, status } = state;
  // Read from the account status and not from busy, which ends after a short rest while the
  // browser page may still be open. After an error the page offers the first step again.
  const isInBrowser = status === 'signing-in' && error === null;
  // Any session counts as one with another service here; the addresses are shown but not compared.
  const other = session && {
    account: bidiIsolate(session.user_email),
    other: formatCloudApiHost(session.api_base_url),
    host: formatCloudApiHost(apiBase),
  };
  // A route may have no entry, and then the general texts are used.
  const page = CLOUD_ACTIVATIONS[routeId];
  return (
    <CloudLanding
      routeId={routeId}
      title={t(isInBrowser ? 'cloud.auth.finishInBrowser' : (page?.titleId ?? 'cloud.auth.signInToCloud'))}
      detail={
        isInBrowser
          ? t('cloud.auth.finishDetail')
          : other
            ? t('cloud.auth.otherService', other)
            : t(page?.descriptionId ?? 'cloud.auth.signInDetail')
      }
    >
      <Button
        tone={isInBrowser ? 'neutral' : 'primary'}
        disabled={busy !== null || apiBase === null}
        onClick={() => void signIn()}
      >
        {t(isInBrowser ? 'cloud.auth.openBrowserAgain' : 'cloud.auth.signInWithBrowser')}
      </Button>
      {error !== null ? (
        <small role="alert" dir="auto">
          {error}
        </small>
      ) : (
        !isInBrowser && <small>{t('cloud.auth.terms')}</small>
      )}
    </CloudLanding>
  );
}
