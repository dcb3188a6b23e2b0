/*
 * Joins the data ports of all folders in the window into one port whose paths are resource URIs. A
 * call looks up the innermost folder that holds its URI, then goes to that folder's port with the
 * path inside the folder. Nodes and paths that come back are relative to the folder, so they are
 * turned into URIs again before they are returned. A move has to stay within one folder, while a
 * copy between two folders bypasses the ports and goes through the desktop bridge. The port map is
 * keyed by folder id.
 */
import { codedError } from '#shared/coded-error.ts';
import type { WorkspaceFileBridge } from '#shared/files/workspace-file-bridge.ts';
import type { DataNode } from '#ui/core/data-node.ts';
import type { DataPort } from '#ui/core/data-port.ts';
import { assertValidDataResourceReference, isDataResourceUri } from '#ui/core/data-resource-path.ts';
import {
  createWorkspaceResourceUri,
  getWorkspaceResourcePath,
  resourceIdentity,
  type ResourceUri,
} from '#ui/core/resource-uri.ts';
import type { WorkbenchWorkspace, WorkspaceFolder } from '#ui/core/workbench-workspace.ts';
import type { EditorPreviewServices } from '#ui/core/preview-services.ts';
import { getWorkbenchStorageIdentity } from '../projects/close-documents-of-folders.ts';
import { composeWorkbenchAppPreviewController } from '../previews/workbench-app-preview.ts';

/** A resource of the window: the folder that holds it, and its path in there. */
export interface ResolvedWorkspaceResource {
  /**
   * The very object from `workspace.folders`, not a copy, so two results can be compared with
   * `===` to see whether they share a folder.
   */
  readonly folder: WorkspaceFolder;
  /** Null for the folder itself. */
  readonly providerPath: string | null;
  /**
   * A full URI even when the lookup was made with a relative path.
   */
  readonly resourceUri: ResourceUri;
}

