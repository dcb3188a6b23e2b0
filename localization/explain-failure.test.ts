/*
 * Feeds raw error messages, coded errors and plain failure data to explainFailure and compares the
 * text that comes out. Stub formatters print the message id and its values instead of a
 * translation, so the cases fix which message is chosen and which name is put into it, not the
 * wording in a language.
 */
import { expect, test } from 'vitest';
import { codedError, failureOf } from '#shared/coded-error.ts';
import { explainFailure } from './explain-failure.ts';
import type { MessageFormatter } from './message-formatter.ts';

/**
 * A missing path still leaves the joining space, which is why expected texts without a name end in
 * a blank: 'common.failure.diskFull '.
 */
const t = ((id: string, values?: { path: string }) => [id, values?.path].join(' ')) as MessageFormatter;

test.each([
  [
    "Unable to open folder: ENOENT: no such file or directory, realpath '/home/Ada's, old'",
    "common.failure.missing \u2068Ada's, old\u2069",
  ],
  [
    "ENOENT: no such file or directory, rename '/notes/a.md' -> '/notes/b.md'",
    'common.failure.missing \u2068a.md\u2069',
  ],
  // What could not be written is a file that the user has never heard of.
  [
    "EACCES: permission denied, open '/notes/.a.md.marrovek-12-9a7a464d.tmp'",
    'common.failure.forbidden \u2068notes\u2069',
  ],
  ['ENOSPC: no space left on device, write', 'common.failure.diskFull '],
  ["EEXIST: file already exists, open '/notes/a.md'", 'common.failure.exists '],
  ["EINVAL: invalid argument, open '/stick/.a?.md.marrovek-12-9a7a464d.tmp'", 'common.failure.nameRefused '],
  ['Connection error.: connect ECONNREFUSED 127.0.0.1:11434', 'common.failure.unreachable '],
  ['Request failed (503): No.', 'common.failure.serverBusy '],
  ['Request failed (409): The name is taken.', 'The name is taken.'],
  ['EIO: i/o error, read', 'common.failure.diskFault '],
  ["EMFILE: too many open files, open '/notes/a.md'", 'common.failure.systemLimit '],
  ['spawn git EAGAIN', 'common.failure.systemLimit '],
  ['EPIPE: broken pipe, write', 'EPIPE: broken pipe, write'],
  ['The window has closed.', 'The window has closed.'],
])('%s', (message, explanation) => {
  expect(explainFailure(new Error(message), t)).toBe(explanation);
});

test('a failure of our own is known by its code, also behind an explanation, and when it is only data', () => {
  const failure = codedError('NAME_TAKEN', 'Taken.');
  const explained = new Error('Unable to copy: Taken.', { cause: failure });
  for (const each of [failure, explained, failureOf(explained)]) {
    expect(explainFailure(each, t)).toBe('common.failure.exists ');
  }
});

test('a failure of one file among several names it once', () => {
  // The stub above prints the path alone; this one prints each value, so that name and detail both
  // show.
  const say = ((id: string, values?: object) =>
    [id, ...Object.values(values ?? {})].join(' ')) as MessageFormatter;
  const explain = (message: string) => explainFailure({ message, subject: 'a.md' }, say);
  // The explanation of EEXIST holds no name, so the subject is put in front. The dots stand for
  // the invisible isolation marks.
  expect(explain("EEXIST: file already exists, open '/b/a.md'")).toMatch(
    /about .a\.md. .common\.failure\.exists/,
  );
  // This explanation already holds a.md. The anchors at both ends prove that nothing was wrapped
  // around it.
  expect(explain("ENOENT: no such file or directory, open '/b/a.md'")).toMatch(
    /^common\.failure\.missing .a\.md.$/,
  );
});
