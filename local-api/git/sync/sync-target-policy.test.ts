import { expect, test } from 'vitest';
import type { MarrovekWorkspaceConfig } from '#shared/git/marrovek-workspace-config.ts';
import type { GitBranch, GitRemote, GitSyncTarget } from '#shared/git/workspace-git-status.ts';
import { resolveGitEffectiveHosting } from './effective-hosting.ts';
import { chooseGitSyncTarget } from './sync-target-policy.ts';

const ADDRESSES: Record<string, string> = {
  github: 'https://github.com/ada/notes.git',
  cloud: 'http://localhost:4870/git/p1.git',
  team: 'https://git.example/git/notes.git', // as on the cloud, but for the host
  own: 'https://git.example/notes.git',
};

/** "origin=github" */
const remotesOf = (text: string): GitRemote[] =>
  text
    .split(' ')
    .filter(Boolean)
    .map((each) => {
      const [name = '', kind = ''] = each.split('=');
      return { name, fetchUrl: ADDRESSES[kind] ?? null, pushUrl: null };
    });

/** "feature>origin/feature" is the current branch and its upstream; the others are those of remotes. */
function branchesOf(text: string): GitBranch[] {
  return text.split(' ').map((each) => {
    const [name = '', upstream = null] = each.split('>');
    const current = upstream !== null;
    return { name, upstream: upstream || null, current, remote: !current } as GitBranch;
  });
}

const configOf = (service = 'github', remote: string | null = null, branch: string | null = null) =>
  ({ sync: { sourceOfTruth: { service, remote, branch } } }) as MarrovekWorkspaceConfig;

test.each<[string, string, MarrovekWorkspaceConfig | null, string]>([
  ['origin=own', 'feature>origin/feature origin/main origin/feature', null, 'origin feature'],
  ['origin=own', 'feature> origin/main', null, 'origin feature'], // which is not "main" there either
  ['origin=own', 'feature>base/main origin/main', null, 'origin feature'], // "base/main" is a branch of our own
  ['origin=own', 'feature> origin/master origin/feature', null, 'origin feature'],
  ['origin=team', 'feature>origin/main origin/main', null, 'origin main, to pull'],
  ['marrovek=cloud', 'work>marrovek/main marrovek/main', null, 'marrovek main'],
  ['backup=own', 'detached> backup/old backup/master', null, 'backup master'],
  ['backup=own', 'feature>', null, 'backup feature'],
  ['', 'feature>', null, 'null feature'],
  ['origin=github marrovek=cloud', 'a>origin/a origin/a', configOf('marrovek'), 'marrovek main'],
  ['origin=github', 'a>origin/a origin/a', configOf('marrovek'), 'origin a'],
  [
    'origin=own up=own',
    'release> origin/a/release up/release',
    configOf('github', null, 'release'),
    'up release',
  ],
  ['origin=own', 'a> origin/main', configOf('github', 'origin', 'main'), 'origin a'],
  ['origin=own backup=own', 'main>origin/main origin/main', configOf('github', 'backup'), 'backup main'],
  ['origin=own', 'main>origin/trunk origin/trunk', configOf('github', 'gone'), 'origin trunk, to pull'],
])('with the remotes "%s" and branches "%s" the target is right', (remotes, branches, config, expected) => {
  const known = branchesOf(branches);
  const target = chooseGitSyncTarget(remotesOf(remotes), known, known[0]?.name ?? '', config);
  expect(`${target.remote} ${target.branch}${target.pullOnly ? ', to pull' : ''}`).toBe(expected);
});

test.each<[string, string, MarrovekWorkspaceConfig | null, string]>([
  [
    'marrovek=cloud origin=github',
    'a>origin/a',
    configOf('marrovek'),
    'marrovek-cloud marrovek/main configured',
  ],
  ['origin=github', 'a>', configOf('marrovek'), 'github origin/a remote-detected'],
  ['origin=github', 'a>origin/a', configOf('marrovek'), 'github origin/a upstream-detected'],
  ['one=github two=github', 'a>', configOf('github', 'two'), 'github two/a configured'],
  ['origin=own up=github', 'a>', null, 'github up/a remote-detected'],
  ['origin=own up=cloud', 'a>', null, 'marrovek-cloud up/a remote-detected'],
  ['origin=own', 'a>', null, 'generic-git origin/a upstream-detected'],
  ['', 'a>', null, 'local-only null local-only'],
])(
  'a repository with the remotes "%s" and "%s" is at home where it belongs',
  (remotes, branches, config, home) => {
    const known = { remotes: remotesOf(remotes), branches: branchesOf(branches), branchName: 'a', config };
    const target = chooseGitSyncTarget(known.remotes, known.branches, 'a', config);
    const hosting = resolveGitEffectiveHosting({ ...known, syncTarget: target as GitSyncTarget });
    expect(`${hosting.kind} ${hosting.ref} ${hosting.reason}`).toBe(home);
  },
);
