/*
 * Checks the file's ending against what the platform can convert, then has the main process
 * convert it under a fresh id, by which an abort can name that one conversion.
 */
import { codedError } from '#shared/coded-error.ts';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import type { OfficeDocumentConverter } from '#ui/core/data-port.ts';

/** Converts in the main process; an abort ends the conversion there too. */
export function createOfficeConverter(rootPath: string, desktop: DesktopBridge): OfficeDocumentConverter {
  return async (path, { signal } = {}) => {
    signal?.throwIfAborted();
    const { documentConversion } = await desktop.getPlatformCapabilities();
    // Only the path is put in lower case, so the supported endings have to be in lower case
    // already.
    if (!documentConversion.supportedInputs.some((ending) => path.toLowerCase().endsWith(ending))) {
      throw codedError('CONVERSION_UNSUPPORTED', 'This system has no program that converts such a file.');
    }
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
      // Throwing here replaces both a result and another error, so a caller who aborted gets the
      // abort reason however the conversion ended.
      signal?.throwIfAborted();
    }
  };
}
