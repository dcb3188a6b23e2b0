/*
 * Draws the settings page for the cloud account: its status, its email, both service addresses
 * when they differ, and the buttons to sign in and out. The rows read the state of the account
 * store that is passed in, and useCloudSignIn turns the same state into the two actions and their
 * progress. Neither action changes a session here: a new one arrives through the store, which
 * renders the page again. Until then, busy and the messages of the hook decide what can be pressed
 * and what the user is told.
 */
import { LogOut } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { CloudPublicSession } from '#shared/cloud/cloud-session.ts';
import type { DesktopWith } from '#shared/has-service.ts';
import type { StateSource } from '#ui/core/state-store.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { joinClassNames } from '#ui/kit/controls/class-names.ts';
import { StatusBadge } from '#ui/kit/controls/status-badge.tsx';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import type { CloudAccountState } from './cloud-account-store.ts';
import { useCloudSignIn } from './use-cloud-sign-in.ts';
import { DesktopSettingsValueRow, SettingsPage, SettingsRow } from '../../settings/settings-parts.tsx';

interface AccountSettingsSectionProps {
  readonly desktop: DesktopWith<'cloud-account'>;
  /**
   * A source and not a state: the section reads it through a hook of its own, so the caller need
   * not pass each change down.
   */
  readonly account: StateSource<CloudAccountState>;
}

/**
 * A session with another service gets both addresses and the button to sign out, but none to sign
 * in, so the user has to leave that account first. Under the buttons an error goes before a
 * notice, and it alone has the role of an alert.
 */
export function AccountSettingsSection({ desktop, account }: AccountSettingsSectionProps): ReactNode {
  const state = useStoreState(account);
  const { session, status, isRestoring, apiBase } = state;
  const { busy, error, notice, signIn, signOut } = useCloudSignIn(desktop, state);
  const { t } = useLocalization();
  // Without a session there is nothing that could differ. With one, the two addresses must match
  // exactly as strings.
  const isSameService = !session || session.api_base_url === apiBase;
  // False as soon as signing out begins, though the session is still there. With busy at 'signout'
  // both rows are therefore drawn, and both buttons are disabled until the hook is done.
  const isSignedIn = session && !isRestoring && status !== 'signing-out' && busy !== 'signout';
  return (
    <SettingsPage
      title={t('settings.account.title')}
      detail={t('settings.account.detail')}
      className="desktop-account-settings-section"
    >
      <DesktopSettingsValueRow
        label={t('settings.account.statusLabel')}
        value={t(`settings.account.status.${isRestoring ? 'restoring' : statusOf(session)}`)}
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
            value={apiBase ?? ''}
            title={apiBase ?? ''}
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
            disabled={busy === 'signout' || isRestoring}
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
            disabled={busy !== null || isRestoring || apiBase === null}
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
 * Gives the last part of a translation key, so each value returned here needs a text under
 * settings.account.status. The order matters little, but the end does: a status without a case of
 * its own, such as 'authenticated', reads as 'signedIn'.
 */
function statusOf(session: CloudPublicSession | null) {
  if (!session) return 'signedOut';
  if (session.status === 'offline-authenticated') return 'offline';
  if (session.status === 'signing-out') return 'signingOut';
  return session.status === 'refreshing' || session.status === 'restoring' ? session.status : 'signedIn';
}
