/*
 * Runs a read and a later write of one configuration file with a foreign write between them, and
 * expects the later write to be refused.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { readHookConfigFile, writeHookConfigFile } from './hook-config-file.ts';

test('what somebody else has written meanwhile is not lost', async () => {
  const filePath = path.join(makeTestFolder(), 'settings.json');
  const read = await readHookConfigFile(filePath);
  // The read found no file, so its source is null; this text differs from that.
  writeFileSync(filePath, '{ "model": "opus" }');
  await expect(writeHookConfigFile(read, { hooks: {} })).rejects.toThrow('AGENT_ACTIVITY_CONFIG_CHANGED');
  expect(readFileSync(filePath, 'utf8')).toBe('{ "model": "opus" }');
});
