import type { DataPort } from '../../core/data-port.ts';
import { getDataResourceParent } from '../../core/data-resource-path.ts';
import type { DocumentAssetImportPort } from '../../core/preview-services.ts';

const MAX_IMAGE_BYTES = 20 * 1024 * 1024;
// oxlint-disable-next-line no-control-regex -- they are what is refused
const UNSAFE_PATH = /^$|^\/|^[a-z][a-z\d+.-]*:|[\\\u0000-\u001F]|(^|\/)\.{0,2}(\/|$)/i;

/** Stores an image beside the document that shows it, under a name that nothing else has. */
export function createDocumentAssetImportPort(
  importFiles: NonNullable<DataPort['importFiles']>,
): DocumentAssetImportPort {
  return Object.freeze({
    async importImage(documentPath: string, file: File) {
      const isPossible = !UNSAFE_PATH.test(documentPath) && file.size > 0 && file.size <= MAX_IMAGE_BYTES;
      const type = isPossible ? await readImageType(file) : null;
      if (type === null) throw new Error('invalid-image');

      const folder = getDataResourceParent(documentPath);
      const name = `image-${crypto.randomUUID()}.${type}`;
      // The very file: only through it does the host find its place on the machine.
      const { paths } = await importFiles([file], folder, { preferredName: name });
      const path = folder ? `${folder}/${name}` : name;
      if (paths.length !== 1 || paths[0] !== path) throw new Error('invalid-image-result');
      return { path };
    },
  });
}

/** By what the file begins with; its name may say anything. */
async function readImageType(file: File): Promise<string | null> {
  const start = String.fromCharCode(...new Uint8Array(await file.slice(0, 16).arrayBuffer()));
  if (start.startsWith('\u0089PNG\r\n\u001A\n')) return 'png';
  if (start.startsWith('\u00FF\u00D8\u00FF')) return 'jpg';
  if (/^GIF8[79]a/.test(start)) return 'gif';
  return start.startsWith('RIFF') && start.slice(8, 12) === 'WEBP' ? 'webp' : null;
}
