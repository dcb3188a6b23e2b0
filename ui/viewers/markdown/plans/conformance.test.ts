/*
 * Checks the snapshot and its projections for a document with inline text and several blocks of
 * HTML. It covers the HTML profile of each entry and how the surfaces differ for inline marks,
 * drawn blocks and blocks that stay source.
 */
import { EditorState } from '@codemirror/state';
import { expect, test } from 'vitest';
import { markdownDialectFacet } from '../contract/dialect.ts';
import { markdownLanguageExtension } from '../editor/language.ts';
import { getMarkdownConformanceSnapshot, projectMarkdownConformanceSurface } from './conformance.ts';
import { getMarkdownFeatureComposition } from './feature-composition.ts';

test('every surface shows at most what the editor shows, at the same places', () => {
  // The blank lines between the parts matter: they end each HTML block, so that the next one
  // becomes an entry of its own.
  const doc = [
    'a **b** &c',
    '<p><img src="a.png"></p>',
    '<p>a</p>',
    '<iframe src="https://a.example/"></iframe>',
    '<form>a</form>',
  ].join('\n\n');
  const language = markdownLanguageExtension(getMarkdownFeatureComposition('dervalin-mdx'));
  const extensions = [markdownDialectFacet.of('dervalin-mdx'), language];
  const snapshot = getMarkdownConformanceSnapshot(EditorState.create({ doc, extensions }));
  expect(snapshot).toMatchObject({ dialect: 'dervalin-mdx', sourceLength: doc.length });
  // Null has two causes here: the bold text is no block, and the form is HTML that isn't drawn.
  // The `&c` yields no entry.
  expect(snapshot.entries.map(({ kind, htmlProfile }) => [kind, htmlProfile])).toEqual([
    ['strong', null],
    ['htmlBlock', 'safe-block-with-media'],
    ['htmlBlock', 'safe-block'],
    ['webEmbed', 'external-web-embed'],
    ['htmlBlock', null],
  ]);
  const show = (surface: Parameters<typeof projectMarkdownConformanceSurface>[1]) => {
    const entries = projectMarkdownConformanceSurface(snapshot, surface);
    // Picks one example of each case: the inline mark, the drawn block with an image, and the form
    // that stays source.
    return [entries[0], entries[1], entries[4]].map((entry) => entry!.disposition);
  };
  expect(show('live-read-only')).toEqual(['render', 'render', 'preserve-source']);
  expect(show('fragment')).toEqual(['render', 'preserve-source', 'preserve-source']);
  expect(show('export')).toEqual(['preserve-source', 'preserve-source', 'preserve-source']);
  expect(show('index')).toEqual(['semantic-only', 'semantic-only', 'preserve-source']);
});
