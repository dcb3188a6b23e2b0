/*
 * Resolves small generated texts wholly to one side and then to the other, and once a single block
 * through a function.
 */
import { expect, test } from 'vitest';
import { parseConflictMarkers, resolveConflictMarkers, type ConflictBlock } from './conflict-markers.ts';

/**
 * The sides bring their own line feed, since the next marker follows directly; '' is thus a side
 * without lines. The label brings its leading space, so '' gives bare markers.
 */
const conflict = (ours: string, theirs: string, label = ' main') =>
  `<<<<<<<${label}\n${ours}=======\n${theirs}>>>>>>>${label}\n`;

test.each([
  ['one', `a\n${conflict('1\n', '2\n')}b\n`, 'a\n1\nb\n', 'a\n2\nb\n'],
  ['two', conflict('1\n', '2\n') + conflict('3\n', '4\n', ''), '1\n3\n', '2\n4\n'],
  ['what both began with', conflict('1\n||||||| 1f0c4a2\n0\n', '2\n'), '1\n', '2\n'],
  ['an empty side', `a\n${conflict('1\n', '')}b`, 'a\n1\nb', 'a\nb'],
  ['CR LF', conflict('1\n', '2\n').replaceAll('\n', '\r\n'), '1\r\n', '2\r\n'],
  ['a very long side', conflict('1\n'.repeat(200_000), ''), '1\n'.repeat(200_000), ''],
  ['a side with another opening', conflict('<<<<<<< x\n', ''), '<<<<<<< x\n', ''],
  ['no end', '<<<<<<< a\n1\n=======\n2\n', '<<<<<<< a\n1\n=======\n2\n', '<<<<<<< a\n1\n=======\n2\n'],
])('a text with %s', (_, text, ours, theirs) => {
  expect(resolveConflictMarkers(text, 'ours')).toBe(ours);
  expect(resolveConflictMarkers(text, 'theirs')).toBe(theirs);
});

test('one conflict is resolved alone, and its lines are known', () => {
  const text = conflict('1\n', '2\n') + conflict('3\n', '4\n');
  const keepSecond = ({ startLine, theirs }: ConflictBlock) => (startLine === 5 ? theirs : null);
  expect(resolveConflictMarkers(text, keepSecond)).toBe(`${conflict('1\n', '2\n')}4\n`);
  expect(parseConflictMarkers(text)[1]).toMatchObject({ startLine: 5, endLine: 9, theirsLabel: 'main' });
});
