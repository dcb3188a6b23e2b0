/*
 * Offers to sign in, together with a note on what an account is good for. It has an account store
 * of its own, whose state decides between nothing, a note for those signed in, and a note with the
 * button.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DesktopWith } from '#shared/has-service.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { useMadeFor } from '#ui/kit/hooks/use-made-for.ts';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import { createCloudAccountStore } from './cloud-account-store.ts';
import './cloud-sign-in-button.css';
import { useCloudSignIn } from './use-cloud-sign-in.ts';

interface CloudSignInButtonProps {
  readonly desktop: DesktopWith<'cloud-account'>;
  /** What an account is good for here. */
  readonly reason: string;
  /** For those who have one, and what they wait for. */
  readonly signedIn: string;
}

export function CloudSignInButton({ desktop, reason, signedIn }: CloudSignInButtonProps): ReactNode {
  // Tied to the desktop: a store made on each render would start again as restoring.
  const account = useMadeFor([desktop], () => createCloudAccountStore(desktop));
  const state = useStoreState(account);
  const { busy, error, notice, signIn } = useCloudSignIn(desktop, state);
  const { t } = useLocalization();
  // Nothing is known yet, and a button would flash up before somebody who is signed in.
  if (state.isRestoring) return null;
  if (state.session) {
    return (
      <small className="cloud-sign-in-note" role="status">
        {signedIn}
      </small>
    );
  }
  // An error replaces the notice, and either replaces the reason, so one line of text is enough.
  return (
    <>
      <small className="cloud-sign-in-note" role={error === null ? 'status' : 'alert'}>
        {error ?? notice ?? reason}
      </small>
      <Button disabled={busy !== null || state.apiBase === null} onClick={() => void signIn()}>
        {t('cloud.auth.signIn')}
      </Button>
    </>
  );
}
