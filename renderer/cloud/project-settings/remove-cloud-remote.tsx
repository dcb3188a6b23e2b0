import { useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { hasService } from '#shared/has-service.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { ConfirmDialog } from '#ui/kit/overlays/confirm-dialog.tsx';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import { useCloud } from '../answers/cloud.ts';
import type { CloudPageProps } from '../dialog/cloud-page-props.ts';
import { findCloudPlace } from '../project/cloud-project-context.ts';

/** Parts the folder from its project. Both stay as they are. */
export function RemoveCloudRemote({ workspace, git, onShow }: CloudPageProps): ReactNode {
  const { t } = useLocalization();
  const { desktop, publishing } = useCloud();
  const place = findCloudPlace(useStoreState(git).status?.remotes ?? null);
  const [isAsked, setIsAsked] = useState(false);
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  if (place.status !== 'found' || !hasService(desktop, 'git')) return null;
  const { removeGitRemote } = desktop;
  const { remoteName } = place;

  async function remove(): Promise<void> {
    setBusy(true);
    setError(null);
    try {
      await removeGitRemote({ rootPath: workspace.path, remoteName });
      setIsAsked(false);
      publishing?.noteRemoval(workspace.path);
      git.refresh();
      onShow('contents'); // where whoever publishes it anew sees what is there then
    } catch (reason) {
      setError(explainFailure(reason, t));
    }
    setBusy(false);
  }

  return (
    <section className="cloud-remove-remote">
      <p>{t('cloud.settings.removeRemoteDetail', { remote: bidiIsolate(remoteName) })}</p>
      <Button tone="danger" onClick={() => setIsAsked(true)}>
        {t('cloud.settings.removeRemote')}
      </Button>
      {isAsked && (
        <ConfirmDialog
          question={t('cloud.settings.removeRemoteQuestion')}
          detail={t('cloud.settings.removeRemoteEffect')}
          confirmLabel={t('cloud.settings.removeRemote')}
          destructive
          busy={busy}
          error={error}
          onConfirm={() => void remove()}
          onCancel={() => setIsAsked(false)}
        />
      )}
    </section>
  );
}
