/*
 * Starts a second Node process whose 20 opens of a pipe never finish, and expects a `stat` to be
 * answered all the same. The number lies between the usual four threads and the 64 asked for.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';

test('a drive that does not answer keeps nobody from the others', () => {
  const pipe = path.join(makeTestFolder(), 'pipe'); // opening it waits for a writer, who never comes
  execFileSync('mkfifo', [pipe]);
  const program = `
    import { open, stat } from 'node:fs';
    import { startFileThreads } from ${JSON.stringify(new URL('file-threads.ts', import.meta.url).href)};
    startFileThreads();
    for (let call = 0; call < 20; call += 1) open(${JSON.stringify(pipe)}, () => {});
    stat('.', () => {
      console.log('answered', process.env.UV_THREADPOOL_SIZE);
      process.kill(process.pid, 'SIGKILL'); // its end would wait for the pipe
    });`;
  // A value set outside would make `startFileThreads` return at once.
  const { UV_THREADPOOL_SIZE: _, ...env } = process.env;
  const options = { env, encoding: 'utf8', timeout: 20_000, killSignal: 'SIGKILL' } as const;
  const { stdout } = spawnSync(process.execPath, ['--input-type=module', '--eval', program], options);
  // `undefined` shows that the variable is gone again for child programs.
  expect(stdout).toBe('answered undefined\n');
});
