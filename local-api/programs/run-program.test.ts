/*
 * Runs real shell scripts through runProgram and checks both what it answers and what becomes of
 * the processes. Scripts that leave something to watch write a process id to the file `id` in the
 * test folder. The test polls for that file, lets the program be stopped or end, and then asks ps
 * whether the process is gone. `folder` is shared by the helpers and replaced before each test, so
 * an id from an earlier test is not seen.
 */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { makeTestFolder } from '../test-folder.ts';
import { runProgram, type RunOptions } from './run-program.ts';

let folder: string;
beforeEach(() => void (folder = makeTestFolder()));

const run = (script: string, options: Partial<RunOptions> = {}, signal?: AbortSignal) =>
  runProgram(
    '/bin/sh',
    ['-c', script],
    { folder, timeoutMs: 60_000, maxOutputBytes: 1000, ...options },
    signal,
  );

/** The process that a script has written down as `id`; 0 while there is none. */
function readId(): number {
  try {
    // The shell creates the file before echo fills it. An empty file gives Number('') = 0, which
    // waitUntil takes as "not yet".
    return Number(readFileSync(path.join(folder, 'id'), 'utf8'));
  } catch {
    return 0;
  }
}

function isRunning(id: number): boolean {
  // The `=` after `stat` leaves out the header, so an id that ps does not know gives empty output.
  const { stdout } = spawnSync('ps', ['-o', 'stat=', '-p', String(id)], { encoding: 'utf8' });
  return stdout !== '' && !stdout.startsWith('Z'); // ended, but not yet collected by its parent
}

// Errors never stop a program: of 100006 bytes only whole leading parts are dropped, so "fatal"
// survives the limit of 1000. Output does stop it, but only above the limit, so at least 500 times
// "y\n" are kept.
test.each<[string, string, Partial<RunOptions>, object]>([
  ['all that was said', 'cat; echo no >&2; exit 3', { input: 'ä' }, { stdout: 'ä', stderr: 'no\n', code: 3 }],
  [
    'the end of many errors',
    'yes | head -c 100000 >&2; echo fatal >&2',
    {},
    { stderr: expect.stringMatching(/y\nfatal\n$/), code: 0 },
  ],
  ['the beginning of a flood', 'yes', {}, { stdout: expect.stringMatching(/^(y\n){500}/), stopped: 'long' }],
  ['what was asked for', 'echo 1; sleep 60', { isEnough: () => true }, { stdout: '1\n', stopped: 'long' }],
  ['nothing in time', 'sleep 60', { timeoutMs: 100 }, { stdout: '', code: null, stopped: 'late' }],
])('a program gives %s', async (_, script, options, expected) => {
  expect(await run(script, options)).toMatchObject({ stopped: null, ...expected });
});

test('a program may take its time as long as it says something', async () => {
  const options = { timeoutMs: 4_000, endsWhenSilent: true };
  // Nine pauses of 0.5 s make 4.5 s, more than the 4 s allowed. It passes only because each word
  // restarts the timer, on stderr as well as on stdout.
  const talk = 'for word in 1 2 3 4 5 6 7 8 9; do echo $word >&2; sleep 0.5; done';
  expect(await run(talk, options)).toMatchObject({ stopped: null, code: 0 });
  expect(await run('echo 1; sleep 60', options)).toMatchObject({ stopped: 'late', stdout: '1\n' });
});

test.each([
  ['ignores the request to end', 'trap "" TERM; echo $$ >id; while :; do sleep 0.1; done'],
  ['has left its work to a child', 'sleep 60 & echo $! >id; wait'],
  ['has a child that ignores the request', '(trap "" TERM; while :; do sleep 0.1; done) & echo $! >id; wait'],
])('a cancelled program ends, also one that %s', async (_, script) => {
  const cancellation = new AbortController();
  const result = run(script, { mercyMs: 300 }, cancellation.signal);
  // In the first script the trap is set before the id is written, so once the id is there, SIGTERM
  // is already ignored and only SIGKILL after 300 ms can end it.
  const id = await vi.waitUntil(readId);
  cancellation.abort();
  expect(await result).toMatchObject({ stopped: 'cancelled' });
  await vi.waitUntil(() => !isRunning(id));
});

test.each([
  [true, 'goes on where it may'],
  [false, 'ends with it'],
])('nobody waits for what a program has left behind; it %s', async (leavesOthers) => {
  // The sleep inherits stdout and keeps the pipe open, so waiting for it to close would take 30 s.
  const { stdout, code } = await run('sleep 30 & echo $! >id; echo done', { leavesOthers });
  expect([stdout, code]).toEqual(['done\n', 0]);
  const id = readId();
  if (!leavesOthers) await vi.waitUntil(() => !isRunning(id));
  expect(isRunning(id)).toBe(leavesOthers);
  if (leavesOthers) process.kill(id);
});

test('a program does not outlive the process that started it, however stubborn', async () => {
  const script = 'trap "" TERM; echo $$ >id; while :; do sleep 0.1; done';
  const options = { folder, timeoutMs: 60_000, maxOutputBytes: 1000, mercyMs: 300 };
  const args = ['/bin/sh', ['-c', script], options].map((value) => JSON.stringify(value));
  writeFileSync(
    path.join(folder, 'main.mjs'),
    `import { runProgram } from ${JSON.stringify(path.join(import.meta.dirname, 'run-program.ts'))};
     runProgram(${args.join(', ')});
     process.stdin.once('data', () => process.exit());`,
  );
  // The runner needs a process of its own here, since the test is about that process exiting. Any
  // input makes it call process.exit(), and its exit handler leaves a shell that sends SIGKILL
  // after 0.3 s.
  const main = spawn(process.execPath, [path.join(folder, 'main.mjs')], {
    stdio: ['pipe', 'inherit', 'inherit'],
  });
  onTestFinished(() => void main.kill('SIGKILL'));
  const id = await vi.waitUntil(readId);
  main.stdin.write('exit');
  await once(main, 'exit');
  await vi.waitUntil(() => !isRunning(id));
});

test('what cannot be started says so', async () => {
  const options = { timeoutMs: 1000, maxOutputBytes: 1000 };
  // The spawn error rejects the wait for the exit, and so the whole run.
  await expect(runProgram(path.join(folder, 'gone'), [], options)).rejects.toThrow('ENOENT');
});
