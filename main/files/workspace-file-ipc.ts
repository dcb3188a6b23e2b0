import { instantiateWorkspaceTemplate } from '#local-api/project-templates/slides-template.ts';
import { copyWorkspaceEntry, copyWorkspaceEntryBetweenRoots } from '#local-api/workspace/copy-entries.ts';
import { importWorkspaceEntries } from '#local-api/workspace/import-entries.ts';
import {
  createWorkspaceEntry,
  deleteWorkspaceEntry,
  moveWorkspaceEntry,
  renameWorkspaceEntry,
} from '#local-api/workspace/workspace-entries.ts';
import { listFolderChildren, resolveWorkspaceNode } from '#local-api/workspace/workspace-nodes.ts';
import { readWorkspaceTextFile } from '#local-api/workspace/workspace-reads.ts';
import type { DesktopRuntime, RequestEvent, Wire } from '#runtime/port.ts';
import { fieldsOf } from '#shared/fields.ts';
import type { LocalFileCapabilityStore } from './addresses/local-file-capabilities.ts';
import type { NativeTranslator } from '../localization/native-catalog-loader.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';
import { createEntryOpener } from './entry-opener.ts';
import { createFileAddresses } from './file-addresses.ts';
import { createOfficeConversions } from './office-conversions.ts';
import type { OfficeDocumentConverter } from '../platform/macos-office-conversion.ts';
import { createWorkspaceChanges, type FolderFollowers } from './workspace-changes.ts';

interface WorkspaceFileServices {
  readonly runtime: Pick<DesktopRuntime, 'dialogs' | 'facts' | 'system' | 'windowOf'>;
  readonly t: NativeTranslator;
  /** The canonical path of a folder that the window may use; fails for any other. */
  authorizeWorkspaceRoot(event: RequestEvent, rootPath: unknown): Promise<string>;
  readonly localFiles: LocalFileCapabilityStore;
  readonly followers: FolderFollowers;
  readonly convertOfficeDocument: OfficeDocumentConverter;
}

interface EntryRequest {
  readonly path: string;
}
type Answer<Request> = (rootPath: string, request: Request, event: RequestEvent) => Promise<unknown>;

/**
 * How a window's page reads and changes its folders. Each request is held to a folder of the window here; the
 * operations check everything else it says.
 */
export function registerWorkspaceFileIpcHandlers(ipc: TrustedIpcMain, services: WorkspaceFileServices): void {
  const { authorizeWorkspaceRoot } = services;
  const addresses = createFileAddresses(services.localFiles);
  const changes = createWorkspaceChanges(services.followers);
  const conversions = createOfficeConversions(services.convertOfficeDocument);
  const opener = createEntryOpener(services.runtime, services.t);

  function handle<Request>(channel: string, answer: Answer<Request>): void {
    ipc.handle(channel, async (event, payload) => {
      const request = Object(payload);
      const rootPath = await authorizeWorkspaceRoot(event, request.rootPath);
      return (await answer(rootPath, request, event)) as Wire;
    });
  }

  /** The same for a request that must name an entry. */
  function handleEntry<Request extends EntryRequest>(
    channel: string,
    kind: 'File' | 'Entry',
    answer: Answer<Request>,
  ): void {
    handle<Request>(channel, async (rootPath, request, event) => {
      if (typeof request.path !== 'string' || request.path.trim() === '') {
        throw new Error(`${kind} path is required.`);
      }
      return answer(rootPath, request, event);
    });
  }

  /** A change of the folder. `pathsOf` names the entries that are not as they were. */
  function handleChange<Request, Result>(
    channel: string,
    change: (rootPath: string, request: Request) => Promise<Result>,
    pathsOf: (result: Result, request: Request) => readonly string[],
  ): void {
    handle<Request>(channel, (rootPath, request) =>
      changes.run(
        rootPath,
        () => change(rootPath, request),
        (result) => pathsOf(result, request),
      ),
    );
  }

  handle('workspace:list-folder-children', (rootPath, { folderPath }: { folderPath?: string | null }) =>
    listFolderChildren(rootPath, folderPath),
  );
  handle('workspace:resolve-node', (rootPath, { path }: EntryRequest) =>
    resolveWorkspaceNode(rootPath, path),
  );
  handleEntry('workspace:read-file', 'File', (rootPath, { path }) => readWorkspaceTextFile(rootPath, path));

  handleEntry('workspace:get-file-url', 'File', (rootPath, request, event) =>
    addresses.addressFile(event, rootPath, request),
  );
  handle('workspace:create-preview-document', (rootPath, request: object, event) =>
    addresses.addressDocument(event, rootPath, request),
  );
  ipc.handle('workspace:revoke-file-url', (event, request) => ({
    revoked: addresses.revoke(event, fieldsOf(request)['url']),
  }));

  handleEntry('workspace:convert-office-docx', 'File', (rootPath, request, { page }) =>
    conversions.convert(page, rootPath, request),
  );
  ipc.handle('workspace:convert-office-docx-cancel', ({ page }, request) => ({
    cancelled: conversions.cancel(page, fieldsOf(request)['requestId']),
  }));

  handleEntry('workspace:write-file', 'File', (rootPath, request, { page }) =>
    changes.save(page.id, rootPath, request),
  );
  handleChange('workspace:create-entry', createWorkspaceEntry, newPath);
  handleChange(
    'workspace:instantiate-template',
    (rootPath, request: Parameters<typeof instantiateWorkspaceTemplate>[2]) =>
      instantiateWorkspaceTemplate(services.runtime.facts.folders.application, rootPath, request),
    ({ createdPaths }) => createdPaths,
  );
  handleChange('workspace:rename-entry', renameWorkspaceEntry, (entry, { path }) => [path, entry.path]);
  handleChange('workspace:move-entry', moveWorkspaceEntry, (entry, { fromPath }) => [fromPath, entry.path]);
  handleChange('workspace:copy-entry', copyWorkspaceEntry, newPath);
  ipc.handle('workspace:copy-entry-between-roots', async (event, payload) => {
    const request = Object(payload);
    const sourceRoot = await authorizeWorkspaceRoot(event, request.sourceRootPath);
    const targetRoot = await authorizeWorkspaceRoot(event, request.targetRootPath);
    const copy = () => copyWorkspaceEntryBetweenRoots(sourceRoot, targetRoot, request);
    return (await changes.run(targetRoot, copy, newPath)) as unknown as Wire;
  });
  handleChange('workspace:import-entries', importWorkspaceEntries, ({ paths }) => paths);
  handleChange('workspace:delete-entry', deleteWorkspaceEntry, newPath);

  handleEntry('workspace:reveal-entry-in-finder', 'Entry', (rootPath, request) =>
    opener.reveal(rootPath, request),
  );
  handleEntry('workspace:open-entry-external', 'Entry', (rootPath, { path }, { page }) =>
    opener.open(page, rootPath, path),
  );
}

function newPath({ path }: { readonly path: string }): readonly string[] {
  return [path];
}
