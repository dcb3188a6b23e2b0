/*
 * Checks how a command line becomes a folder to open, which path is reported when it names none,
 * and how a later launch ends. The tests share one temporary folder with real folders and a file,
 * since the code looks at the disk. The last table replaces opening and revealing with functions
 * that work or fail, and compares the status, the folder and the number of reported errors.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { createDesktopLaunchIntent, findMissingFolder, handleSecondInstanceLaunch } from './launch-intent.ts';

const workingDirectory = mkdtempSync(path.join(tmpdir(), 'marrovek-launch-'));
const inside = (name: string) => path.join(workingDirectory, name);
mkdirSync(inside('first'));
mkdirSync(inside('second'));
// A real folder, so that only the leading dash can be the reason for passing it over.
mkdirSync(inside('--option'));
writeFileSync(inside('notes.txt'), '');
afterAll(() => rmSync(workingDirectory, { recursive: true }));

// From sources two arguments are dropped, in a package one. So `node first` leaves nothing to
// open, while `marrovek first` leaves `first`.
test.each([
  { isPackaged: false, argv: ['node', 'first', '--flag', './second', 'notes.txt'], expected: 'second' },
  {
    isPackaged: false,
    argv: ['node', 'main.js', 'second', 'first', 'missing', '--option'],
    expected: 'first',
  },
  { isPackaged: false, argv: ['node', 'first'], expected: null },
  { isPackaged: true, argv: ['marrovek', 'first'], expected: 'first' },
  { isPackaged: true, argv: ['first'], expected: null },
])('$argv, packaged: $isPackaged, asks for $expected', ({ expected, ...commandLine }) => {
  expect(createDesktopLaunchIntent({ ...commandLine, workingDirectory })).toEqual({
    version: 1,
    workspacePath: expected && inside(expected),
  });
});

// `notes.txt` exists but is no folder, so it counts as asked for in vain. One real folder among
// the paths is enough for null.
test.each([
  { argv: ['missing', '--flag'], expected: 'missing' },
  { argv: ['notes.txt'], expected: 'notes.txt' },
  { argv: ['first', 'missing'], expected: null },
  { argv: ['--flag'], expected: null },
])('$argv asks for $expected in vain', ({ argv, expected }) => {
  const commandLine = { isPackaged: true, argv: ['marrovek', ...argv], workingDirectory };
  expect(findMissingFolder(commandLine)).toBe(expected && inside(expected));
});

const works = async () => {};
const fails = async () => {
  throw new Error('broken');
};

// The relative path `x` is refused like the unknown version, and both fall back to `first` from
// the command line. A null path in a valid intent does not: it means that just a window is wanted.
test.each([
  {
    intent: { version: 1, workspacePath: '/a/b/../c' },
    open: works,
    status: 'opened-workspace',
    folder: '/a/c',
  },
  { intent: { version: 1, workspacePath: null }, open: fails, status: 'revealed-window', folder: null },
  // Intents that this version does not understand give way to the command line.
  {
    intent: { version: 2, workspacePath: '/x' },
    open: works,
    status: 'opened-workspace',
    folder: inside('first'),
  },
  {
    intent: { version: 1, workspacePath: 'x' },
    open: fails,
    status: 'recovered-window',
    folder: inside('first'),
  },
  { intent: null, open: fails, reveal: fails, status: 'ignored-error', folder: inside('first') },
])('$intent ends as $status', async ({ intent, open, reveal = works, status, folder }) => {
  const openWorkspaceInNewWindow = vi.fn(open);
  const reportError = vi.fn();
  const result = await handleSecondInstanceLaunch({
    launchIntent: intent,
    argv: ['node', 'main.js', 'first'],
    workingDirectory,
    isPackaged: false,
    openWorkspaceInNewWindow,
    revealOrCreateWindow: reveal,
    reportError,
  });
  expect(result).toEqual({ status, workspacePath: folder });
  // Without a folder, opening must not even be tried.
  expect(openWorkspaceInNewWindow.mock.calls).toEqual(folder === null ? [] : [[folder]]);
  // One error for the failed opening, and a second when revealing fails as well.
  expect(reportError).toHaveBeenCalledTimes(
    { 'opened-workspace': 0, 'revealed-window': 0, 'recovered-window': 1, 'ignored-error': 2 }[status]!,
  );
});
