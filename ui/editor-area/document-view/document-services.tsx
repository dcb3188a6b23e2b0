import { createContext, useContext, useMemo, type ReactNode } from 'react';
import type { DocumentAssetImportPort, EditorPreviewServices } from '../../core/viewer-services.ts';

interface EditorPreviewServicesValue {
  readonly services?: EditorPreviewServices | undefined;
  /** Another one means that the document has been read anew: what a viewer has opened on its own is out of date. */
  readonly revision: number;
}

const PreviewServicesContext = createContext<EditorPreviewServicesValue>({ revision: 0 });
const AssetImportContext = createContext<DocumentAssetImportPort | null>(null);

export function EditorPreviewServicesBoundary({
  services,
  revision = 0,
  children,
}: Partial<EditorPreviewServicesValue> & { readonly children: ReactNode }): ReactNode {
  const value = useMemo(() => ({ services, revision }), [services, revision]);
  return <PreviewServicesContext value={value}>{children}</PreviewServicesContext>;
}

/**
 * A service that is missing is one that the host does not have.
 *
 * @public for database and web page viewers
 */
export function useEditorPreviewServices(): EditorPreviewServicesValue {
  return useContext(PreviewServicesContext);
}

export function DocumentAssetImportBoundary({
  port = null,
  children,
}: {
  readonly port?: DocumentAssetImportPort | null | undefined;
  readonly children: ReactNode;
}): ReactNode {
  return <AssetImportContext value={port}>{children}</AssetImportContext>;
}

/**
 * Null where no image can be stored: then none is offered.
 *
 * @public for viewers that edit pages
 */
export function useDocumentAssetImport(): DocumentAssetImportPort | null {
  return useContext(AssetImportContext);
}
