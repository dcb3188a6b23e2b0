/*
 * Runs real shells through the terminal service and judges them by what a page shows, which
 * processes still live and which files lie in the folder. A test takes its folder and service from
 * setUp, opens terminals, types into them and waits for text. Commands print a sum such as
 * $((1+1)), so that a wait for "whole-2" is met by the output and not by the echo of the typed
 * line. Typed lines end in \r, which is what the Enter key sends.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { countLiving } from '#runtime/test-processes.ts';
import { startTestTerminals, watch } from './test-terminals.ts';

function setUp() {
  const rootPath = makeTestFolder();
  const terminals = startTestTerminals(rootPath);
  // Registered before a terminal is opened, so that it also runs when an expectation fails
  // halfway.
  onTestFinished(terminals.service.closeAll);
  return { rootPath, ...terminals };
}

test('a shell runs in its project, its output reaches the page, and keys go back', async () => {
  const { open, rootPath } = setUp();
  const { type, shows } = await open();
  await type('echo "in $PWD" $((6*7))\r');
  await shows(`in ${rootPath} 42`);
});

test('a long paste waits for a program that does not read yet, and arrives whole', async () => {
  const { open, rootPath } = setUp();
  const { type, shows } = await open();
  // Without echo the paste does not come back as output. During the sleep nobody reads, so the
  // first input has to be kept somewhere until cat starts.
  await type('stty -echo; sleep 1; cat > pasted; echo whole-$((1+1))\r');
  // 99 letters and a line end, 100 times, make 10,000 characters; 20 pastes make 200,000. The
  // lines stay short because a terminal that reads by lines limits the length of one.
  const lines = `${'x'.repeat(99)}\n`.repeat(100);
  for (let n = 0; n < 20; n += 1) await type(lines);
  // Ctrl-D ends the input of cat only at the start of a line, and the paste ends with a line end.
  await type('\x04');
  await shows('whole-2');
  expect(readFileSync(path.join(rootPath, 'pasted'), 'utf8')).toBe(lines.repeat(20));
});

test('a picture in one endless sequence ends nothing, also for a page that comes in the middle of it', async () => {
  const { open } = setUp();
  const { terminal, type, shows } = await open();
  // The two parts make 3,000,000 letters between the start of the sequence and the \a that ends
  // it. The second of sleep between them leaves time for another page to come in.
  const part = `head -c 1500000 /dev/zero | tr '\\0' A`;
  await type(
    `printf '\\e]1337;File=inline=1:'; ${part}; sleep 1; ${part}; printf '\\a'; echo after-$((1+1))\r`,
  );
  await shows('A'.repeat(1_000));
  // This second page connects once the first has seen letters of the picture, and must still get
  // to what follows it.
  await watch(terminal).shows('after-2');
});

test('a page that is asleep holds up nothing, and gets the whole screen when it is back', async () => {
  const { open, rootPath } = setUp();
  const { type, shows, text, sleep, wake } = await open();
  sleep();
  // The file tells that the command has run to its end, which the text of a sleeping page cannot
  // tell.
  await type('seq 300000; touch done; echo all-$((1+1))\r');
  await vi.waitUntil(() => existsSync(path.join(rootPath, 'done')));
  // The program was not held up, yet its last output has not reached the page, which has
  // acknowledged nothing since it fell asleep.
  expect(text()).not.toContain('all-2');
  wake();
  await shows('all-2');
  expect(text()).toContain('299999');
});

test('closing a terminal ends what runs in it, and nothing else', async () => {
  const { open, service, lifecycle, pids, rootPath } = setUp();
  const [one, other] = await Promise.all([open(), open()]);
  // Gives three process ids: those that jobs -p prints for the two background jobs, where a
  // pipeline counts by its first process, and that of the stubborn shell, which ignores HUP and
  // TERM. It prints its own id with a dot behind it, and the dot before the line end is the sign
  // that all three are there.
  const start = async ({ type, shows, text }: typeof one) => {
    const stubborn = `sh -c 'trap "" HUP TERM; echo $$ .; while sleep 1; do :; done'`;
    await type(`sleep 1000 & sleep 1001 | sleep 1002 & echo "pids-$((1+1))" $(jobs -p); ${stubborn}\r`);
    await shows(' .\r\n');
    return /pids-2 (\d+) (\d+)\s+(\d+) \./.exec(text())!.slice(1).map(Number);
  };
  const [ofOne, ofOther] = await Promise.all([start(one), start(other)]);
  // The shell of the terminal and the three ids that start has read make four.
  expect(countLiving([one.session.pid!, ...ofOne])).toBe(4);
  await lifecycle.close(one.terminal.execution);
  expect(countLiving([one.session.pid!, ...ofOne])).toBe(0);
  expect(countLiving([other.session.pid!, ...ofOther])).toBe(4);
  // One host process is left, that of the other terminal.
  expect(pids()).toHaveLength(1);
  expect(lifecycle.list(1).map(({ summary }) => summary.cleanup)).toEqual(['confirmed', 'pending']);
  // The folder is the same, but the terminals belong to owner 1, so nothing may end here.
  await service.closeProject(2, rootPath); // in another window
  expect(countLiving([other.session.pid!, ...ofOther])).toBe(4);
  await service.closeProject(1, rootPath);
  expect(countLiving([other.session.pid!, ...ofOther])).toBe(0);
});

test('a server that keeps its data in memory saves it when its terminal is closed', async () => {
  const { open, lifecycle, rootPath } = setUp();
  const { terminal, type, shows } = await open();
  // TERM needs a second to save, so the file appears only if the closing sends TERM and gives the
  // program that long before it is killed.
  const save = 'trap "" HUP; trap "sleep 1; echo data > saved; exit" TERM';
  // A shell runs its trap only when the command in the foreground has returned, hence the short
  // sleeps: the saving begins within about a tenth of a second.
  await type(`sh -c '${save}; echo runs-$((1+1)); while :; do sleep 0.1; done'\r`);
  await shows('runs-2');
  await lifecycle.close(terminal.execution);
  expect(readFileSync(path.join(rootPath, 'saved'), 'utf8')).toBe('data\n');
});

test('a process that is killed takes its shell along, and the page hears of it', async () => {
  const { open, lifecycle, failures } = setUp();
  const { terminal, session } = await open();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // SIGKILL cannot be caught, so the process has no chance to end its shell itself.
  process.kill(terminal.host.pid!, 'SIGKILL');
  await vi.waitUntil(() => failures.length > 0);
  expect(failures).toMatchObject([
    { instanceId: session.instanceId, message: 'The session process exited.' },
  ]);
  expect(countLiving([session.pid!])).toBe(0);
  // Closing must also come to an end when the process is already gone.
  await lifecycle.close(terminal.execution);
});

test('a terminal that is closed while it starts leaves nothing behind', async () => {
  const { open, lifecycle, service, pids } = setUp();
  const opening = Array.from({ length: 6 }, () => open()); // the last two wait for their turn
  // Taken before anything is terminated, so that the openings that fail have someone who handles
  // their rejection.
  const outcomes = Promise.allSettled(opening);
  // With one process there, the closing meets terminals at different stages, from started to still
  // waiting.
  await vi.waitUntil(() => pids().length > 0);
  const executions = lifecycle.list(1);
  for (const execution of executions) lifecycle.terminate(execution, `close-${execution.itemId}`);
  expect((await outcomes).filter(({ status }) => status === 'fulfilled')).toEqual([]);
  expect(executions.map(({ summary }) => summary.cleanup)).toEqual(executions.map(() => 'confirmed'));
  // Neither a process nor an entry in the service may remain, also for those whose turn had not
  // come.
  expect([pids(), service.count()]).toEqual([[], 0]);
});

test.each(
  [
    ['/bin/bash', '.bash_profile', 'PS1="my prompt> "'],
    ['/usr/bin/zsh', '.zshrc', 'PS1="my prompt> "'],
    ['/usr/bin/fish', '.config/fish/config.fish', 'function fish_prompt; echo -n "my prompt> "; end'],
  ].filter(([shell]) => existsSync(shell!)),
)('in %s an agent can be suspended, and leaves the user at the prompt they know', async (...given) => {
  const [SHELL, startFile, prompt] = given as [string, string, string];
  const { open, rootPath } = setUp();
  // For .bash_profile the directory is the test folder itself, which a recursive mkdir accepts;
  // for fish, two levels have to be made.
  mkdirSync(path.join(rootPath, path.dirname(startFile)), { recursive: true });
  writeFileSync(path.join(rootPath, startFile), prompt);
  // The blank and the quote in the name, like those in the argument below, show whether the
  // command reaches the program unbroken by the shell.
  const program = path.join(rootPath, "ada's agent");
  // Switches to the alternate screen, as full-screen programs do, and then answers line by line,
  // which shows later whether it is in the foreground again.
  writeFileSync(
    program,
    '#!/bin/sh\nprintf "\\033[?1049hReady for $1"; while read line; do echo "heard $line"; done',
  );
  chmodSync(program, 0o755);
  const { PATH = '' } = process.env;
  // HOME is the test folder, so the shell reads the start file written above.
  const environment = { PATH, HOME: rootPath, SHELL };
  const agent = { displayName: 'Agent', executablePath: program, args: ['a "task"'], environment };
  const { type, shows, text, session } = await open(agent);
  expect(session.shell).toBe('Agent');
  await shows('Ready for a "task"');
  expect(text()).not.toContain('make_way');
  // Ctrl-Z. The shells word their notice differently, so the match below takes either word.
  await type('\x1a');
  await expect.poll(text).toMatch(/stopped|suspended/i);
  await type('fg\r');
  await vi.waitFor(async () => {
    await type('hello\r'); // the shell takes it until the agent is back
    expect(text()).toContain('heard hello');
  });
  // Ctrl-C ends the agent. The prompt from the start file then shows that an ordinary shell with
  // the settings of the user is left.
  await type('\x03');
  await shows('my prompt> ');
});
