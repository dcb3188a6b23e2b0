import { readFileSync, statSync, utimesSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { keepMenuEntry } from './menu-entry.ts';

test('the menu starts a program wherever it lies, and follows it when it moves', async () => {
  const folder = makeTestFolder();
  const file = path.join(folder, 'applications/marrovek.desktop');
  const keep = (program: string) =>
    keepMenuEntry({ name: 'MarroVek', id: 'marrovek', program, icon: null }, { XDG_DATA_HOME: folder });
  await keep(String.raw`/my "apps"/100 % $mine\marrovek`);
  // Quoted once for the command line, and once more for the file.
  expect(readFileSync(file, 'utf8')).toContain(
    String.raw`Exec="/my \\"apps\\"/100 %% \\$mine\\\\marrovek"` + '\n',
  );
  await keep('/apps/marrovek');
  expect(readFileSync(file, 'utf8')).toContain('Exec="/apps/marrovek"\n');
  utimesSync(file, 1, 1);
  await keep('/apps/marrovek');
  expect(statSync(file).mtimeMs).toBe(1000); // each start would wake the desktop otherwise
});
