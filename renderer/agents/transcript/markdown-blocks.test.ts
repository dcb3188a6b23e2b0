/*
 * Holds the splitter to two promises: a text that arrives in pieces ends in the same blocks as the
 * whole one, and markup too deep for the parser gets a block of its own.
 */
import { expect, test } from 'vitest';
import { splitMarkdownBlocks, type MarkdownBlocks } from './markdown-blocks.ts';

const TEXT = `# Plan

One paragraph
of two lines, with a [link][x].

- an item

- another

\`\`\`ts
const a = 1;

- no item
\`\`\`

| a | b |
|---|---|
| 1 | 2 |

[x]: https://example.org
Last.
`;

test('an answer that streams ends in the same blocks as one that is there at once', () => {
  const whole = splitMarkdownBlocks(TEXT);
  expect(whole.blocks.map((block) => block.split('\n')[0])).toEqual([
    '# Plan',
    'One paragraph',
    '- an item',
    '```ts',
    '| a | b |',
    '[x]: https://example.org',
    'Last.',
  ]);
  for (const step of [1, 7, 40]) {
    let streamed: MarkdownBlocks | undefined;
    // Runs on past the end by less than a step, so that the last slice is the whole text whatever
    // the step.
    for (let end = 0; end < TEXT.length + step; end += step) {
      streamed = splitMarkdownBlocks(TEXT.slice(0, end), streamed);
      expect(streamed.blocks.join('')).toBe(TEXT.slice(0, end));
    }
    expect(streamed).toEqual(whole);
  }
});

test('what would stop the page stands apart from what can be read', () => {
  // The middle line has 3,000 list marks where 100 in a row already count as hostile.
  const { blocks } = splitMarkdownBlocks(`Before.\n\n${'- '.repeat(3_000)}\n\nAfter *it*.`);
  expect(blocks.map((block) => block.slice(0, 9).trim())).toEqual(['Before.', '- - - - -', 'After *it']);
});
