import type { WorkspaceFileBridge } from '#shared/files/workspace-file-bridge.ts';
import type { OfficeDocumentConverter } from '#ui/core/data-port.ts';

/** Converts in the main process; an abort ends the conversion there too. */
export function createOfficeConverter(
  rootPath: string,
  desktop: WorkspaceFileBridge,
): OfficeDocumentConverter {
  return async (path, { signal } = {}) => {
    signal?.throwIfAborted();
    const requestId = crypto.randomUUID();
    const cancel = (): void => {
      desktop.cancelOfficeDocumentToDocxConversion({ requestId }).catch(() => {}); // it has ended
    };
    signal?.addEventListener('abort', cancel, { once: true });
    try {
      const { bytes, warnings } = await desktop.convertOfficeDocumentToDocx({ rootPath, path, requestId });
      return { arrayBuffer: new Uint8Array(bytes).buffer, warnings };
    } finally {
      signal?.removeEventListener('abort', cancel);
      signal?.throwIfAborted();
    }
  };
}
