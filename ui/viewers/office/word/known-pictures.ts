import JSZip from 'jszip';

/**
 * Some programs store a picture in a form of their own, and once more for all others. Leaves only the second one: the
 * renderer finds neither, and shows nothing at all of such a document.
 */
export async function takeKnownPictures(bytes: ArrayBuffer): Promise<ArrayBuffer> {
  const files = await JSZip.loadAsync(bytes);
  const parts = files.file(/^word\/[^/]*\.xml$/).map(async (part) => {
    const source = new DOMParser().parseFromString(await part.async('string'), 'text/xml');
    const pictures = Array.from(source.getElementsByTagNameNS('*', 'AlternateContent')).filter(
      ({ parentElement }) => parentElement?.localName === 'pic',
    );
    if (pictures.length === 0) return;
    for (const picture of pictures) {
      picture.replaceWith(...(picture.getElementsByTagNameNS('*', 'Fallback')[0]?.children ?? []));
    }
    files.file(part.name, new XMLSerializer().serializeToString(source));
  });
  await Promise.all(parts);
  return files.generateAsync({ type: 'arraybuffer' });
}
