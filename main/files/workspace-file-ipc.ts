/*
 * Connects the requests of a page with the operations on files, entries, previews, Office
 * conversions and external programs. Most handlers are wrapped so that the root path sent by the
 * page is exchanged for an authorized one before any work begins. Changes of entries are passed as
 * functions to one shared `changes` object, which runs them and learns which paths were touched.
 * Reads of a file tell the watches about it after they have succeeded. Only the shape of some
 * arguments is checked here, such as a path that is empty or a list that is none.
 */
import { normalizeEntryPath } from '#local-api/files/path-policy.ts';
import { instantiateWorkspaceTemplate } from '#local-api/project-templates/slides-template.ts';
import { copyWorkspaceEntry, copyWorkspaceEntryBetweenRoots } from '#local-api/workspace/copy-entries.ts';
import { importWorkspaceEntries } from '#local-api/workspace/import-entries.ts';
import {
  createWorkspaceEntry,
  deleteWorkspaceEntry,
  moveWorkspaceEntry,
  renameWorkspaceEntry,
} from '#local-api/workspace/workspace-entries.ts';
import { listFolders, readTexts } from '#local-api/workspace/read-folders.ts';
import { listFolderChildren, resolveWorkspaceNode } from '#local-api/workspace/workspace-nodes.ts';
import { readWorkspaceTextFile } from '#local-api/workspace/workspace-reads.ts';
import type { DesktopRuntime, RequestEvent } from '#runtime/port.ts';
import { workspaceFileBridge, type EntryPlace } from '#shared/files/workspace-file-bridge.ts';
import type { LocalFileCapabilityStore } from './addresses/local-file-capabilities.ts';
import type { NativeTranslator } from '../localization/native-catalog-loader.ts';
import { answerRequests } from '../page-bridge.ts';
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

/**
 * `rootPath` is the authorized path. `given` still holds whatever root path the page sent, so an
 * answer should work with the first argument.
 */
type Answer<Given, Result> = (rootPath: string, given: Given, event: RequestEvent) => Promise<Result>;

/**
 * How a window's page reads and changes its folders. Each request is held to a folder of the window here; the
 * operations check everything else it says.
 */
