import type { SteppedEntry, SteppedJournal } from '#local-api/git/journals/operation-journal.ts';
import type { GitRepository } from '#local-api/git/repository-identity.ts';

/** The record of an operation, for whoever goes on with it. */
export interface HeldRecord<Entry> {
  readonly entry: Entry;
  /** Whether this run has changed anything. What fails before leaves no trace. */
  readonly isChanged: boolean;
  /** Is on the disk before it completes. Fails when another process has gone on with it. */
  save(change: Partial<Entry>): Promise<void>;
  clear(): Promise<void>;
}

export function holdRecord<Entry extends SteppedEntry>(
  journal: SteppedJournal<Entry>,
  repository: GitRepository,
  stored: Entry,
  isNew = false,
): HeldRecord<Entry> {
  let entry = stored;
  let isChanged = isNew;
  return {
    get entry() {
      return entry;
    },
    get isChanged() {
      return isChanged;
    },
    async save(change) {
      entry = await journal.update(repository, entry, change);
      isChanged = true;
    },
    clear: () => journal.clear(repository, entry),
  };
}
