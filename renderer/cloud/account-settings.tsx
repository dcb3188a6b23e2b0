/*
 * Shows the state of the cloud account and lets one sign in through the browser or sign out. The
 * session itself comes from the account port; the section keeps only the progress of its own two
 * actions, with one message at a time. Signing in doesn't end here: the started promise merely
 * leads to a notice, and the session arrives later as a new prop, which clears that notice. Errors
 * of the sign-in that happen in between come through a subscription.
 */
import { LogOut } from 'lucide-react';
import { useEffect, useState, type ReactNode } from 'react';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { CloudPublicSession } from '#shared/cloud/cloud-session.ts';
import type { Unsubscribe } from '#shared/unsubscribe.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { joinClassNames } from '#ui/kit/controls/class-names.ts';
import { StatusBadge } from '#ui/kit/controls/status-badge.tsx';
import { DesktopSettingsValueRow, SettingsPage, SettingsRow } from '../settings/settings-parts.tsx';

/** What the page needs of the cloud client. */
export interface CloudAccountPort {
  readonly cloudSession: CloudPublicSession | null;
  /** True while the stored session is being read. */
  readonly cloudSessionRestoring: boolean;
  /**
   * The service the app is set to now. The session may belong to another one, which
   * `cloudSessionMatchesApiBase` tells.
   */
  readonly cloudApiBaseUrl: string;
  readonly cloudSessionMatchesApiBase: (session: CloudPublicSession, apiBaseUrl: string) => boolean;
  readonly isCloudBrowserSignInAvailable: () => boolean;
  /**
   * Resolves once the sign-in has been started, not when the person is signed in.
   */
  readonly startCloudBrowserSignIn: (apiBaseUrl: string) => Promise<unknown>;
  readonly signOutCloudSession: () => Promise<unknown>;
  /**
   * The section subscribes again whenever this function changes identity, so it should be a stable
   * one.
   */
  readonly subscribeCloudAuthErrors: (listener: (message: string) => void) => Unsubscribe;
  /**
   * Takes nothing but null: this page reports the end of a session, never a new one.
   */
  readonly onCloudSessionChange: (session: null) => void;
}

interface Progress {
  readonly busy: 'signin' | 'signout' | null;
  readonly error: string | null;
  readonly notice: string | null;
}

/**
 * Each new progress is spread from this, which clears the old message. Error and notice are thus
 * not set together.
 */
const IDLE: Progress = { busy: null, error: null, notice: null };
/** The button stays disabled this long, so that a double click opens one browser page only. */
const SIGN_IN_REST_MS = 1200;

