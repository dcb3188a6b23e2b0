import path from 'node:path';
import { openWorkspaceFileRevision, statWorkspaceFile } from '#local-api/workspace/workspace-reads.ts';
import type { AppWindow, DesktopRuntime } from '#runtime/port.ts';
import { codeOf, failureOf, type Failure } from '#shared/coded-error.ts';
import type { ViewerDocumentMeta } from '#shared/plug-ins/viewer-host-api.ts';
import type { ViewerPackContribution } from '#shared/plug-ins/viewer-pack-records.ts';
import { createTurns } from '#shared/turns.ts';
import {
  createOverlaidPage,
  type OverlaidPage,
  type OverlaidPageSetup,
} from '../windows/native-surfaces/overlaid-page.ts';
import { createPackFiles, PLUGIN_PROTOCOL_SCHEME } from './pack-files.ts';
import {
  createViewerPackResourceBroker,
  RESOURCE_PROTOCOL_SCHEME,
  type ViewerPackResourceBroker,
} from './resource-broker.ts';

export interface PackViewSetup extends OverlaidPageSetup {
  readonly runtime: OverlaidPageSetup['runtime'] & Pick<DesktopRuntime, 'facts' | 'pageAddress'>;
  /** Fails for whatever was not in the signed archive, or is no longer as it was there. */
  readonly readPackageFile: (pluginId: string, contentHash: string, path: string) => Promise<Uint8Array>;
}

export interface ShownDocument {
  readonly contribution: ViewerPackContribution;
  /** A folder that the page of the window may use. */
  readonly rootPath: string;
  readonly relativePath: string;
}

interface PackViewEvents {
  readonly onEnded: (failure: Failure | null) => void;
  readonly onPress: () => void;
}

/** A document as the pack was last given it. */
interface ShownVersion {
  readonly document: ViewerDocumentMeta;
  readonly resource: ViewerPackResourceBroker;
}

/** A pack that shows a document. It reaches its own files and this document, and nothing else. */
export interface PackView extends ShownDocument, Pick<OverlaidPage, 'page' | 'place' | 'end'> {
  /** Completes when the page of the pack has loaded. Called again, it begins anew if the document has changed. */
  load(): Promise<void>;
  getVersion(): ShownVersion;
}

export function createPackView(
  { runtime, surfaces, readPackageFile }: PackViewSetup,
  window: AppWindow,
  shown: ShownDocument,
  events: PackViewEvents,
): PackView {
  const { contribution, rootPath, relativePath } = shown;
  const { pluginId, contentHash, viewer } = contribution;
  const files = createPackFiles({
    contribution,
    windowOrigin: new URL(runtime.pageAddress('index.html')).origin,
    async readFile(file) {
      try {
        return await readPackageFile(pluginId, contentHash, file);
      } catch (error) {
        // The page would go on without its scripts, and show nothing.
        if (codeOf(error) === 'VIEWER_PACK_DAMAGED') events.onEnded(failureOf(error));
        throw error;
      }
    },
  });
  const admitted = [files.root, `${RESOURCE_PROTOCOL_SCHEME}://`, 'data:', 'blob:'];
  const usesGraphics = viewer.runtime.some((ability) => ability === 'webgl' || ability === 'webgpu');
  const { page, session, load, ...overlaid } = createOverlaidPage({ runtime, surfaces }, window, {
    bridge: path.join(runtime.facts.folders.application, 'out/bridge/viewer.js'),
    allow: usesGraphics ? ['webgl'] : [],
    admits: ({ address }) => admitted.some((start) => address.startsWith(start)),
    ...events,
  });
  page.on('navigate', (event) => {
    if (event.frame !== page.mainFrame || !event.address.startsWith(files.root)) event.refuse();
  });
  session.serve(PLUGIN_PROTOCOL_SCHEME, files.answer);
  session.serve(RESOURCE_PROTOCOL_SCHEME, (request) => getVersion().resource.answer(request));

  const inTurn = createTurns(1);
  let version: ShownVersion | null = null;
  function getVersion(): ShownVersion {
    if (version === null) throw new Error('The document has not been read yet.');
    return version;
  }

  async function loadChanged(): Promise<void> {
    const { path: id, name, mimeType, size, revision } = await statWorkspaceFile(rootPath, relativePath);
    if (version?.document.revision === revision) return;
    const openFile = () => openWorkspaceFileRevision(rootPath, relativePath, revision);
    version = {
      document: { id, name, mimeType, sizeBytes: size, revision },
      resource: createViewerPackResourceBroker(openFile, mimeType, revision),
    };
    await load(files.entry);
  }

  return Object.freeze({ ...shown, ...overlaid, page, load: () => inTurn(loadChanged), getVersion });
}
