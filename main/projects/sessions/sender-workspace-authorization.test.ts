/*
 * Checks two guards against real folders and links on disk: which root a window's request is
 * granted, and in which directory inside a root something may run. Helpers turn each outcome into
 * one string, either the path relative to the test's folder or the error message, so that tables
 * can list successes and failures alike.
 */
import { mkdir, rename, symlink, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { resolveCanonicalWorkspaceDirectory } from '#local-api/workspace/canonical-folder.ts';
import type { RequestEvent } from '#runtime/port.ts';
import { createSenderWorkspaceAuthorization } from './sender-workspace-authorization.ts';

let parent: string;
beforeEach(async () => {
  parent = makeTestFolder();
  // The name ..beds begins with two dots and yet lies inside the garden; a check that looks only
  // at the first characters of a relative path would refuse it.
  for (const folder of ['garden/beds', 'garden/..beds', 'kitchen']) {
    await mkdir(at(folder), { recursive: true });
  }
  await writeFile(at('garden/plan.md'), '');
  await symlink(at('garden'), at('alias'));
  // Lies inside the garden by its path but leads out of it, while alias lies outside and leads to
  // the garden itself.
  await symlink(at('kitchen'), at('garden/leak'));
});

/**
 * Used in the hook above, which runs only after the whole module has been loaded.
 */
const at = (entry: string) => path.join(parent, entry);

/** What a request of a window with these folders gets, with the test's own folder left out. */
function authorize(folders: readonly string[], requested?: unknown): Promise<string> {
  const authorizeWorkspaceRoot = createSenderWorkspaceAuthorization({
    getWorkspaceRootsForSender: () => folders.map(at),
  });
  // Blank text and values of other types go through untouched; joined to the parent folder, a
  // blank would become a proper path and the check for it would not be reached.
  const rootPath = typeof requested === 'string' && requested.trim() ? at(requested) : requested;
  return answer(authorizeWorkspaceRoot({ page: { id: 1 } } as RequestEvent, rootPath));
}
const answer = (call: Promise<string>) =>
  call.then(
    (folder) => path.relative(parent, folder),
    (error: Error) => error.message,
  );

const MISMATCH = 'Requested workspace root does not match the workspace assigned to this window.';

// The alias is answered with the assigned root, not with the text that was asked for. A folder
// within a root, such as garden/beds, is not a root itself, and null is treated like undefined.
test.each<[readonly string[], unknown, string]>([
  [['garden'], undefined, 'garden'],
  [['garden', 'kitchen'], 'kitchen', 'kitchen'],
  [['garden', 'kitchen'], 'alias', 'garden'],
  [[], 'garden', 'No local workspace is assigned to this window.'],
  [
    ['garden', 'kitchen'],
    null,
    'An explicit Workspace Folder root is required when multiple folders are attached.',
  ],
  [['garden'], ' ', 'Workspace root path must be a non-empty string.'],
  [['garden'], 7, 'Workspace root path must be a non-empty string.'],
  [['garden'], 'kitchen', MISMATCH],
  [['garden'], 'garden/beds', MISMATCH],
  [['garden'], 'garden/plan.md', 'Unable to resolve the requested workspace root: path is not a directory.'],
])('a window with %j that asks for %j gets %j', async (folders, requested, outcome) => {
  expect(await authorize(folders, requested)).toBe(outcome);
});

test('a folder that has gone fails only the requests for itself', async () => {
  // Only the requested folder is looked up on disk, so the missing kitchen does not disturb a
  // request for the garden.
  await rename(at('kitchen'), at('cellar'));
  expect(await authorize(['garden', 'kitchen'], 'garden')).toBe('garden');
  expect(await authorize(['garden', 'kitchen'], 'kitchen')).toContain('no such file or directory');
  await symlink(at('cellar'), at('kitchen')); // something else in its place is not what the user has opened
  expect(await authorize(['garden', 'kitchen'], 'kitchen')).toBe(MISMATCH);
  // A request without a root is checked too: the only folder is resolved to cellar, which is not
  // the assigned path.
  expect(await authorize(['kitchen'])).toBe(MISMATCH);
});

// Links are followed before the place is judged, so leak is refused as kitchen, while '.' is the
// garden itself and allowed.
test.each<[unknown, string]>([
  ['beds', 'garden/beds'],
  ['..beds', 'garden/..beds'],
  ['.', 'garden'],
  ['', 'Terminal cwd is required.'],
  ['leak', 'Terminal cwd must stay inside the assigned workspace.'],
  ['../kitchen', 'Terminal cwd must stay inside the assigned workspace.'],
  ['plan.md', 'Unable to resolve terminal cwd: path is not a directory.'],
])('something that is to run in %j runs in %j', async (directory, outcome) => {
  const resolved = resolveCanonicalWorkspaceDirectory(at('garden'), directory, { label: 'Terminal cwd' });
  expect(await answer(resolved)).toBe(outcome);
});
