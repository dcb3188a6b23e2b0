/*
 * Launches small processes that compete for one data folder and reads what they print. Each runs
 * the real claim: the winner prints "first" and then a line for each launch handed to it, the
 * others print "second" and exit. The tests compare these lines, and on systems with file modes
 * also try the winner's socket directly, without its secret.
 */
import { spawn, type ChildProcess } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';

let dataFolder: string;
/**
 * Whatever still runs after a test is killed before its data folder is removed.
 */
const running = new Set<ChildProcess>();
beforeEach(() => {
  dataFolder = mkdtempSync(path.join(tmpdir(), 'claim-'));
});
afterEach(() => {
  for (const child of running) child.kill('SIGKILL');
  rmSync(dataFolder, { recursive: true });
});

/** A small application: prints whether it is the first, and as the first one also each later launch. */
const APPLICATION = `
  import { createInstanceClaim } from ${JSON.stringify(new URL('instance-claim.ts', import.meta.url))};
  const [dataFolder, name, listenAfterMs] = process.argv.slice(1);
  const claim = createInstanceClaim(dataFolder);
  const first = await claim.claim({ name, bytes: Uint8Array.of(1, 2) });
  console.log(first ? 'first' : 'second');
  if (!first) process.exit();
  setTimeout(() => claim.deliverTo(({ handOver }) => console.log(handOver.name, handOver.bytes.length)), listenAfterMs);
  process.stdin.on('end', () => process.exit()).resume(); // it ends with the test at the latest
`;

interface Instance {
  readonly child: ChildProcess;
  /** The next line that it prints. */
  next(): Promise<string>;
}
/**
 * With `--eval` there is no script path in `process.argv`, so the arguments begin at index 1,
 * where the application takes them. `listenAfterMs` delays only `deliverTo`, not the claim.
 */
function launch(name: string, listenAfterMs = 0): Instance {
  const args = ['--input-type=module', '--eval', APPLICATION, dataFolder, name, String(listenAfterMs)];
  const child = spawn(process.execPath, args, {
    stdio: ['pipe', 'pipe', 'inherit'],
    env: { ...process.env, XDG_RUNTIME_DIR: dataFolder }, // where the socket of a killed one is removed with the rest
  });
  running.add(child);
  child.once('exit', () => running.delete(child));
  const lines = readLines(child);
  // When the output is over, "ended" takes the place of a line, so an instance that crashed fails
  // a comparison instead of blocking the test.
  return { child, next: async () => (await lines.next()).value ?? 'ended' };
}
/**
 * A chunk can stop in the middle of a line. After "fir" nothing is yielded and "fir" is kept;
 * after "st\na 2\n" come "first" and "a 2". An unfinished last line is dropped.
 */
async function* readLines(child: ChildProcess): AsyncGenerator<string, undefined> {
  let rest = '';
  for await (const chunk of child.stdout!) {
    const lines = (rest + String(chunk)).split('\n');
    rest = lines.pop()!;
    yield* lines;
  }
}
const ended = (child: ChildProcess) => new Promise((resolve) => child.once('exit', resolve));

test('of instances started together exactly one is the first, and it hears of all others', async () => {
  for (let round = 0; round < 12; round += 1) {
    const names = ['a', 'b', 'c', 'd'];
    // For 100 ms the winner has no listener, so launches that reach it by then must be kept and
    // delivered later.
    const instances = names.map((name) => launch(name, 100));
    const answers = await Promise.all(instances.map((instance) => instance.next()));
    expect(answers.toSorted()).toEqual(['first', 'second', 'second', 'second']);

    const winner = instances[answers.indexOf('first')]!;
    // The order in which the others arrive is open, hence the sorting below. The 2 in each line is
    // the length of the handed-over bytes.
    const heard = [await winner.next(), await winner.next(), await winner.next()];
    const others = names.filter((_, index) => answers[index] === 'second');
    expect(heard.toSorted()).toEqual(others.map((name) => `${name} 2`));
    // Every second round begins with what a crash leaves behind.
    winner.child.kill(round % 2 === 0 ? 'SIGKILL' : 'SIGTERM');
    // The lock is freed when its process ends; only then does the next round start.
    await ended(winner.child);
  }
});

test.runIf(process.platform !== 'win32')(
  'only this user reaches the socket, and only with the secret',
  async () => {
    const first = launch('first');
    expect(await first.next()).toBe('first');
    const file = path.join(dataFolder, 'instance.json');
    const { address } = JSON.parse(readFileSync(file, 'utf8'));
    // The mask leaves the permission bits and drops those for the kind of file.
    const modes = [file, address, path.dirname(address)].map((place) => statSync(place).mode & 0o777);
    expect(modes).toEqual([0o600, 0o600, 0o700]);

    const answer = await new Promise((resolve, reject) => {
      // 200 bytes are more than the 32 of a secret, so the comparison itself has to refuse them,
      // not the check of the length. `end` matters: the first instance reads until the sender has
      // finished.
      const socket = connect(address).end(Buffer.alloc(200));
      let text = '';
      socket.on('data', (chunk) => (text += String(chunk)));
      socket.on('error', reject).on('close', () => resolve(text));
    });
    expect(answer).toBe('');
    // This sender leaves without reading an answer, and the first instance has to survive it.
    await new Promise((resolve) => {
      const brokenOff = connect(address).on('close', resolve);
      brokenOff.write(Buffer.alloc(200), () => brokenOff.destroy());
    });
    // The next message is of the honest launch.
    expect(await launch('honest').next()).toBe('second');
    // Had one of the two strangers been taken for a launch, its line would stand here instead.
    expect(await first.next()).toBe('honest 2');
  },
);
