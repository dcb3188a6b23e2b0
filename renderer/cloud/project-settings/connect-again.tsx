/*
 * Offers to connect a folder again to the cloud project that its remote already leads to. The
 * desktop service does the work with the folder, the account and the project id, and its outcome
 * becomes the text of the section. If another remote occupies the needed name, a way to remove
 * that one appears below, and removing it brings back the first text so that one can try again.
 */
import { useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { CloudPublishFailure } from '#shared/cloud/cloud-publishing.ts';
import { failureOf } from '#shared/coded-error.ts';
import { hasService } from '#shared/has-service.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import { useCloud, useIsOffline } from '../answers/cloud.ts';
import type { CloudProjectPageProps } from '../dialog/cloud-page-props.ts';
import { findCloudPlace } from '../project/cloud-project-context.ts';
import { formatCloudInitializeError } from '../publish/publish-texts.ts';
import { RemoveOccupiedRemote } from './remove-cloud-remote.tsx';

/**
 * For a folder whose key the keyring or the cloud has forgotten: git would ask for a password that nobody knows. One that
 * holds only an area of its project would get the remote of the whole.
 */
export function ConnectAgain({ workspace, git, projectId }: CloudProjectPageProps): ReactNode {
  const { t } = useLocalization();
  const { desktop, account } = useCloud();
  const { session } = useStoreState(account);
  const isOffline = useIsOffline();
  const place = findCloudPlace(useStoreState(git).status?.remotes ?? null);
  const [isBusy, setIsBusy] = useState(false);
  const [result, setResult] = useState<'connected' | CloudPublishFailure | null>(null);
  // The early returns stand after all hooks, since React needs the same hooks in the same order at
  // each render.
  if (!session?.api_base_url || !hasService(desktop, 'cloud-publishing')) return null;
  if (place.status !== 'found' || place.target.kind === 'scope') return null;
  const { user_id: userId, api_base_url: apiBaseUrl } = session;
  const { cloudGitConnectProject } = desktop;

  async function connect(): Promise<void> {
    setIsBusy(true);
    const request = { rootPath: workspace.path, apiBaseUrl, userId, projectId };
    // An answer that is not ok and a rejected call both end as a failure value, so the lines below
    // run in either case and the button is released. `code` comes after the spread and therefore
    // replaces whatever code `failureOf` found.
    const outcome = await cloudGitConnectProject(request).then(
      (answer) => (answer.ok ? 'connected' : answer.error),
      (error: unknown) => ({ ...failureOf(error), code: 'UNKNOWN', retryable: true }) as const,
    );
    if (outcome === 'connected') git.clearFailure(); // of the pull or push that led here
    setResult(outcome);
    setIsBusy(false);
    // Runs after a failure as well, so that the place is derived from the remotes as they are now.
    git.refresh();
  }

  return (
    <>
      <section className="cloud-remove-remote">
        <p role={result === null ? undefined : 'status'} dir="auto">
          {result === null
            ? t('cloud.settings.connectAgainDetail')
            : result === 'connected'
              ? t('cloud.settings.connectedAgain')
              : formatCloudInitializeError(result, t)}
        </p>
        <Button disabled={isBusy || isOffline} onClick={() => void connect()}>
          {t('cloud.settings.connectAgain')}
        </Button>
      </section>
      {typeof result === 'object' && result?.code === 'REMOTE_CONFLICT' && (
        <RemoveOccupiedRemote workspace={workspace} git={git} onRemoved={() => setResult(null)} />
      )}
    </>
  );
}
