/*
 * Reads short documents with the CodeMirror Markdown language, set up with the features of one
 * composition, and checks what is reported about `<Tabs>` in them. Two small builders make the
 * source text, `read` turns it into a list of component data, and the tests compare that with the
 * status, diagnostic and tabs they expect. The last test bounds the time instead.
 */
import { ensureSyntaxTree } from '@codemirror/language';
import { EditorState } from '@codemirror/state';
import { expect, test } from 'vitest';
import { markdownLanguageExtension } from '../../editor/language.ts';
import { getMarkdownFeatureComposition } from '../../plans/feature-composition.ts';
import { getMarkdownElementsInRange } from '../../syntax/collect-elements.ts';

function read(doc: string) {
  const features = getMarkdownFeatureComposition('dervalin-mdx');
  const created = EditorState.create({ doc, extensions: markdownLanguageExtension(features) });
  // Moves the parser inside the state on to the end of the text, for at most five seconds; the
  // tree it returns is not needed here.
  ensureSyntaxTree(created, doc.length, 5000);
  const { state } = created.update({}); // it takes what has been read since
  return getMarkdownElementsInRange(state, 0, doc.length).flatMap((element) =>
    element.kind === 'mdxComponent' ? [element.blockData.component] : [],
  );
}

const tab = (label: string, content: string) => `<Tab label=${label}>${content}</Tab>`;
const tabs = (...parts: readonly string[]) => `<Tabs>\n${parts.join('\n\n')}\n</Tabs>`;

test('tabs are read with all that stands between their tags', () => {
  // The closing tags in the fence are code, so the first tab has to run on past them to its own
  // `</Tab>`.
  const code = '\n\n```html\n</Tab>\n</Tabs>\n```\n';
  const source = tabs(tab('"A \'b\'"', code), "<Tab\n  label='C'>\n<Card>x</Card> <b>y</b></Tab>");
  expect(read(`Text\n${source}\nMore <b>text</b>\n\n${tabs(tab('"D"', 'd'))}`)).toMatchObject([
    {
      status: 'complete',
      source,
      tabs: [
        { label: "A 'b'", content: code },
        { label: 'C', content: '\n<Card>x</Card> <b>y</b>' },
      ],
    },
    { tabs: [{ label: 'D', content: 'd' }] },
  ]);
});

test.each([
  [tabs(), 'unsupported', 'Tabs requires one or more Tab children'],
  [tabs('words', tab('"A"', 'a')), 'unsupported', 'Tabs accepts only Tab children'],
  [tabs(tab('"A"', 'a'), 'words'), 'unsupported', 'Tabs accepts only Tab children'],
  [tabs('<Tab label="A" />'), 'unsupported', 'Tabs accepts only paired Tab children'],
  [tabs(tab('{name}', 'a')), 'unsupported', 'Tab requires one bounded literal label prop'],
  [tabs(tab('"A" id="b"', 'a')), 'unsupported', 'Tab requires one bounded literal label prop'],
  [tabs(tab(`"${'A'.repeat(201)}"`, 'a')), 'unsupported', 'Tab requires one bounded literal label prop'],
  [tabs(...Array.from({ length: 65 }, () => tab('"A"', 'a'))), 'unsupported', 'Tabs child limit exceeded'],
  [`<Tabs a="b">\n${tab('"A"', 'a')}\n</Tabs>`, 'unsupported', 'Tabs does not accept props or expressions'],
  ['<Card>\nx\n</Card>', 'unsupported', 'component Card is not registered'],
  [`${tabs(tab('"A"', 'a'))} words`, 'malformed', 'content follows the Tabs closing tag'],
  [`<Tabs>\n${tab('"A"', 'a')}\n\nwords`, 'malformed', 'component Tabs is not closed'],
  ['<Tabs>\n<Tab label="A">\n</Tabs>\n</Tab>', 'malformed', 'component closing tag Tabs is mismatched'],
])('what is no set of tabs stays as it is: %#', (doc, status, diagnostic) => {
  // Arrays match only at equal length, so each document must give exactly one component, and a
  // refused one shows none of its tabs.
  expect(read(doc)).toMatchObject([{ status, diagnostic, tabs: [] }]);
});

test('tags that nobody closes hold up nobody', () => {
  const start = performance.now();
  // If each unclosed tag were followed to the end of the text, the time would grow with the square
  // of their number.
  read('<Tab label="a\n'.repeat(10_000));
  read('<Tabs>\n'.repeat(10_000));
  expect(performance.now() - start).toBeLessThan(10_000);
});
