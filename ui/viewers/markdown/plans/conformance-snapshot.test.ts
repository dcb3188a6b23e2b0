/*
 * Checks the snapshot of a small document and what each surface makes of it. A real editor state
 * is built with dialect and language, so parser, features and plans all take part.
 */
import { EditorState } from '@codemirror/state';
import { expect, test } from 'vitest';
import { markdownDialectFacet } from '../contract/dialect.ts';
import { markdownLanguageExtension } from '../editor/language.ts';
import {
  getMarkdownConformanceSnapshot,
  projectMarkdownConformanceSurface,
  type MarkdownConformanceSurface,
} from './conformance-snapshot.ts';
import { getMarkdownFeatureComposition } from './feature-composition.ts';

test('a document means the same everywhere, and no surface shows more of it than the editor', () => {
  const doc = '# A **b**\n\n---\n\n\\*';
  const extensions = [
    markdownDialectFacet.of('dervalin-mdx'),
    markdownLanguageExtension(getMarkdownFeatureComposition('dervalin-mdx')),
  ];
  const snapshot = getMarkdownConformanceSnapshot(EditorState.create({ doc, extensions }));
  expect(snapshot).toMatchObject({ dialect: 'dervalin-mdx', sourceLength: doc.length });
  // The ranges are compared as text, which also checks the order: the heading starts at 0, the
  // bold text inside it at 4.
  expect(snapshot.entries.map(({ kind, from, to }) => [kind, doc.slice(from, to)])).toEqual([
    ['heading', '# A **b**'],
    ['strong', '**b**'],
    ['rule', '---'],
    ['escape', '\\*'],
  ]);
  const show = (surface: MarkdownConformanceSurface) =>
    projectMarkdownConformanceSurface(snapshot, surface).map(({ disposition }) => disposition);
  expect(show('live-editable')).toEqual(['preserve-source', 'render', 'render', 'render']);
  expect(show('live-read-only')).toEqual(show('live-editable'));
  // The rule is a block, so a fragment keeps its source, while the inline entries are still drawn.
  expect(show('fragment')).toEqual(['preserve-source', 'render', 'preserve-source', 'render']);
  expect(new Set(show('export'))).toEqual(new Set(['preserve-source']));
  // The heading stays source even in the index, because that case is decided before the surface is
  // considered.
  expect(show('index')).toEqual(['preserve-source', 'semantic-only', 'semantic-only', 'semantic-only']);
});