export function registerWorkspaceFileIpcHandlers(ipc: TrustedIpcMain, services: WorkspaceFileServices): void {
  const { authorizeWorkspaceRoot } = services;
  // One set of these serves all windows, which is why saves, moves, conversions and addresses are
  // also handed the page or the event that asks.
  const addresses = createFileAddresses(services.localFiles);
  const changes = createWorkspaceChanges(services.followers);
  const conversions = createOfficeConversions(services.convertOfficeDocument);
  const opener = createEntryOpener(services.runtime, services.t);

  // Awaits the authorization before calling `answer`. If it fails, the operation never starts and
  // the request fails with that error.
  function inFolder<Given, Result>(answer: Answer<Given, Result>) {
    return async (event: RequestEvent, given: Given & { readonly rootPath?: unknown }) =>
      answer(await authorizeWorkspaceRoot(event, given.rootPath), given, event);
  }

  /** A change of the folder. `pathsOf` names the entries that are not as they were. */
  function changing<Given, Result>(
    change: (rootPath: string, given: Given) => Promise<Result>,
    pathsOf: (result: Result, given: Given) => readonly string[],
  ) {
    // `pathsOf` is applied to the result because a name may be settled only by the change itself:
    // a copy of `b.md` can come out as `b copy.md`.
    return inFolder((rootPath, given: Given) =>
      changes.run(
        rootPath,
        () => change(rootPath, given),
        (result) => pathsOf(result, given),
      ),
    );
  }

  // Like `changing`, but for entries that keep their identity under another path: it needs the old
  // place as well as the new one.
  function moving<Given>(
    change: (rootPath: string, given: Given) => Promise<EntryPlace>,
    fromOf: (given: Given) => unknown,
  ) {
    // The old path is taken from the request and normalized before the change runs, since the
    // result tells only the new place. The operation itself still receives the request as it came.
    return inFolder((rootPath, given: Given, { page }) =>
      changes.move(page.id, rootPath, normalizeEntryPath(fromOf(given)), () => change(rootPath, given)),
    );
  }

  answerRequests(ipc, workspaceFileBridge, {
    listFolderChildren: inFolder((rootPath, { folderPath, most }) =>
      listFolderChildren(rootPath, folderPath, most),
    ),
    resolveNode: inFolder(async (rootPath, { path }) => {
      const node = await resolveWorkspaceNode(rootPath, path);
      // Its document would be closed to whoever writes in it, and what they type lost, until they hear of a move.
      if (node === null) await services.followers.watches.whenTold(rootPath);
      return node;
    }),
    listFolders: inFolder((rootPath, { folderPaths, most }) =>
      listFolders(rootPath, requireList(folderPaths), Number(most)),
    ),
    readFile: inFolder(async (rootPath, { path }) => {
      const file = await readWorkspaceTextFile(rootPath, requirePath(path));
      // Notes the path that the read returned, not the one that the page wrote, and only once the
      // read has succeeded.
      await services.followers.watches.noteRead(rootPath, file.path);
      return file;
    }),
    readTexts: inFolder((rootPath, { paths }) => readTexts(rootPath, requireList(paths))),

    getFileUrl: inFolder(async (rootPath, given, event) => {
      const path = requirePath(given.path);
      // The checked path replaces the unknown one, and the rest of the request, such as its
      // purpose and expected version, goes along. If the address is refused, nothing is noted as
      // read.
      const address = await addresses.addressFile(event, rootPath, { ...given, path });
      // What is moved then stays open, like a text. A picture in a note is no document of its own.
      if (given.purpose !== 'markdown-asset') await services.followers.watches.noteRead(rootPath, path);
      return address;
    }),
    createPreviewDocument: inFolder((rootPath, document, event) =>
      addresses.addressDocument(event, rootPath, document),
    ),
    // A URL names no folder, so there is nothing to authorize; the event goes along to tell who
    // asks.
    revokeFileUrl: (event, { url }) => ({ revoked: addresses.revoke(event, url) }),

    convertOfficeDocumentToDocx: inFolder((rootPath, { path, requestId }, { page }) =>
      conversions.convert(page, rootPath, { path: requirePath(path), requestId }),
    ),
    // Needs no folder either. The id is looked up for the asking page, so the same id in another
    // window is not affected, and the answer is false when nothing by that id is running.
    cancelOfficeDocumentToDocxConversion: ({ page }, { requestId }) => ({
      cancelled: conversions.cancel(page, requestId),
    }),

    writeFile: inFolder((rootPath, { path, ...document }, { page }) =>
      changes.save(page.id, rootPath, { path: requirePath(path), ...document }),
    ),
    createEntry: changing(createWorkspaceEntry, newPath),
    instantiateTemplate: changing(
      (rootPath, template) =>
        instantiateWorkspaceTemplate(services.runtime.facts.folders.application, rootPath, template),
      ({ createdPaths }) => createdPaths,
    ),
    renameEntry: moving(renameWorkspaceEntry, ({ path }) => path),
    moveEntry: moving(moveWorkspaceEntry, ({ fromPath }) => fromPath),
    copyEntry: changing(copyWorkspaceEntry, newPath),
    // Names two folders, so it cannot use `inFolder`. The raw root paths are split off, and `copy`
    // holds only the rest of the request.
    async copyEntryBetweenRoots(event, { sourceRootPath, targetRootPath, ...copy }) {
      const sourceRoot = await authorizeWorkspaceRoot(event, sourceRootPath);
      // Both folders have to be authorized before anything is copied. Only the target is run as a
      // change, because the source is merely read.
      const targetRoot = await authorizeWorkspaceRoot(event, targetRootPath);
      return changes.run(
        targetRoot,
        () => copyWorkspaceEntryBetweenRoots(sourceRoot, targetRoot, copy),
        newPath,
      );
    },
    importEntries: changing(importWorkspaceEntries, ({ paths }) => paths),
    deleteEntry: changing(deleteWorkspaceEntry, newPath),

    revealEntryInFinder: inFolder((rootPath, { path, strategy }) =>
      opener.reveal(rootPath, { path: requirePath(path, 'Entry'), strategy }),
    ),
    openEntryExternal: inFolder((rootPath, { path }, { page }) =>
      opener.open(page, rootPath, requirePath(path, 'Entry')),
    ),
  });
}

/**
 * Blank text counts as missing, but a path is returned untrimmed, since spaces can belong to a
 * file name: ` a.md` stays as it is. `kind` only words the message, as in `Entry path is
 * required.`
 */
function requirePath(path: unknown, kind = 'File'): string {
  if (typeof path !== 'string' || path.trim() === '') throw new Error(`${kind} path is required.`);
  return path;
}

/**
 * Checks the list alone. Its items stay `unknown`, so whoever takes them still has to check each
 * one.
 */
function requireList(paths: unknown): readonly unknown[] {
  if (!Array.isArray(paths)) throw new Error('A list of paths is required.');
  return paths;
}

/**
 * Serves for deletions too, where the path is that of the entry that has gone.
 */
function newPath({ path }: { readonly path: string }): readonly string[] {
  return [path];
}
