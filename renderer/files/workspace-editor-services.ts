/*
 * Builds the data port of a single folder by adding its root path to each request sent over the
 * desktop bridge. Most results pass through with little change, but listings are sorted or given
 * full relative paths. Text of read-only files takes a second step: a temporary URL is requested,
 * fetched, decoded and revoked. Saving checks the version and the length first and reports a
 * refusal as a result. Previews of unsaved content are handed out as a URL together with the
 * function that releases it.
 */
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import { MAX_EDITOR_BYTES } from '#shared/files/file-size-limits.ts';
import type { WorkspaceFileBridge } from '#shared/files/workspace-file-bridge.ts';
import { decodeForeignText } from '#shared/files/foreign-text.ts';
import type { TextEncoding } from '#shared/files/workspace-file-records.ts';
import type { DataNode, FileContent } from '#ui/core/data-node.ts';
import type { DataPort, DataTemplateInstantiationResult } from '#ui/core/data-port.ts';
import { getDataResourceName, getDataResourceParent } from '#ui/core/data-resource-path.ts';
import type { DocumentPersistencePort } from '#ui/core/document-persistence.ts';
import type { DocumentProjectionPort } from '#ui/core/preview-services.ts';
import { createDocumentAssetImportPort } from '#ui/documents/inputs/document-asset-import.ts';
import { inReadingOrder } from '#ui/explorer/tree/reading-order.ts';
import { createAppPreviewController } from '../previews/app-preview-controller.ts';
import { createDatabasePreviewPort } from '../previews/database-preview-port.ts';
import { createOfficeConverter } from './office-converter.ts';

/** The data port of one folder: sends every operation to the main process. Paths are relative to the folder. */
export function createWorkspaceEditorServices(rootPath: string, desktop: DesktopBridge): DataPort {
  // Splits the path into parent and name, as the bridge wants them apart. `content` is left out
  // for a folder but kept when it is the empty string, which is what `createFile` sends by
  // default.
  const create = async (path: string, kind: 'file' | 'folder', content?: string): Promise<void> => {
    const place = { parentPath: getDataResourceParent(path), name: getDataResourceName(path) };
    await desktop.createEntry({ rootPath, ...place, kind, ...(content !== undefined && { content }) });
  };
  // Stands apart from the port object because the import of document assets uses the same
  // function.
  const importFiles: NonNullable<DataPort['importFiles']> = (
    files,
    targetFolderPath,
    { preferredName } = {},
  ) =>
    desktop.importEntries({
      rootPath,
      targetFolderPath,
      files,
      ...(preferredName !== undefined && { preferredName }),
    });
  const appPreview = createAppPreviewController(rootPath, desktop);
  // When there is no database preview, the key is omitted below instead of being set to undefined.
  // The port for the whole window tests for the key with `in` and would otherwise offer the
  // service.
  const database = createDatabasePreviewPort(rootPath, desktop);
  return Object.freeze({
    ...(appPreview && { appPreview }),
    editorAssets: createDocumentAssetImportPort(importFiles),
    documentPersistence: createDocumentPersistence(rootPath, desktop),
    previewServices: Object.freeze({
      documentProjection: createDocumentProjection(rootPath, desktop),
      ...(database && { database }),
    }),

    listChildren: async (folderPath, most) =>
      inReadingOrder(
        (await desktop.listFolderChildren({ rootPath, folderPath, most })) as readonly DataNode[],
      ),
    async listFolders(folderPaths, most) {
      const outlines = await desktop.listFolders({ rootPath, folderPaths, most });
      return outlines.map((outline, index) => {
        // Outlines carry bare names and are matched to the requested folders by index. "a.md" in
        // "docs" becomes "docs/a.md"; for the empty path, the folder itself, it stays "a.md".
        const parent = folderPaths[index] ? `${folderPaths[index]}/` : '';
        const entries = outline.entries.map(({ name, type }) => {
          const path = parent + name;
          return { id: path, name, path, type: type as DataNode['type'] };
        });
        return { ...outline, entries };
      });
    },
    readTexts: (paths) => desktop.readTexts({ rootPath, paths }),
    resolveNode: async (path) => (await desktop.resolveNode({ rootPath, path })) as DataNode | null,
    async readFile(path, { signal } = {}) {
      // The bridge call takes no signal, so an abort is noticed before and after it, not during
      // it. Only the fetch in `readText` can be interrupted.
      signal?.throwIfAborted();
      const { readOnly, ...file } = await desktop.readFile({ rootPath, path });
      // Runs only when the answer has `readOnly`, whose encoding is needed to decode the bytes. In
      // the result `readOnlyText` takes its place, with the text and the reason.
      const text = readOnly && (await readText({ rootPath, path }, readOnly.encoding, desktop, signal));
      signal?.throwIfAborted();
      const readOnlyText = readOnly && { text, reason: readOnly.reason };
      return { ...file, ...(readOnlyText && { readOnlyText }) } as FileContent;
    },
    async getFileUrl(path, { purpose = 'file-preview', expectedVersion } = {}) {
      // The key is left out when no version is expected, rather than sent as undefined.
      const version = expectedVersion === undefined ? {} : { expectedVersion };
      const { url } = await desktop.getFileUrl({ rootPath, path, purpose, ...version });
      return url;
    },
    revokeFileUrl: async (url) => {
      await desktop.revokeFileUrl({ url });
    },
    openExternalFile: async (path) => {
      await desktop.openEntryExternal({ rootPath, path });
    },
    revealInFileManager: async (path) => {
      await desktop.revealEntryInFinder({ rootPath, path });
    },
    convertOfficeDocumentToDocx: createOfficeConverter(rootPath, desktop),

    createFolder: (path) => create(path, 'folder'),
    createFile: (path, content = '') => create(path, 'file', content),
    instantiateTemplate: async (request) =>
      (await desktop.instantiateTemplate({ rootPath, ...request })) as DataTemplateInstantiationResult,
    importFiles,
    renameNode: async (path, nextName) => {
      await desktop.renameEntry({ rootPath, path, nextName });
    },
    deleteNode: async (path) => {
      await desktop.deleteEntry({ rootPath, path });
    },
    moveNode: async (fromPath, toPath) => {
      await desktop.moveEntry({ rootPath, fromPath, toPath });
    },
    copyNode: (fromPath, targetFolderPath, options) =>
      desktop.copyEntry({ rootPath, fromPath, targetFolderPath, ...options }),
  } satisfies DataPort);
}