/** One data port for all folders of the window. Its paths are resource URIs. */
export function createWorkbenchDataPort(
  workspace: WorkbenchWorkspace,
  ports: ReadonlyMap<string, DataPort>,
  desktop: Pick<WorkspaceFileBridge, 'copyEntryBetweenRoots' | 'revokeFileUrl'>,
) {
  // Throws when the resource lies in no folder, or when its folder has no port in the map. A null
  // path means the folder itself; operations that can't act on that go through `findEntry`.
  function find(resource: string | null) {
    const { folder, providerPath: path } = resolveWorkspaceResource(workspace, resource);
    const port = ports.get(folder.id);
    if (!port) throw new Error(`Workspace Folder ${folder.id} has no storage.`);
    return { folder, port, path };
  }

  /** Fails for a folder of the window itself. */
  function findEntry(resource: string, refusal: string) {
    const { path, ...place } = find(resource);
    if (path === null) throw new Error(refusal);
    return { ...place, path };
  }

  /** Those of the first resources that lie in one folder of the window. */
  function findFirst(resources: readonly string[]) {
    // Every resource is resolved before the cut below, so one outside the window fails the whole
    // call. The list must not be empty, because its first item decides the folder.
    const found = resources.map(find);
    const [{ folder, port }] = found as [ReturnType<typeof find>];
    // For resources in folders A, A, B, A, `end` is 2 and two paths go on. The last one is dropped
    // although it lies in A, so the paths still match the front of the request index by index.
    const end = found.findIndex((each) => each.folder !== folder);
    const own = end < 0 ? found : found.slice(0, end);
    // The folder itself is the empty string in these lists, not null as elsewhere.
    return { folder, port, paths: own.map(({ path }) => path ?? '') };
  }

  // The last argument leads back from a folder id and a relative path to a URI of the window. The
  // id has to belong to a folder of the workspace.
  const appPreview = composeWorkbenchAppPreviewController(ports, findEntry, (folderId, path) => {
    const { uri } = workspace.folders.find(({ id }) => id === folderId)!;
    return createWorkspaceResourceUri(uri, path);
  });
  // The `satisfies Required<...>` at the end makes the compiler demand each optional operation of
  // `DataPort` here, so a newly added one can't be forgotten. Only `appPreview` is exempt, as it
  // may be absent.
  return Object.freeze({
    ...(appPreview && { appPreview }),
    documentPersistence: {
      kind: 'local-fs',
      storageIdentity: getWorkbenchStorageIdentity(workspace.id),
      // Only the path is replaced. Content, base version and change reach the folder's port as
      // they came, and its result, a refusal included, is returned unchanged.
      async persist(request) {
        const { port, path } = findEntry(request.path, NOT_A_FILE);
        return port.documentPersistence!.persist({ ...request, path });
      },
    },
    editorAssets: {
      async importImage(resource, file) {
        const { folder, port, path } = findEntry(resource, NOT_A_FILE);
        const image = await port.editorAssets!.importImage(path, file);
        return { path: createWorkspaceResourceUri(folder.uri, image.path) };
      },
    },
    previewServices: composePreviewServices([...ports.values()], (resource) =>
      findEntry(resource, NOT_A_FILE),
    ),

    async listChildren(resource, most?: number) {
      // Null is the level above all folders. It is answered from the workspace alone, without
      // asking a port, and `most` does not limit it.
      if (resource === null) return workspace.folders.map(describeFolder);
      const { folder, port, path } = find(resource);
      return (await port.listChildren(path, most)).map((node) => nameInWindow(folder, node));
    },
    async listFolders(resources, most) {
      const { folder, port, paths } = findFirst(resources);
      // Operations that are optional in `DataPort` are called with `!`, here and below, so the
      // folder's port is expected to have them.
      const outlines = await port.listFolders!(paths, most);
      return outlines.map((outline) => ({
        ...outline,
        entries: outline.entries.map((node) => nameInWindow(folder, node)),
      }));
    },
    async readTexts(resources) {
      const { port, paths } = findFirst(resources);
      return port.readTexts!(paths);
    },
    async resolveNode(resource) {
      const { folder, port, path } = find(resource);
      // The folder is described from the workspace, so this answer does not touch its storage.
      if (path === null) return describeFolder(folder);
      const node = await port.resolveNode!(path);
      // Null, for an entry that was not found, is passed on as it is.
      return node && nameInWindow(folder, node);
    },
    async readFile(resource, options) {
      const { folder, port, path } = findEntry(resource, NOT_A_FILE);
      const file = await port.readFile!(path, options);
      return { ...file, path: createWorkspaceResourceUri(folder.uri, file.path) };
    },
    async getFileUrl(resource, options) {
      const { port, path } = findEntry(resource, NOT_A_FILE);
      return port.getFileUrl!(path, options);
    },
    async revokeFileUrl(url) {
      // A file URL is not a resource URI and names no folder to look up, so it goes straight to
      // the desktop.
      await desktop.revokeFileUrl({ url });
    },
    async openExternalFile(resource) {
      const { port, path } = findEntry(resource, NOT_A_FILE);
      await port.openExternalFile!(path);
    },
    async revealInFileManager(resource) {
      const { port, path } = find(resource);
      await port.revealInFileManager!(path ?? '');
    },
    async convertOfficeDocumentToDocx(resource, options) {
      const { port, path } = findEntry(resource, NOT_A_FILE);
      return port.convertOfficeDocumentToDocx!(path, options);
    },

    async createFolder(resource) {
      const { port, path } = findEntry(resource, NO_NAME);
      await port.createFolder!(path);
    },
    async createFile(resource, content) {
      const { port, path } = findEntry(resource, NO_NAME);
      await port.createFile!(path, content);
    },
    async instantiateTemplate({ parentPath, ...request }) {
      const { folder, port, path } = find(parentPath);
      // `parentPath` was taken out of the request above, so the port gets the relative path in its
      // place, or null for the folder itself.
      const made = await port.instantiateTemplate!({ ...request, parentPath: path });
      const nameOf = (entry: string) => createWorkspaceResourceUri(folder.uri, entry);
      return {
        ...made,
        rootPath: nameOf(made.rootPath),
        openPath: nameOf(made.openPath),
        createdPaths: made.createdPaths.map(nameOf),
      };
    },
    async importFiles(files, target, options) {
      const { folder, port, path } = find(target);
      const { paths } = await port.importFiles!(files, path, options);
      return { paths: paths.map((imported) => createWorkspaceResourceUri(folder.uri, imported)) };
    },
    async renameNode(resource, nextName) {
      const { port, path } = findEntry(resource, 'A Project root cannot be renamed.');
      await port.renameNode!(path, nextName);
    },
    async deleteNode(resource) {
      const { port, path } = findEntry(resource, 'A Project root cannot be deleted.');
      await port.deleteNode!(path);
    },
    async moveNode(from, to) {
      // A port works inside a single folder, so this has to be settled before either path is
      // handed to one. The code lets callers tell this refusal from other failures.
      if (find(from).folder !== find(to).folder) {
        throw codedError(
          'OTHER_PROJECT',
          'Move across Projects is unavailable. Copy the item, then delete the source.',
        );
      }
      const refusal = 'A Project root cannot be moved.';
      const { port, path } = findEntry(from, refusal);
      const { path: nextPath } = findEntry(to, refusal);
      if (!port.moveNode) throw new Error('Move is unavailable for this provider.');
      await port.moveNode(path, nextPath);
    },
    async copyNode(from, targetFolder, options) {
      const source = findEntry(from, 'A Project root cannot be copied.');
      // The target may be a folder of the window itself, with a null path, whereas the source may
      // not.
      const target = find(targetFolder);
      const nameCopy = (copy: { readonly path: string }) => ({
        path: createWorkspaceResourceUri(target.folder.uri, copy.path),
      });
      // Neither port knows the other's root, so the bridge gets both root paths along with the
      // relative ones. The new path belongs to the target folder in both branches.
      if (source.folder !== target.folder) {
        const between = {
          sourceRootPath: source.folder.workspace.path,
          targetRootPath: target.folder.workspace.path,
          fromPath: source.path,
          targetFolderPath: target.path,
        };
        return nameCopy(await desktop.copyEntryBetweenRoots({ ...between, ...options }));
      }
      if (!source.port.copyNode) throw new Error('Copy is unavailable for this provider.');
      return nameCopy(await source.port.copyNode(source.path, target.path, options));
    },
  } satisfies Required<Omit<DataPort, 'appPreview'>>);
}

