import { mkdirSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '../../test-folder.ts';
import { createSteppedJournal, type SteppedEntry } from './operation-journal.ts';
import type { GitRepository } from '../repository-identity.ts';

interface Entry extends SteppedEntry {
  readonly step: number;
}

const journal = createSteppedJournal(
  'pending-test.json',
  (value) => value as Entry,
  (stored, next) => next.step >= stored.step,
);

test('an operation goes on from where it is, whoever takes it up; nobody changes what another one has', async () => {
  const repository = { gitDir: makeTestFolder() } as GitRepository;
  const first: Entry = { operation_id: crypto.randomUUID(), revision: 0, updated_at: '', step: 1 };
  await journal.create(repository, first);
  await expect(journal.create(repository, first)).rejects.toThrow('already pending');

  const second = await journal.update(repository, first, { step: 2 });
  expect(await journal.read(repository)).toMatchObject({
    ...first,
    revision: 1,
    updated_at: expect.stringMatching(/Z$/),
    step: 2,
  });
  const stale = 'changed in another Desktop process';
  await expect(journal.update(repository, first, { step: 3 })).rejects.toThrow(stale);
  await expect(journal.clear(repository, first)).rejects.toThrow(stale);
  await expect(journal.update(repository, second, { step: 1 })).rejects.toThrow('not monotonic');
  const both = [3, 4].map((step) => journal.update(repository, second, { step }));
  expect((await Promise.allSettled(both)).map(({ status }) => status).toSorted()).toEqual([
    'fulfilled',
    'rejected',
  ]);

  await journal.clear(repository, (await journal.read(repository))!);
  await journal.clear(repository, second);
  await expect(journal.update(repository, second, {})).rejects.toThrow('disappeared');
});

test('a repository cannot have us write elsewhere', async () => {
  const gitDir = makeTestFolder();
  const elsewhere = path.join(makeTestFolder(), 'elsewhere');
  mkdirSync(elsewhere);
  symlinkSync(elsewhere, path.join(gitDir, 'marrovek'));
  const entry = { operation_id: 'a', revision: 0, updated_at: '', step: 1 };
  await expect(journal.create({ gitDir } as GitRepository, entry)).rejects.toThrow('unsafe');
});
