/*
 * Builds everything that source control adds to a window, from the navigation entry and titlebar
 * to settings, sidebar panel and dialogs. `useGitFeature` makes the feature for one folder and
 * runs it while the window is mounted; `useGit` subscribes to parts of its controller's state and
 * hands them to the views together with the controller's actions. Two local flags open the dialogs
 * for failures and new branches. Unfinished commit messages are kept by folder path outside the
 * components, so that they outlast the feature.
 */
import { GitBranch } from 'lucide-react';
import { useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import type { WorkspaceGitStatus } from '#shared/git/workspace-git-status.ts';
import { hasService } from '#shared/has-service.ts';
import { createKeptEntries } from '#ui/core/kept-entries.ts';
import { useMadeFor } from '#ui/kit/hooks/use-made-for.ts';
import { lazyComponent } from '#ui/kit/lazy-component.tsx';
import { commitAuthor } from '../preferences/preferences.ts';
import { getWorkbenchStorageIdentity } from '../projects/close-documents-of-folders.ts';
import type { WindowContext, WindowFeature } from '../window/window-feature.ts';
import { classifyCloudGitRemotes, findCloudProject, hideAccessKey } from '#shared/git/cloud-remotes.ts';
import { GitDialogs } from './dialogs/git-dialogs.tsx';
import { listEntryStatuses } from './entry-statuses.ts';
import { findFolderDocuments } from './folder-documents.ts';
import { isLongOperation, type GitController } from './git-controller.ts';
import { createGitFeature, type GitFeature } from './git-feature.ts';
import { describeGitBubble, summarizeGitBubble } from './git-bubble.ts';
import type { GitCloudPort } from './settings/git-cloud-settings.tsx';
import { TitlebarBranchMenu } from './titlebar/titlebar-branch-menu.tsx';
import { TitlebarChangesButton } from './titlebar/titlebar-changes-button.tsx';

/** With the editor's code, which the first sight of a window does not need. */
const GitPane = lazyComponent(async () => (await import('./views/git-pane.tsx')).GitPane);

/**
 * The import sits inside the function, so the module is not requested until `lazyComponent` calls
 * it.
 */
const GitCloudSettingsSection = lazyComponent(
  async () => (await import('./settings/git-cloud-settings.tsx')).GitCloudSettingsSection,
);

const DisplayModeRow = lazyComponent(
  async () => (await import('./settings/display-mode-row.tsx')).DisplayModeRow,
);

interface GitWindowFeature extends WindowFeature {
  /** For other features that go by the state of the repository. */
  readonly repository: GitController;
}

/** Source control of the window's first folder. Null where the main process has none. */
export function useGit(context: WindowContext): GitWindowFeature | null {
  const { desktop, workspace, sidebar, onOpenDocument } = context;
  const { t } = useLocalization();
  // The workspace must have at least one folder: the `!` is only for the type checker, and an
  // empty list would throw here. Further folders are not looked at.
  const { uri, workspace: folder } = workspace.folders[0]!;
  const git = useGitFeature(desktop, workspace.id, uri, folder.path);
  // Each subscription picks out a single value, so the window renders again when that value
  // changes and not, for instance, with every letter of a commit message. Without a feature the
  // hooks still have to run, which is what `NOTHING_CHANGES` is for.
  const status = useSyncExternalStore(
    git?.controller.subscribe ?? NOTHING_CHANGES,
    () => git?.controller.getState().status ?? null,
  );
  // True only for the first read. When a known status is being refreshed the branch menu stays,
  // instead of falling back to its placeholder.
  const isLoading = useSyncExternalStore(
    git?.controller.subscribe ?? NOTHING_CHANGES,
    () => git !== null && git.controller.getState().status === null && git.controller.getState().loading,
  );
  // Operations that do not count as long leave the window as it is, so buttons do not flicker for
  // them.
  const isBusy = useSyncExternalStore(git?.controller.subscribe ?? NOTHING_CHANGES, () =>
    isLongOperation(git?.controller.getState().operation ?? null),
  );
  const statusError = useSyncExternalStore(
    git?.controller.subscribe ?? NOTHING_CHANGES,
    () => git?.controller.getState().statusError ?? null,
  );
  // Depends on `status` and not on the list, because `?? []` makes a new array on every render and
  // would defeat the memo.
  const entryStatuses = useMemo(() => listEntryStatuses(uri, status?.entries ?? []), [uri, status]);
  const [isFailureShown, setIsFailureShown] = useState(false);
  const [isCreatingBranch, setIsCreatingBranch] = useState(false);
  // Comes after all hooks, since React needs their order unchanged between renders.
  if (!git || !hasService(desktop, 'git')) return null;
  const { controller } = git;
  const remote = status?.sourceControl.remote;
  // The navigation count adds `remoteIncoming` from this summary to the number of entries: 3
  // entries and 2 incoming make 5.
  const bubble = summarizeGitBubble(status, remote?.behind ?? 0, isBusy);
  // `marrovekGitRemote` is left out until there is a status, so other features can tell "not known
  // yet" from a search that found nothing.
  return {
    repository: controller,
    entryStatuses,
    ...(status && { marrovekGitRemote: findCloudProject(status.remotes) }),
    navigation: [
      {
        id: 'git',
        icon: GitBranch,
        label: t('shell.navigation.git'),
        ...(bubble.active && { title: describeGitBubble(bubble, t) }),
        count: (status?.entries.length ?? 0) + bubble.remoteIncoming,
        isBusy,
        onOpen: () => sidebar.show('changes'),
      },
    ],
    titlebarActions: [
      {
        id: 'changes',
        label: t('shell.titlebar.changes'),
        group: 'header',
        button: (
          <TitlebarChangesButton
            {...sidebar.toggleOf('changes')}
            status={{
              conflicts: status?.entries.filter((entry) => entry.conflict).length ?? 0,
              localChanges: status?.entries.length ?? 0,
              incoming: remote?.behind ?? 0,
              outgoing: remote?.ahead ?? 0,
            }}
          />
        ),
      },
    ],
    settingsRows: { general: <DisplayModeRow /> },
    settingsSections: [
      {
        group: 'project',
        id: 'cloud',
        labelId: 'settings.cloud.title',
        icon: GitBranch,
        view: (
          <GitCloudSettingsSection
            desktop={desktop}
            rootPath={folder.path}
            git={{
              ...describeForSettings(status),
              loading: isLoading,
              error: statusError,
              refresh: controller.refresh,
            }}
            cloudEnabled={hasService(desktop, 'cloud-publishing')}
          />
        ),
      },
    ],
    projectMenu: (
      <TitlebarBranchMenu
        {...{ status, isLoading, isBusy }}
        onCheckout={(branch) => {
          // The outcome is read from the controller's state, not from the promise, and the dialog
          // opens only if a failure is there.
          void controller.checkout(branch).then(() => {
            if (controller.getState().failure) setIsFailureShown(true);
          });
        }}
        onCreateBranch={() => {
          // Clears an earlier failure first, so that it is no longer in the state when the dialog
          // for the new branch opens.
          controller.clearFailure();
          setIsCreatingBranch(true);
        }}
      />
    ),
    sidebarTools: [
      {
        id: 'changes',
        panel: (
          <GitPane
            git={git}
            onOpenFile={(path) => onOpenDocument(folder.path, path)}
            onShowFailure={() => setIsFailureShown(true)}
            onOpenAddress={(address) => void desktop.openExternalUrl(address).catch(() => {})}
          />
        ),
      },
    ],
    dialogs: (
      <GitDialogs
        controller={controller}
        isFailureShown={isFailureShown}
        onHideFailure={() => setIsFailureShown(false)}
        isCreatingBranch={isCreatingBranch}
        onEndCreatingBranch={() => setIsCreatingBranch(false)}
      />
    ),
  };
}

/**
 * A subscription that never calls back, with an unsubscribe that does nothing. It is a constant
 * because React subscribes again whenever it is given a different function.
 */
const NOTHING_CHANGES = () => () => {};

/** Of commits that were not made yet, by folder. */
const messages = createKeptEntries<string>('marrovek.commit-messages', 50);

/**
 * Makes the git feature for these four values and ties it to the component: the effect starts it,
 * and the cleanup stops it. Null if the main process offers no git service.
 */
function useGitFeature(
  desktop: DesktopBridge,
  workspaceId: string,
  folderUri: string,
  rootPath: string,
): GitFeature | null {
  // The draft kept for `rootPath` becomes the first message, so text that was not committed
  // survives when the feature is made anew.
  const git = useMadeFor([desktop, workspaceId, folderUri, rootPath], () => {
    if (!hasService(desktop, 'git')) return null;
    return createGitFeature({
      rootPath,
      port: desktop,
      message: messages.get(rootPath) ?? '',
      documents: findFolderDocuments(getWorkbenchStorageIdentity(workspaceId), folderUri),
      author: {
        // An author without an email address is treated as no author at all.
        get: () => (commitAuthor.get().authorEmail ? commitAuthor.get() : null),
        set: commitAuthor.set,
      },
    });
  });
  useEffect(() => {
    if (!git) return;
    const { getState, noticeFocus, subscribe } = git.controller;
    // The last message seen. Listeners run for other changes of the state too, and the comparison
    // keeps those from storing the same text again.
    let kept = getState().message;
    // Subscribes before `start`, so that no change of the message during the start is missed.
    const stopKeeping = subscribe(() => {
      const { message } = getState();
      // An empty message is passed on as undefined, which matches the `?? ''` where the draft is
      // read.
      if (message !== kept) messages.keep(rootPath, message || undefined);
      kept = message;
    });
    const stop = git.start();
    addEventListener('focus', noticeFocus);
    // Stops following the message before stopping the feature, so nothing that `stop` does to the
    // state can replace the kept draft.
    return () => {
      removeEventListener('focus', noticeFocus);
      stopKeeping();
      stop();
    };
  }, [git, rootPath]);
  return git;
}

/**
 * Reduces the status to what the settings need: names instead of whole objects, and local branches
 * only.
 */
function describeForSettings(
  status: WorkspaceGitStatus | null,
): Pick<GitCloudPort, 'status' | 'cloudRemote'> {
  const cloud = classifyCloudGitRemotes(status?.remotes ?? [], () => true);
  // `status` stays null while nothing is known, which is different from a folder that is no
  // repository. `cloudRemote` is filled only for the verdict `unique`; any other gives null, so
  // the settings never pick one of several. Of the two addresses, `shown` has gone through
  // `hideAccessKey` and is the one to display; `raw` is unchanged.
  return {
    status: status && {
      isRepo: status.isRepo,
      branches: status.branches.filter(({ remote }) => !remote).map(({ name }) => name),
      remotes: status.remotes.map(({ name }) => name),
      isInCloud: status.effectiveHosting.kind === 'marrovek-cloud',
    },
    cloudRemote:
      cloud.status === 'unique'
        ? {
            name: cloud.remote.name,
            host: cloud.info.host,
            kind: cloud.info.kind,
            displayId: cloud.info.displayId,
            address: { raw: cloud.rawUrl, shown: hideAccessKey(cloud.rawUrl) },
          }
        : null,
  };
}
