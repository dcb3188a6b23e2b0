/*
 * Removes git remotes of a folder after a confirmation. Two entrances choose the remotes: one
 * takes those that lead to the cloud, the other those that occupy the name of the cloud remote.
 * Both end in the same section with button and dialog, which calls the desktop's git service,
 * refreshes the git status and then tells its owner through `onRemoved`.
 */
import { useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { CLOUD_REMOTE_NAME, hideAccessKey } from '#shared/git/cloud-remotes.ts';
import { hasService } from '#shared/has-service.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { ConfirmDialog } from '#ui/kit/overlays/confirm-dialog.tsx';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import { useCloud } from '../answers/cloud.ts';
import type { CloudPageProps } from '../dialog/cloud-page-props.ts';
import { findCloudPlace } from '../project/cloud-project-context.ts';

/** Parts the folder from its project, or from one of several. All stay as they are. */
export function RemoveCloudRemote({ onShow, ...folder }: CloudPageProps): ReactNode {
  const { t } = useLocalization();
  const place = findCloudPlace(useStoreState(folder.git).status?.remotes ?? null);
  const props = { ...folder, onRemoved: () => onShow('contents') }; // where one sees what is there then
  // In a conflict no single remote is the right one to remove, so each gets its own section with
  // its address. Where the remotes are unknown or none leads to the cloud, nothing is shown.
  if (place.status === 'conflict') return <RemoveGitRemotes {...props} names={place.remotes} />;
  if (place.status !== 'found') return null;
  const { remoteName } = place;
  const detail = t('cloud.settings.removeRemoteDetail', { remote: bidiIsolate(remoteName) });
  return <RemoveGitRemote {...props} remoteName={remoteName} detail={detail} />;
}

interface RemoveOccupiedRemoteProps extends Pick<CloudPageProps, 'workspace' | 'git'> {
  readonly onRemoved: () => void;
}

/** For a folder that can't be connected, since another remote has the name that the one to the cloud gets. */
export function RemoveOccupiedRemote(props: RemoveOccupiedRemoteProps): ReactNode {
  const remotes = useStoreState(props.git).status?.remotes ?? [];
  // Remotes whose names differ only in case are all listed, since each name is lowercased before
  // it is compared.
  const names = remotes.map(({ name }) => name).filter((name) => name.toLowerCase() === CLOUD_REMOTE_NAME);
  return <RemoveGitRemotes {...props} names={names} />;
}

interface RemoveGitRemotesProps extends RemoveOccupiedRemoteProps {
  readonly names: readonly string[];
}

/** Says where each of them leads. */
function RemoveGitRemotes({ names, ...props }: RemoveGitRemotesProps): ReactNode {
  const { t } = useLocalization();
  const remotes = useStoreState(props.git).status?.remotes ?? [];
  // Names are looked up in the current status, so a section disappears once a refresh no longer
  // reports its remote. Keyed by name, the others keep their own dialog and error meanwhile.
  return remotes
    .filter(({ name }) => names.includes(name))
    .map(({ name, fetchUrl, pushUrl }) => (
      <RemoveGitRemote
        key={name}
        {...props}
        remoteName={name}
        detail={t('cloud.settings.remoteLeadsTo', {
          remote: bidiIsolate(name),
          address: bidiIsolate(hideAccessKey(fetchUrl ?? pushUrl ?? '')),
        })}
      />
    ));
}

interface RemoveGitRemoteProps extends RemoveOccupiedRemoteProps {
  readonly remoteName: string;
  readonly detail: string;
}

function RemoveGitRemote({ workspace, git, remoteName, detail, onRemoved }: RemoveGitRemoteProps): ReactNode {
  const { t } = useLocalization();
  const { desktop, publishing } = useCloud();
  const [isAsked, setIsAsked] = useState(false);
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  // Without the git service there is nothing to remove with, so not even the explanation is shown.
  if (!hasService(desktop, 'git')) return null;
  const { removeGitRemote } = desktop;

  async function remove(): Promise<void> {
    setBusy(true);
    setError(null);
    try {
      await removeGitRemote({ rootPath: workspace.path, remoteName });
      // Only reached when the removal succeeded. After a rejection the dialog stays open and shows
      // the error, and confirming again clears that error first.
      setIsAsked(false);
      // The publishing state is told before the refresh and before `onRemoved`, whose handler may
      // read that state again, as the publish offer does.
      publishing?.noteRemoval(workspace.path);
      git.refresh();
      onRemoved();
    } catch (reason) {
      setError(explainFailure(reason, t));
    }
    setBusy(false);
  }

  return (
    <section className="cloud-remove-remote">
      <p>{detail}</p>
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
