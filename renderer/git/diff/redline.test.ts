/*
 * Checks the redline in two ways. A table of small patches is parsed, built and printed as a
 * string to compare, and a longer change is built directly from lines so that both of its texts
 * can be recovered from the segments.
 */
import { expect, test } from 'vitest';
import type { GitDiffLine } from '#shared/git/workspace-git-history.ts';
import { buildRedline } from './redline.ts';

/** As a patch: "-" before removed lines, "+" before added ones, "@" between two places. */
const patch = (text: string): GitDiffLine[] =>
  text.split('\n').map((line) => ({
    kind: ({ '-': 'remove', '+': 'add', '@': 'hunk' } as const)[line[0]!] ?? 'context',
    text: line.slice(1),
  }));

/**
 * Prints one passage per line, and an ellipsis for a null passage. All three notations are made
 * for a segment, and its kind picks one.
 */
const draw = (text: string): string =>
  buildRedline(patch(text))
    .map((passage) =>
      passage
        ? passage.segments
            .map(({ kind, text: part }) => ({ equal: part, add: `{+${part}+}`, remove: `[-${part}-]` })[kind])
            .join('')
        : '…',
    )
    .join('\n');

test.each([
  ['a word', '-It is about 400 metres.\n+It is 420 metres.', 'It is [-about 400-]{+420+} metres.'],
  [
    'several words in a row',
    '-Mown every fortnight since 2009.\n+Mown twelve times a year since 2009.',
    'Mown [-every fortnight-]{+twelve times a year+} since 2009.',
  ],
  ['a new line', ' One\n+Two\n Three', 'One\n{+Two+}\nThree'],
  ['two places', '@ 1\n One\n-Two\n@ 9\n+Nine', 'One\n[-Two-]\n…\n{+Nine+}'],
])('shows %s', (_what, text, expected) => {
  expect(draw(text)).toBe(expected);
});

test('the text before and after can be read from it', () => {
  const before = 'The grass is cut by a contractor.\n\nIt costs a lot, every year.';
  const after = 'The grass is cut in August.\nIt costs little.\n\nEvery year.';
  const lines = (kind: 'remove' | 'add', text: string) =>
    text.split('\n').map((line) => ({ kind, text: line }));
  // One run of removed lines followed by one of added lines makes a single passage, so the
  // segments themselves must carry each line break.
  const segments = buildRedline([...lines('remove', before), ...lines('add', after)]).flatMap(
    (passage) => passage?.segments ?? [],
  );
  // Equal segments belong to both texts. Without the added ones the old text must remain, and
  // without the removed ones the new text, down to the blank lines.
  const read = (without: string) =>
    segments
      .filter(({ kind }) => kind !== without)
      .map(({ text }) => text)
      .join('');
  expect(read('add')).toBe(before);
  expect(read('remove')).toBe(after);
});
