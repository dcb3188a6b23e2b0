/*
 * Checks where an imported image is stored, what is refused before anything is imported, and that
 * a result under another name is an error. The import function is a mock that answers with the
 * path it was asked for, unless a test renames it.
 */
import { expect, test, vi } from 'vitest';
import { createDocumentAssetImportPort } from './document-asset-import.ts';

const PNG = '\u0089PNG\r\n\u001A\n';

function setUp(rename = (path: string) => path) {
  const importFiles = vi.fn(
    async (_: readonly File[], folder: string | null, options?: { readonly preferredName?: string }) => ({
      paths: [rename([folder, options?.preferredName].filter(Boolean).join('/'))],
    }),
  );
  return { importFiles, port: createDocumentAssetImportPort(importFiles) };
}

const fileOf = (start: string, size = start.length) =>
  new File(
    [Uint8Array.from(start, (character) => character.charCodeAt(0)), new Uint8Array(size - start.length)],
    'a.png',
  );

test.each([
  ['notes/today.html', PNG, /^notes\/image-[\da-f-]{36}\.png$/],
  ['today.html', '\u00FF\u00D8\u00FF\u00E0', /^image-[\da-f-]{36}\.jpg$/],
  ['today.html', 'RIFF....WEBPVP8 ', /\.webp$/],
])('an image for %s is stored beside it', async (documentPath, start, path) => {
  const { port, importFiles } = setUp();
  const file = fileOf(start);
  expect((await port.importImage(documentPath, file)).path).toMatch(path);
  // The same object, not a copy with equal bytes.
  expect(importFiles.mock.calls[0]![0][0]).toBe(file);
});

// Bad paths, unknown or empty content, and one byte more than the limit of 20 MiB.
test.each([
  ['../a.html', PNG, undefined],
  ['a//b.html', PNG, undefined],
  ['file:///a.html', PNG, undefined],
  ['a.html', 'text', undefined],
  ['a.html', '', undefined],
  ['a.html', PNG, 20 * 1024 * 1024 + 1],
])('refuses for %j what begins with %j', async (documentPath, start, size) => {
  const { port, importFiles } = setUp();
  await expect(port.importImage(documentPath, fileOf(start, size))).rejects.toThrow('invalid-image');
  expect(importFiles).not.toHaveBeenCalled();
});

test('notices when the image has got another name', async () => {
  const { port } = setUp((path) => `${path}.copy`);
  await expect(port.importImage('a.html', fileOf(PNG))).rejects.toThrow('invalid-image-result');
});
