/*
 * Fills a folder with the journal, a leftover of its writing and near misses, then checks what
 * forgetFormerJournal leaves.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { forgetFormerJournal } from './former-journal.ts';

test('what early versions wrote down of conversations goes, and nothing else', async () => {
  const folder = makeTestFolder();
  const journal = 'desktop-agent-sessions.json';
  // The third name shares the journal's prefix but lacks the .tmp ending, so it has to stay.
  for (const name of [journal, `${journal}.12.tmp`, `${journal}.mine`, 'conversations.json']) {
    writeFileSync(path.join(folder, name), 'secret');
  }
  mkdirSync(path.join(folder, 'agent-runtime'));
  await forgetFormerJournal(folder);
  expect(readdirSync(folder).toSorted()).toEqual(['agent-runtime', 'conversations.json', `${journal}.mine`]);
});
