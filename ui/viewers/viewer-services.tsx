import { createContext, use, useMemo, type ReactNode } from 'react';
import type { AppPreviewController } from '../core/app-preview.ts';
import type { DataPort, OfficeDocumentConverter } from '../core/data-port.ts';
import type {
  DatabasePreviewPort,
  DocumentAssetImportPort,
  DocumentProjectionPort,
} from '../core/preview-services.ts';

/** What a viewer can ask for, besides the document that it is given. Whatever is null, the host does not have. */
export interface ViewerServices {
  /** Goes through what lies around the document. */
  readonly folders: FolderReader | null;
  /** Stores the images that go into the document. */
  readonly assets: DocumentAssetImportPort | null;
  readonly database: DatabasePreviewPort | null;
  readonly documentProjection: DocumentProjectionPort | null;
  readonly appPreview: AppPreviewController | null;
  readonly convertOfficeDocument: OfficeDocumentConverter | null;
  /** Another one means that the document has been read anew: what a viewer has opened on its own is out of date. */
  readonly revision: number;
}

export type FolderReader = Required<Pick<DataPort, 'listFolders' | 'readTexts'>>;

const NO_STORAGE: DataPort = { listChildren: async () => [] };
const ViewerServicesContext = createContext(findServices(NO_STORAGE, 0));

interface ViewerServicesBoundaryProps {
  /** The storage of the document. */
  readonly dataPort: DataPort;
  readonly revision: number;
  readonly children: ReactNode;
}

export function ViewerServicesBoundary({
  dataPort,
  revision,
  children,
}: ViewerServicesBoundaryProps): ReactNode {
  const services = useMemo(() => findServices(dataPort, revision), [dataPort, revision]);
  return <ViewerServicesContext value={services}>{children}</ViewerServicesContext>;
}

export function useViewerServices(): ViewerServices {
  return use(ViewerServicesContext);
}

function findServices(port: DataPort, revision: number): ViewerServices {
  const { listFolders, readTexts, previewServices } = port;
  return {
    folders: listFolders && readTexts ? { listFolders, readTexts } : null,
    assets: port.editorAssets ?? null,
    database: previewServices?.database ?? null,
    documentProjection: previewServices?.documentProjection ?? null,
    appPreview: port.appPreview ?? null,
    convertOfficeDocument: port.convertOfficeDocumentToDocx ?? null,
    revision,
  };
}
