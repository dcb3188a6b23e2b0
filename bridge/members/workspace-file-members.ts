/*
 * Gives a page its file operations on a workspace. They are requests that hand their argument on
 * unchanged, except for the import, which turns files into paths first. Watching a folder has its
 * own state and comes from `createWorkspaceWatch`; news of edit reviews comes as a subscription.
 */
import type { BridgeKit } from '#runtime/port.ts';
import type { WorkspaceFileBridge } from '#shared/files/workspace-file-bridge.ts';
import type { MemberForms } from './member-forms.ts';
import type { NativePaths } from './native-paths.ts';
import { createWorkspaceWatch } from './workspace-watch.ts';

export function workspaceFileMembers(
  kit: BridgeKit,
  { request, subscription }: MemberForms,
  paths: NativePaths,
): WorkspaceFileBridge {
  return {
    listFolderChildren: request('workspace:list-folder-children'),
    resolveNode: request('workspace:resolve-node'),
    readFile: request('workspace:read-file'),
    getFileUrl: request('workspace:get-file-url'),
    createPreviewDocument: request('workspace:create-preview-document'),
    revokeFileUrl: request('workspace:revoke-file-url'),
    convertOfficeDocumentToDocx: request('workspace:convert-office-docx'),
    cancelOfficeDocumentToDocxConversion: request('workspace:convert-office-docx-cancel'),

    writeFile: request('workspace:write-file'),
    createEntry: request('workspace:create-entry'),
    instantiateTemplate: request('workspace:instantiate-template'),
    renameEntry: request('workspace:rename-entry'),
    moveEntry: request('workspace:move-entry'),
    copyEntry: request('workspace:copy-entry'),
    copyEntryBetweenRoots: request('workspace:copy-entry-between-roots'),
    importEntries: request('workspace:import-entries', ({ rootPath, targetFolderPath, files, ...rest }) => {
      // Files without a path are left out silently: a pasted file together with one from disk
      // imports just the latter.
      const sourcePaths = paths.found(Array.isArray(files) ? files : []);
      // Thrown while the payload is being shaped, so the page gets a rejected promise and the main
      // process hears nothing.
      if (sourcePaths.length === 0) throw new Error('No dropped files could be resolved.');
      // A missing target folder is sent as null, but a missing `preferredName` is not sent at all.
      // That keeps it apart from an explicit null, which does go along.
      return {
        rootPath,
        targetFolderPath: targetFolderPath ?? null,
        sourcePaths,
        ...('preferredName' in rest ? { preferredName: rest.preferredName } : {}),
      };
    }),
    deleteEntry: request('workspace:delete-entry'),
    revealEntryInFinder: request('workspace:reveal-entry-in-finder'),
    openEntryExternal: request('workspace:open-entry-external'),

    watchWorkspace: createWorkspaceWatch(kit),
    getLatestAiEditReviewRequest: request('ai-edit-review:get-latest'),
    onAiEditReviewUpdated: subscription('ai-edit-review:updated'),
  };
}