/** The preview services of all folders as one. A service that no folder has is absent. */
function composePreviewServices(
  ports: readonly DataPort[],
  find: (resource: string) => { readonly port: DataPort; readonly path: string },
): EditorPreviewServices {
  const services: Required<EditorPreviewServices> = {
    documentProjection: {
      async create(resource, ...rest) {
        const { port, path } = find(resource);
        return port.previewServices!.documentProjection!.create(path, ...rest);
      },
    },
    database: {
      async open(resource, signal) {
        const { port, path } = find(resource);
        return port.previewServices!.database!.open(path, signal);
      },
    },
  };
  // Looks for the key, not its value, so a port without a service has to leave the key out. One
  // folder with the service is enough for it to be offered.
  const isThere = (name: string) => ports.some(({ previewServices = {} }) => name in previewServices);
  return Object.fromEntries(Object.entries(services).filter(([name]) => isThere(name)));
}

const NOT_A_FILE = 'A Project root is not a document.';
const NO_NAME = 'Name is required.';

export function resolveWorkspaceResource(
  workspace: WorkbenchWorkspace,
  resource: string | null,
): ResolvedWorkspaceResource {
  const found = findWorkspaceResource(workspace, resource);
  if (!found) throw new Error('Resource is outside the current Workbench Workspace.');
  return found;
}

/**
 * Finds the innermost folder that holds the resource; null for one whose folder has left the window. With one folder, a
 * relative path is allowed too.
 */
export function findWorkspaceResource(
  { folders }: WorkbenchWorkspace,
  resource: string | null,
): ResolvedWorkspaceResource | null {
  if (!isDataResourceUri(resource)) {
    assertValidDataResourceReference(resource);
    const [only, ...others] = folders;
    // With one folder, "a.md" can only mean that folder's file. With two it could lie in either,
    // so it is refused below rather than guessed.
    if (only && others.length === 0) {
      const resourceUri = resource ? createWorkspaceResourceUri(only.uri, resource) : only.uri;
      // Null and the empty string both name the folder itself and give a null `providerPath`.
      return { folder: only, providerPath: resource || null, resourceUri };
    }
    throw new TypeError(
      'A provider-relative path is ambiguous in a multi-Folder Workspace. Use a Resource URI.',
    );
  }
  // Folders may be nested. With folders ending in `/w` and `/w/docs`, a resource `/w/docs/a.md`
  // lies in both; both URIs lead to it, so the longer one is the deeper folder and wins.
  const [innermost] = folders
    .filter(({ uri }) => resourceIdentity.isEqualOrParent(resource, uri))
    .toSorted((one, other) => other.uri.length - one.uri.length);
  if (!innermost) return null;
  // The path is empty when the resource is the folder itself, and becomes null as the interface
  // promises.
  const providerPath = getWorkspaceResourcePath(innermost.uri, resource) || null;
  return { folder: innermost, providerPath, resourceUri: resource };
}

function describeFolder({ id, uri, name }: WorkspaceFolder): DataNode {
  return {
    id: uri,
    name,
    path: uri,
    type: 'folder',
    resourceUri: uri,
    workspaceFolderId: id,
    workspaceFolderRoot: true,
  };
}

/**
 * The id is replaced along with the path, since two folders may each hold a "README.md" and the
 * relative names would clash in one window.
 */
function nameInWindow({ id, uri }: WorkspaceFolder, node: DataNode): DataNode {
  const resourceUri: ResourceUri = createWorkspaceResourceUri(uri, node.path);
  return { ...node, id: resourceUri, path: resourceUri, resourceUri, workspaceFolderId: id };
}
