import { appendFileSync, readFileSync, readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '../test-folder.ts';
import { replaceFile } from './replace-file.ts';

test.runIf(process.platform === 'linux')(
  'what another program adds in the moment of the replacement is not lost',
  async () => {
    const file = path.join(makeTestFolder(), 'log.txt');
    writeFileSync(file, 'old');
    const replaced = replaceFile(file, Buffer.from('new'), 0o644, {
      notices: 'moves and writes',
      beforeReplacing: async () => appendFileSync(file, ' and more'),
    });
    await expect(replaced).rejects.toMatchObject({ code: 'WORKSPACE_VERSION_CONFLICT' });
    expect(readFileSync(file, 'utf8')).toBe('old and more');
    expect(readdirSync(path.dirname(file))).toEqual(['log.txt']);
  },
);
