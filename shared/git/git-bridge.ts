import { request, subscription } from '../bridge-member.ts';
import type { MarrovekWorkspaceConfig } from './marrovek-workspace-config.ts';

interface GitAutoCommitSettings {
  /** The mode commits nothing without it. */
  readonly experimentalOptIn: boolean;
}

/** Source control of the window's folders. */
export const gitBridge = {
  getGitStatus: request('workspace:git-status'),
  cancelGitStatus: request('workspace:git-status-cancel'),
  getGitBranchGraph: request('workspace:git-branch-graph'),
  cancelGitBranchGraph: request('workspace:git-branch-graph-cancel'),
  getGitCommitDetail: request('workspace:git-commit-detail'),
  getGitFileDiff: request('workspace:git-file-diff'),
  cancelGitFileDiff: request('workspace:git-file-diff-cancel'),
  readGitDiffResource: request('workspace:git-diff-resource-read'),
  releaseGitDiffResources: request('workspace:git-diff-resource-release'),

  stageGitPaths: request('workspace:git-stage'),
  stageAllGitChanges: request('workspace:git-stage-all'),
  unstageGitPaths: request('workspace:git-unstage'),
  unstageAllGitChanges: request('workspace:git-unstage-all'),
  discardGitPaths: request('workspace:git-discard'),
  discardAllGitChanges: request('workspace:git-discard-all'),
  commitGit: request('workspace:git-commit'),
  stashGitChanges: request('workspace:git-stash'),
  continueGitOperation: request('workspace:git-operation-continue'),
  abortGitOperation: request('workspace:git-operation-abort'),

  checkoutGitBranch: request('workspace:git-checkout-branch'),
  stashAndCheckoutGitBranch: request('workspace:git-stash-checkout-branch'),
  commitAndCheckoutGitBranch: request('workspace:git-commit-checkout-branch'),
  createGitBranch: request('workspace:git-create-branch'),
  fetchGit: request('workspace:git-fetch'),
  pullGit: request('workspace:git-pull'),
  pushGit: request('workspace:git-push'),
  pushGitCommitToRemote: request('workspace:git-push-commit-to-remote'),
  publishGitBranch: request('workspace:git-publish-branch'),
  syncGit: request('workspace:git-sync'),

  initGitRepository: request('workspace:git-init'),
  removeGitRemote: request('workspace:git-remove-remote'),
  readMarrovekConfig: request<{ rootPath: string }, MarrovekWorkspaceConfig>(
    'workspace:marrovek-config-read',
  ),
  writeMarrovekConfig: request<
    { rootPath: string; config: MarrovekWorkspaceConfig },
    MarrovekWorkspaceConfig
  >('workspace:marrovek-config-write'),

  startGitRepositoryWatch: request('git-repository:watch-start'),
  stopGitRepositoryWatch: request('git-repository:watch-stop'),
  onGitRepositoryInvalidated: subscription('git-repository:invalidated'),
  onGitRepositoryWindowFocus: subscription<{ readonly focused: boolean }>('git-repository:window-focus'),
};

export const gitAutoCommitBridge = {
  getGitAutoCommitSettings: request<object | void, GitAutoCommitSettings>('git-auto-commit:get-settings'),
  setGitAutoCommitExperimentalOptIn: request<{ enabled: boolean }, GitAutoCommitSettings>(
    'git-auto-commit:set-experimental-opt-in',
  ),
  setGitAutoCommitWorkspacePolicy: request('git-auto-commit:set-workspace-policy'),
  onGitAutoCommitStateChanged: subscription('git-auto-commit:state'),
};