/** The text of a file that can't be edited, and may be long. */
async function readText(
  file: { readonly rootPath: string; readonly path: string },
  encoding: TextEncoding,
  desktop: WorkspaceFileBridge,
  signal: AbortSignal | undefined,
): Promise<string> {
  const { url } = await desktop.getFileUrl(file);
  // From here on the URL exists, so it is revoked in `finally`, also when the fetch fails or is
  // aborted.
  try {
    const answer = await fetch(url, { signal: signal ?? null });
    // `fetch` also resolves for an error status, and without this check the body of that answer
    // would be taken for the file's text.
    if (!answer.ok) throw new Error('The file can’t be read.');
    // `answer.text()` would decode as UTF-8 whatever the file's encoding is, hence the raw bytes.
    return decodeForeignText(await answer.arrayBuffer(), encoding);
  } finally {
    await desktop.revokeFileUrl({ url });
  }
}

function createDocumentPersistence(rootPath: string, desktop: WorkspaceFileBridge): DocumentPersistencePort {
  return Object.freeze({
    kind: 'local-fs',
    // The same for every port of this folder, so that open documents survive a new port.
    storageIdentity: `folder:${rootPath}`,
    // Both refusals are returned with `ok: false` rather than thrown, and come before anything is
    // written.
    async persist({ path, content, baseVersion, change }) {
      if (baseVersion === null) {
        // Without a version, the main process would overwrite changes by others.
        return { ok: false, kind: 'io', message: 'The file has not been read completely.' };
      }
      // The whole text is measured, even when only `change` would be sent.
      if (content.length > MAX_EDITOR_BYTES) {
        // The main process would refuse it each time, and to send it keeps the page busy.
        return {
          ok: false,
          kind: 'io',
          code: 'TOO_LARGE_TO_EDIT',
          message: 'The text is too long to be saved.',
        };
      }
      // `change` is sent in place of the whole text when there is one. The expected version lets
      // the main process notice that the file has changed since it was read.
      return desktop.writeFile({ rootPath, path, content: change ?? content, expectedVersion: baseVersion });
    },
  } satisfies DocumentPersistencePort);
}

function createDocumentProjection(rootPath: string, desktop: WorkspaceFileBridge): DocumentProjectionPort {
  return Object.freeze({
    async create(path, content, signal, options) {
      signal.throwIfAborted();
      const { url } = await desktop.createPreviewDocument({ rootPath, path, content, ...options });
      const close = async () => {
        await desktop.revokeFileUrl({ url });
      };
      // An abort can't stop the request once it is sent. The URL it produced is released here,
      // because the throw below keeps the caller from ever getting `close`.
      if (signal.aborted) await close();
      signal.throwIfAborted();
      // The caller now owns the URL and has to call `close` when the preview ends.
      return { url, close };
    },
  } satisfies DocumentProjectionPort);
}
