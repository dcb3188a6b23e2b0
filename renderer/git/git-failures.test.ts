/*
 * Feeds sample git messages, each with the operation that met it, through
 * `classifyGitOperationError` and checks the code and the detail that come back. The rows share
 * one test body, so a new kind of failure needs only a new row. They also pin down precedence: the
 * patterns of the operation are tried before the common ones, and the first match wins.
 */
import { expect, test } from 'vitest';
import { classifyGitOperationError } from './git-failures.ts';

// A row holds the operation, the text, the expected code and the expected detail. The detail is
// null when a pattern has matched. It carries the cleaned text when only the operation decides,
// and the names of the files for 'in-the-way'.
test.each([
  [
    'checkout',
    'Error: Unable to checkout branch: error: Your local changes to the following files would be overwritten by checkout:\n\tnotes.md',
    'checkout-overwrite',
    null,
  ],
  ['pull', 'CONFLICT (content): Merge conflict in notes.md', 'pull-conflict', null],
  [
    'create-branch',
    "Unable to create branch: fatal: a branch named 'main' already exists",
    'branch-exists',
    null,
  ],
  [
    'create-branch',
    "fatal: cannot lock ref 'refs/heads/main/x': 'refs/heads/main' exists; cannot create 'refs/heads/main/x'",
    'branch-exists',
    null,
  ],
  [
    'create-branch',
    "fatal: cannot lock ref 'refs/heads/next': Unable to create '.git/refs/heads/next.lock': Permission denied",
    'forbidden',
    null,
  ],
  ['create-branch', "Branch name is invalid: 'x..y' is not a valid branch name", 'branch-name', null],
  ['push', '! [rejected] main -> main (non-fast-forward)', 'push-rejected', null],
  // A pull would not help here.
  [
    'push',
    'Unable to push changes: ! [remote rejected] main -> main (protected branch)',
    'push',
    '! [remote rejected] main -> main (protected branch)',
  ],
  ['push', 'fatal: could not read Username for https://example.test', 'sign-in', null],
  ['pull', "fatal: unable to access 'https://x.test/': Could not resolve host: x.test", 'unreachable', null],
  ['pull', "fatal: repository 'https://x.test/garden.git/' not found", 'no-repository', null],
  [
    'push',
    "fatal: unable to access 'https://x.test/': The requested URL returned error: 403",
    'not-allowed',
    null,
  ],
  [
    'pull',
    "fatal: unable to access 'https://x.test/': The requested URL returned error: 502",
    'server-busy',
    null,
  ],
  ['init', 'Unable to initialize repository: Git is not installed.', 'no-git', null],
  ['continue', 'error: could not apply 1a2b3c4... Second', 'pull-conflict', null],
  ['push', 'Unable to push changes while rebase is in progress. Resolve it.', 'unfinished', null],
  ['stash', "fatal: Unable to create '/garden/.git/index.lock': File exists.", 'locked', null],
  ['stash', "fatal: sha1 file '.git/index.lock' write error. Out of diskspace", 'disk-full', null],
  ['stage', 'error: insufficient permission for adding an object to repository database', 'forbidden', null],
  ['pull', "fatal: Unable to create '/garden/.git/index.lock': Permission denied", 'forbidden', null],
  ['commit', "cannot exec 'hook': Permission denied", 'commit', "cannot exec 'hook': Permission denied"],
  ['stage-commit', 'nothing to commit, working tree clean', 'nothing-to-commit', null],
  ['commit', '*** Please tell me who you are.', 'author-unknown', null],
  ['commit', 'Load key "/id": incorrect passphrase supplied to decrypt private key', 'signing', null],
  ['pull', 'Files are in the way of others with the same names: a, b', 'in-the-way', 'a, b'],
  [
    'stage',
    'Error: Command failed: git add\ngit -C /garden add notes.md\nfatal: no space left',
    'generic',
    'fatal: no space left',
  ],
  ['stash', '', 'generic', null],
])('%s: %j', (operation, text, code, detail) => {
  // In the last 'stage' row the cleaning drops the lines with "Command failed:" and "git -C",
  // which leaves "fatal: no space left". Without "on device" this does not match the pattern for a
  // full disk, and 'stage' has no code of its own, so the result is 'generic' with that text as
  // detail.
  expect(classifyGitOperationError(new Error(text), operation)).toEqual({ code, detail });
});
