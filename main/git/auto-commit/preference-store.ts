/*
 * Keeps the choices about automatic commits in one JSON file, which is read afresh for each
 * question and each change. A change loads the file, derives a new value and writes the whole of
 * it, one change after another, while reads do not queue. Policies from the file or from a caller
 * pass through the same normalising step, so one that is handed out has a real boolean and an
 * interval within the limits.
 */
import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { allowMissing } from '#local-api/files/allow-missing.ts';
import { writeDurableFile } from '#local-api/files/durable-file.ts';
import type { GitRepositoryIdentity } from '#local-api/git/repository-identity.ts';
import { fieldsOf, parseFields } from '#shared/fields.ts';
import type { AutoCommitPolicy } from '#shared/git/auto-commit.ts';
import { createKeyedQueue } from '#shared/keyed-queue.ts';

/** What the user has chosen: for the whole application, and for each checkout. Nobody finds the names of folders here. */
export interface AutoCommitPreferences {
  /** Everything is off when the file cannot be read. */
  read(identity: GitRepositoryIdentity | null): Promise<AutoCommitChoice>;
  setExperimentalOptIn(enabled: boolean): Promise<void>;
  setPolicy(identity: GitRepositoryIdentity, change: Partial<AutoCommitPolicy>): Promise<void>;
}

export interface AutoCommitChoice {
  readonly experimentalOptIn: boolean;
  readonly policy: AutoCommitPolicy;
}

interface Stored {
  readonly schemaVersion: 1;
  readonly experimentalOptIn: boolean;
  /** The last changed first. */
  readonly workspaces: Readonly<Record<string, AutoCommitPolicy>>;
}

/**
 * Also the interval of a checkout without a policy, as a missing value counts as 0 and is raised
 * to this.
 */
const MIN_INTERVAL_MS = 5 * 60_000;
const MAX_INTERVAL_MS = 24 * 60 * 60_000;
const MAX_POLICIES = 256;

export function createAutoCommitPreferences(filePath: string): AutoCommitPreferences {
  const changes = createKeyedQueue<'file'>();

  async function load(): Promise<Stored> {
    const stored = parseFields(await readFile(filePath, 'utf8').catch(allowMissing)) ?? {};
    // Another version counts as nothing chosen, and the next change writes version 1 in its place.
    const isKnown = stored['schemaVersion'] === 1;
    const policies = Object.entries(fieldsOf(isKnown && stored['workspaces']));
    return {
      schemaVersion: 1,
      experimentalOptIn: isKnown && stored['experimentalOptIn'] === true,
      workspaces: Object.fromEntries(policies.map(([key, policy]) => [key, normalizePolicy(policy)])),
    };
  }

  /** Fails when the file cannot be read: what it holds would be lost. */
  function change(makeNew: (stored: Stored) => Stored): Promise<void> {
    // Loading belongs inside the queue: of two changes that had loaded the same state, the later
    // would undo the earlier. When loading throws, writing has not begun.
    return changes.run('file', async () =>
      writeDurableFile(filePath, `${JSON.stringify(makeNew(await load()), null, 2)}\n`),
    );
  }

  return Object.freeze({
    async read(identity: GitRepositoryIdentity | null) {
      const stored = await load().catch((error: unknown) => {
        console.warn('Unable to read the preferences of automatic commits, which stay off:', error);
        return null;
      });
      return {
        experimentalOptIn: stored?.experimentalOptIn ?? false,
        policy: normalizePolicy(identity?.repository && stored?.workspaces[keyOf(identity)]),
      };
    },
    setExperimentalOptIn: (enabled: boolean) =>
      change((stored) => ({ ...stored, experimentalOptIn: enabled })),
    setPolicy: (identity: GitRepositoryIdentity, changed: Partial<AutoCommitPolicy>) =>
      change((stored) => {
        const key = keyOf(identity);
        // Taken out and put back at the front, so the cut at 256 drops the checkout changed
        // longest ago. The object keeps this order because a key of 64 hex digits never counts as
        // an array index.
        const { [key]: before, ...others } = stored.workspaces;
        const policies = [[key, normalizePolicy({ ...before, ...changed })], ...Object.entries(others)];
        return { ...stored, workspaces: Object.fromEntries(policies.slice(0, MAX_POLICIES)) };
      }),
  });
}

function normalizePolicy(value: unknown): AutoCommitPolicy {
  const { enabled, minimumIntervalMs: interval } = fieldsOf(value);
  // Strings, NaN and infinities become 0 and end at the minimum; 90000.4 is rounded to 90000 and
  // raised to 300000.
  const wanted = typeof interval === 'number' && Number.isFinite(interval) ? Math.round(interval) : 0;
  return {
    enabled: enabled === true,
    minimumIntervalMs: Math.min(Math.max(wanted, MIN_INTERVAL_MS), MAX_INTERVAL_MS),
  };
}

/**
 * Linked worktrees share the common folder but differ in their own git folder. A path cannot
 * contain the zero character, so different triples do not join to the same text.
 */
function keyOf({ topLevel, gitDir, commonDir }: GitRepositoryIdentity): string {
  return createHash('sha256').update([topLevel, gitDir, commonDir].join('\0')).digest('hex');
}
