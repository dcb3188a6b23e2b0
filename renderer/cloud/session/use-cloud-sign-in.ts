import { useEffect, useState } from 'react';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DesktopWith } from '#shared/has-service.ts';
import type { CloudAccountState } from './cloud-account-store.ts';

interface Progress {
  readonly busy: 'signin' | 'signout' | null;
  readonly error: string | null;
  readonly notice: string | null;
}

const IDLE: Progress = { busy: null, error: null, notice: null };
/**
 * The button rests this long, so that a double click opens one browser page only, and one on "Sign out", in whose place
 * it comes, none. A later click opens the page once more.
 */
const SIGN_IN_REST_MS = 1200;

/** Signs in and out, and tells how that goes. */
export function useCloudSignIn(
  desktop: DesktopWith<'cloud-account'>,
  { session, failure, apiBase }: CloudAccountState,
) {
  const { t } = useLocalization();
  const [{ busy, error, notice }, setProgress] = useState(IDLE);
  const generation = session?.session_generation;
  const [lastGeneration, setLastGeneration] = useState(generation);
  if (generation !== lastGeneration) {
    setLastGeneration(generation);
    if (generation !== undefined && busy !== 'signout') setProgress(IDLE);
  }
  useEffect(
    () => desktop.onCloudAuthError((reason) => setProgress({ ...IDLE, error: explainFailure(reason, t) })),
    [desktop, t],
  );

  async function signIn(): Promise<void> {
    if (apiBase === null) return;
    setProgress({ ...IDLE, busy: 'signin' });
    // The keyring was locked. Once it is open, whoever is signed in need not do so again.
    if (failure && (await desktop.restoreCloudSession({ apiBaseUrl: apiBase }).catch(() => null))) return;
    const result = await desktop.startCloudOAuth({ apiBaseUrl: apiBase }).then(
      () => ({ notice: t('settings.account.message.finishInBrowser') }),
      (reason: unknown) => ({ error: explainFailure(reason, t) || t('settings.account.error.signInStart') }),
    );
    setProgress((now) => (now.busy === 'signin' ? { ...now, ...result } : now));
    rest();
  }

  function rest(): void {
    setTimeout(
      () => setProgress((now) => (now.busy === 'signin' ? { ...now, busy: null } : now)),
      SIGN_IN_REST_MS,
    );
  }

  async function signOut(): Promise<void> {
    setProgress({ ...IDLE, busy: 'signout' });
    try {
      await desktop.clearCloudSession();
      setProgress({ ...IDLE, busy: 'signin', notice: t('settings.account.message.signedOut') });
      rest();
    } catch (reason) {
      setProgress({ ...IDLE, error: explainFailure(reason, t) || t('settings.account.error.signOut') });
    }
  }

  const unread = failure && notice === null ? explainFailure(failure, t) : null;
  return { busy, error: error ?? unread, notice, signIn, signOut };
}
