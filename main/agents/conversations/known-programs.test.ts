/*
 * Counts the searches behind find, using a real file because its time and size decide whether a
 * remembered program still holds.
 */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { createKnownPrograms } from './known-programs.ts';

test('a program is looked for once, and again when it was replaced or has failed', async () => {
  const executablePath = path.join(makeTestFolder(), 'agent');
  const searches: string[] = [];
  const programs = createKnownPrograms(async (provider) => {
    searches.push(provider);
    if (searches.length === 3) throw new Error('Signed out.');
    return { provider, executablePath } as never;
  });
  writeFileSync(executablePath, 'one');
  // The first call stores its search before awaiting it, so the second joins it.
  await Promise.all([programs.find('aster'), programs.find('aster')]);
  await programs.find('aster');
  expect(searches).toHaveLength(1);

  // Seven bytes instead of three: the stamp changes even if the file's time does not.
  writeFileSync(executablePath, 'another');
  await programs.find('aster');
  expect(searches).toHaveLength(2);
  programs.forget('aster');
  await expect(programs.find('aster')).rejects.toThrow('Signed out');
  // The failed third search was not kept, so a fourth runs.
  await programs.find('aster');
  expect(searches).toHaveLength(4);
});
