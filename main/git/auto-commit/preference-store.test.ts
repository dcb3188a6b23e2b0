/*
 * Exercises the preference store on a real file in a test folder: changes made at once, one
 * checkout beside another, and a read that fails for a moment.
 */
import { mkdirSync, renameSync, rmdirSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import type { GitRepositoryIdentity } from '#local-api/git/repository-identity.ts';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { createAutoCommitPreferences } from './preference-store.ts';

const checkout = (gitDir: string): GitRepositoryIdentity => ({
  repository: true,
  workspaceRoot: '/garden',
  topLevel: '/garden',
  gitDir,
  commonDir: '/garden/.git',
});

test('each worktree has its own choice, and a file that cannot be read for a moment loses none', async () => {
  const file = path.join(makeTestFolder(), 'git-auto-commit/preferences.v1.json');
  const preferences = createAutoCommitPreferences(file);
  const garden = checkout('/garden/.git');
  // None waits for the one before. Each rewrites the whole file, so all three last only if they
  // are done in turn; the 1 ms is raised to five minutes.
  await Promise.all([
    preferences.setExperimentalOptIn(true),
    preferences.setPolicy(garden, { enabled: true }),
    preferences.setPolicy(garden, { minimumIntervalMs: 1 }),
  ]);
  const chosen = { experimentalOptIn: true, policy: { enabled: true, minimumIntervalMs: 300_000 } };
  expect(await preferences.read(garden)).toEqual(chosen);
  // Only the git folder differs, which is enough for another key and so for the defaults.
  expect(await preferences.read(checkout('/garden/.git/worktrees/a'))).toMatchObject({
    policy: { enabled: false },
  });

  vi.spyOn(console, 'warn').mockImplementation(() => {});
  renameSync(file, `${file}.away`);
  mkdirSync(file); // reading it fails
  expect(await preferences.read(garden)).toMatchObject({ experimentalOptIn: false });
  // Writing now would replace the stored choices with empty ones, so the change has to fail.
  await expect(preferences.setExperimentalOptIn(false)).rejects.toThrow();
  rmdirSync(file);
  renameSync(`${file}.away`, file);
  expect(await preferences.read(garden)).toEqual(chosen);
});
