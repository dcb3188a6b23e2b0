/*
 * Explains why the cloud project of a folder cannot be shown and offers the ways out that suit the
 * obstacle. The status of the context picks icon, title and text, and decides which buttons
 * appear: trying again and the git settings are there for each obstacle, another account only
 * where access depends on who is signed in. Leaving the account goes through a question of its
 * own, which ends the session by way of the desktop.
 */
import { Lock, TriangleAlert, WifiOff } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import { ConfirmDialog } from '#ui/kit/overlays/confirm-dialog.tsx';
import { explainCloudFailure } from '../answers/cloud-texts.ts';
import { useCloud } from '../answers/cloud.ts';
import { CloudLanding } from '../dialog/cloud-landing.tsx';
import type { CloudPageProps } from '../dialog/cloud-page-props.ts';
import { RemoveCloudRemote } from '../project-settings/remove-cloud-remote.tsx';
import type { CloudObstacle, CloudProjectContext } from './cloud-project-context.ts';

interface CloudRecoveryProps {
  readonly page: CloudPageProps;
  /**
   * Extracts the variants with an obstacle, so a resolved, resolving or local context cannot be
   * passed, and each status here needs a text under `cloud.recovery`.
   */
  readonly context: Extract<CloudProjectContext, { readonly status: CloudObstacle }>;
  /** Names the project that the remote leads to. */
  readonly remoteLabel: string | null;
  readonly isLoading: boolean;
  readonly onRetry: () => void;
  readonly onOpenGitSettings: () => void;
}

/** Somebody else may see the project. */
const OF_THE_ACCOUNT: readonly CloudObstacle[] = ['wrong-account', 'not-authorized', 'not-found'];

/** Says why the project of a folder cannot be shown, and what can be done about it. */
export function CloudRecovery(props: CloudRecoveryProps): ReactNode {
  const { page, context, remoteLabel, isLoading, onRetry, onOpenGitSettings } = props;
  const { status, detail, failure } = context;
  const { t } = useLocalization();
  const [isLeaving, setIsLeaving] = useState(false);
  // Tells of the status, not of the network: a service that answers 503 counts as well. Removing
  // the remote is not offered then, since the project may be reachable again later.
  const isOffline = status === 'temporarily-unavailable';
  const isOfAccount = OF_THE_ACCOUNT.includes(status);
  // A conflict brings the names of its remotes as detail and a wrong host its origin. Otherwise
  // the failure is explained, and a mismatch, which has neither, leaves the reason empty.
  const reason = detail ?? (failure && explainCloudFailure(failure, t)) ?? '';
  return (
    <CloudLanding
      icon={isOffline ? WifiOff : isOfAccount ? Lock : TriangleAlert}
      title={t(isOffline ? 'cloud.offline' : 'cloud.recovery.title')}
      detail={t(`cloud.recovery.${status}`, { detail: bidiIsolate(reason) })}
    >
      <div className="cloud-landing-buttons">
        <Button tone="primary" disabled={isLoading} onClick={onRetry}>
          {t('cloud.common.tryAgain')}
        </Button>
        {isOfAccount && (
          <Button onClick={() => setIsLeaving(true)}>{t('cloud.recovery.useAnotherAccount')}</Button>
        )}
        <Button onClick={onOpenGitSettings}>{t('cloud.auth.gitSyncDetails')}</Button>
      </div>
      {remoteLabel !== null && (
        <small>{t('cloud.recovery.remote', { remote: bidiIsolate(remoteLabel) })}</small>
      )}
      <small>{t('cloud.recovery.localStatePreserved')}</small>
      {/* Of a project that was deleted, nothing else leads back to one that can be published. */}
      {!isOffline && <RemoveCloudRemote {...page} />}
      {isLeaving && <SignOutQuestion onEnd={() => setIsLeaving(false)} />}
    </CloudLanding>
  );
}

/** Whoever takes another account leaves this one in all windows. */
function SignOutQuestion({ onEnd }: { readonly onEnd: () => void }): ReactNode {
  const { t } = useLocalization();
  const { desktop } = useCloud();
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);

  // The question closes only when the session was cleared. After a rejection it stays open with
  // the error, and the button can be pressed again because `busy` is reset in both cases.
  async function signOut(): Promise<void> {
    setBusy(true);
    try {
      await desktop.clearCloudSession();
      onEnd();
    } catch (reason) {
      // With `||`, an empty explanation also falls back to the general message, so the dialog does
      // not fail silently.
      setError(explainFailure(reason, t) || t('settings.account.error.signOut'));
    }
    setBusy(false);
  }

  return (
    <ConfirmDialog
      question={t('cloud.recovery.leaveQuestion')}
      detail={t('cloud.recovery.leaveDetail')}
      confirmLabel={t('settings.account.signOut')}
      busy={busy}
      error={error}
      onConfirm={() => void signOut()}
      onCancel={onEnd}
    />
  );
}
