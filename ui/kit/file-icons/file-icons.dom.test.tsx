/*
 * Checks the icons from outside, through contexts, stored theme ids and static markup, so that no
 * browser layout is needed. The tables pair an input with the outcome expected of it.
 */
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { createFileIconContext, FILE_VISUAL_KINDS, type FileIconThemeId } from './file-icon-model.ts';
import { FILE_ICON_THEMES, parseFileIconThemeId } from './file-icon-themes.ts';
import { FileGlyphIcon, FilePreviewIcon } from './file-icons.tsx';

// An undefined kind means that only the label is checked. `PARQ` shows the cut to four letters,
// and `assets` gets `FILE` because folders have neither a label of their own nor, here, an
// extension.
test.each([
  ['notes.txt', undefined, 'text', 'TXT'],
  ['data.parquet', undefined, undefined, 'PARQ'],
  ['ends in a dot.', undefined, 'file', 'FILE'],
  ['report', 'pdf', 'pdf', 'PDF'],
  ['assets', 'folder', 'folder', 'FILE'],
])('%s (%s) is a file of its kind', (name, type, kind, label) => {
  const context = createFileIconContext(name, type, 18);
  expect(context.label).toBe(label);
  if (kind) expect(context.kind).toBe(kind);
});

// Ids are case-sensitive, and `toString` must fail although every object inherits it: only own
// keys count.
test('stored themes are read, old names too', () => {
  expect(['lines', 'vscode', 'Lines', 'toString', '', null].map(parseFileIconThemeId)).toEqual([
    'lines',
    'semantic',
    null,
    null,
    null,
    null,
  ]);
});

test('every theme draws every kind, small and large, unseen by screen readers', () => {
  for (const { id } of FILE_ICON_THEMES) {
    // With an empty name the type alone has to lead to the kind.
    for (const kind of FILE_VISUAL_KINDS) {
      const glyph = renderToStaticMarkup(<FileGlyphIcon name="" type={kind} theme={id} />);
      // The anchor demands that the SVG itself is outermost, without a wrapper.
      expect(glyph, `${id} ${kind}`).toMatch(/^<svg [^>]*aria-hidden="true"/);
      expect(renderToStaticMarkup(<FilePreviewIcon name="" type={kind} theme={id} />)).toContain('<');
    }
  }
});

// `lines` replaces the preview of markdown only, so JSON still shows its text through the default
// theme.
test.each<[FileIconThemeId, string, boolean]>([
  ['default', 'a.md', true],
  ['lines', 'a.md', false],
  ['lines', 'a.json', true],
  ['semantic', 'a.md', false],
  ['default', 'a.txt', false],
])('in the theme %s, %s shows the beginning of its text: %s', (theme, name, shows) => {
  const preview = renderToStaticMarkup(<FilePreviewIcon name={name} theme={theme} snippet="Hello" />);
  expect(preview.includes('Hello')).toBe(shows);
});

// Zero must leave out the whole badge, not print a 0.
test.each([
  [0, false],
  [3, true],
])('a folder with %s things inside counts them: %s', (childrenCount, shows) => {
  const folder = renderToStaticMarkup(
    <FilePreviewIcon name="docs" type="folder" childrenCount={childrenCount} />,
  );
  expect(folder.includes('mv-folder-preview__count')).toBe(shows);
});
