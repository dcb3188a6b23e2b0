/*
 * Starts a program that leaves a process behind, and checks on Linux that ending the family ends
 * that one too.
 */
import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { makeTestFolder } from '../test-folder.ts';
import { createProgramFamily } from './program-family.ts';
import { startProgram } from './start-program.ts';

test.skipIf(process.platform !== 'linux')('what a program has left running is ended with it', async () => {
  const folder = makeTestFolder();
  const family = createProgramFamily();
  // These variables are the one thing that ties the program to the family here.
  const environment = { ...process.env, ...family.environment };
  // Until it has left the group of the program, it would end with that.
  const script = `setsid sh -c 'trap : TERM; echo $$ > id; while :; do sleep 0.1; done' >/dev/null 2>&1 &
    until [ -s id ]; do sleep 0.01; done`;
  await startProgram('/bin/sh', ['-c', script], { folder, environment }).ended;
  const id = Number(readFileSync(path.join(folder, 'id'), 'utf8'));
  expect(existsSync(`/proc/${id}/cwd`)).toBe(true);

  await family.end();

  // An ended process may stay listed in `/proc` until it is collected, but its `cwd` no longer
  // leads anywhere.
  await vi.waitFor(() => expect(existsSync(`/proc/${id}/cwd`)).toBe(false));
});