export function AccountSettingsSection({ account }: { readonly account: CloudAccountPort }): ReactNode {
  const { cloudSession: session, cloudSessionRestoring: restoring, cloudApiBaseUrl: service } = account;
  const { subscribeCloudAuthErrors } = account;
  const { t } = useLocalization();
  const [{ busy, error, notice }, setProgress] = useState(IDLE);
  const [lastSession, setLastSession] = useState(session);
  // Adjusts state during rendering, which React answers by rendering again at once; storing the
  // session first is what ends the repetition. Only a session that is present resets the progress.
  // When it becomes null, the "signed out" notice has to survive.
  if (session !== lastSession) {
    setLastSession(session);
    if (session) setProgress(IDLE);
  }
  // A reported error replaces the whole progress, including `busy`, so the sign-in button can be
  // used again right away.
  useEffect(
    () => subscribeCloudAuthErrors((message) => setProgress({ ...IDLE, error: message })),
    [subscribeCloudAuthErrors],
  );

  async function signIn(): Promise<void> {
    setProgress({ ...IDLE, busy: 'signin' });
    // Both outcomes become a piece of `Progress`, so a rejection needs no catch. An empty
    // explanation falls back to the general text, hence `||`.
    const result = await account.startCloudBrowserSignIn(service).then(
      () => ({ notice: t('settings.account.message.finishInBrowser') }),
      (reason: unknown) => ({ error: explainFailure(reason, t) || t('settings.account.error.signInStart') }),
    );
    // While the browser was being opened, an error or a new session may have reset the progress.
    // `busy` is then no longer `signin`, and this late result must not overwrite the newer state.
    setProgress((now) => (now.busy === 'signin' ? { ...now, ...result } : now));
    // The rest starts after the browser start has settled, so the button is disabled for that time
    // plus 1200 ms. Just `busy` is cleared, and the message stays.
    setTimeout(
      () => setProgress((now) => (now.busy === 'signin' ? { ...now, busy: null } : now)),
      SIGN_IN_REST_MS,
    );
  }

  async function signOut(): Promise<void> {
    setProgress({ ...IDLE, busy: 'signout' });
    try {
      await account.signOutCloudSession();
      // Told only after the sign-out has succeeded. If it fails, the session stays in place and
      // the error appears beside it.
      account.onCloudSessionChange(null);
      setProgress({ ...IDLE, notice: t('settings.account.message.signedOut') });
    } catch (reason) {
      setProgress({ ...IDLE, error: explainFailure(reason, t) || t('settings.account.error.signOut') });
    }
  }

  // Without a session there is nothing to differ, so signing in is offered. With a session of
  // another service, both addresses are shown and signing in is hidden until that session is
  // signed out.
  const isSameService = !session || account.cloudSessionMatchesApiBase(session, service);
  const isSignedIn = session && !restoring && session.status !== 'signing-out' && busy !== 'signout';
  return (
    <SettingsPage
      title={t('settings.account.title')}
      detail={t('settings.account.detail')}
      className="desktop-account-settings-section"
    >
      <DesktopSettingsValueRow
        label={t('settings.account.statusLabel')}
        value={t(`settings.account.status.${restoring ? 'restoring' : statusOf(session)}`)}
        {...(session && { tone: 'success' })}
        action={
          !isSameService && <StatusBadge tone="warning">{t('settings.account.differentService')}</StatusBadge>
        }
      />
      <DesktopSettingsValueRow
        label={t('settings.account.email')}
        value={session?.user_email ?? t('settings.account.notSignedIn')}
      />
      {!isSameService && (
        <>
          <DesktopSettingsValueRow
            label={t('settings.account.desktopService')}
            value={service}
            title={service}
            monospace
          />
          <DesktopSettingsValueRow
            label={t('settings.account.sessionService')}
            value={session.api_base_url ?? t('settings.account.none')}
            title={session.api_base_url ?? ''}
            monospace
          />
        </>
      )}
      {session && (
        <SettingsRow label={t('settings.account.authentication')}>
          <Button
            tone="danger"
            disabled={busy === 'signout' || restoring}
            leadingIcon={<LogOut size={14} strokeWidth={1.75} aria-hidden />}
            onClick={() => void signOut()}
          >
            {t(busy === 'signout' ? 'settings.account.signingOut' : 'settings.account.signOut')}
          </Button>
        </SettingsRow>
      )}
      {isSameService && !isSignedIn && (
        <SettingsRow label={t('settings.account.authentication')}>
          <Button
            tone="primary"
            disabled={busy !== null || restoring || !account.isCloudBrowserSignInAvailable()}
            onClick={() => void signIn()}
          >
            {t('cloud.auth.signIn')}
          </Button>
        </SettingsRow>
      )}
      {(error ?? notice) !== null && (
        <p
          className={joinClassNames(
            'desktop-utility-empty desktop-settings-account-feedback',
            error === null ? 'success' : 'danger',
          )}
          role={error === null ? 'status' : 'alert'}
        >
          {error ?? notice}
        </p>
      )}
    </SettingsPage>
  );
}

/**
 * Gives the last part of a `settings.account.status` text key, so a new result needs a text as
 * well. Restoring is handled by the caller, before this is asked. A status not named here counts
 * as signed in.
 */
function statusOf(session: CloudPublicSession | null) {
  if (!session) return 'signedOut';
  if (session.status === 'offline-authenticated') return 'offline';
  if (session.status === 'signing-out') return 'signingOut';
  return session.status === 'refreshing' ? 'refreshing' : 'signedIn';
}
