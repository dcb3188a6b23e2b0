/*
 * Holds the table of picture paths against the files found under public/assets, then checks how a
 * path is joined to a base and which paths are refused.
 */
import { expect, test } from 'vitest';
import { RENDERER_ASSET_PATHS, resolveRendererPublicAssetUrl } from './renderer-assets.ts';

test('every picture exists', () => {
  const paths = JSON.stringify(RENDERER_ASSET_PATHS).match(/assets\/[^"]+/g);
  const files = Object.keys(import.meta.glob('/public/assets/**/*')).map((file) =>
    file.slice('/public/'.length),
  );
  // Sorted equality works both ways: a file that the table lacks fails here too, and so does a
  // path listed twice.
  expect(paths?.toSorted()).toEqual(files.toSorted());
});

test('a path is put behind the base, with one slash between them', () => {
  expect(resolveRendererPublicAssetUrl('assets/a.svg')).toBe('./assets/a.svg');
  expect(resolveRendererPublicAssetUrl('assets/a.svg', '/page')).toBe('/page/assets/a.svg');
});

test.each(['', '/a', 'a//b', 'a/', './a', 'a/../../b', 'a\\b', 'a?b', 'a#b', 'C:a', 'https:a'])(
  'refuses %j, which may lead elsewhere',
  (path) => {
    expect(() => resolveRendererPublicAssetUrl(path)).toThrow(`repository-relative paths: ${path}`);
  },
);
