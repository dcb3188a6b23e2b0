/*
 * Runs real host processes and checks what passes between them and this one: messages, ports, exit
 * codes and the moment each end is told. A test gives the body of a host as text; it is written as
 * a module into one shared temporary folder and forked through one shared `hosts`. Inside that
 * text `link` is already open, so the code under test runs on both sides of the channel. Each host
 * started this way is killed when its test finishes.
 */
import { spawn } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { countLiving } from '../test-processes.ts';
import { createJoinedPorts } from '../joined-ports.ts';
import type { HostOptions, HostProcess, Port, Wire } from '../port.ts';
import { createHosts } from './hosts.ts';

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'hosts-'));
});
afterAll(() => rmSync(folder, { recursive: true }));

const hosts = createHosts();
/**
 * A host module lies in the temporary folder, where a relative import would not find
 * `host-link.ts`. JSON.stringify adds the quotes, so the text can stand in the import as it is.
 */
const HOST_LINK = JSON.stringify(new URL('host-link.ts', import.meta.url));

/**
 * The extension `.mjs` makes the script runtime read the file as an ES module without a
 * package.json beside it. The code may hold imports of its own after the first two lines, since
 * imports are hoisted.
 */
function writeHost(name: string, code: string): string {
  const file = path.join(folder, `${name}.mjs`);
  writeFileSync(
    file,
    `import { openParentLink } from ${HOST_LINK};\nconst link = openParentLink();\n${code}`,
  );
  return file;
}
/**
 * The random name gives each start its own file. The options come last in the spread, so a test
 * can replace any default; without `environment` the host inherits that of this process.
 */
function start(code: string, options: Partial<HostOptions> = {}): HostProcess {
  const module = writeHost(`host-${Math.random()}`, code);
  const host = hosts.start({
    module,
    arguments: [],
    name: 'Test host',
    heapMegabytes: 64,
    ...options,
  });
  onTestFinished(host.kill);
  return host;
}
/**
 * The listener is added at the call, not at the await, so call this before the step that causes
 * the message.
 */
const nextMessage = (host: HostProcess) =>
  new Promise<Wire>((resolve) => {
    const off = host.on('message', ({ data }) => {
      off();
      resolve(data);
    });
  });
const exited = (host: HostProcess) => new Promise<number>((resolve) => host.on('exited', resolve));
const closed = (port: Port) => new Promise<void>((resolve) => port.on('closed', resolve));

test('a host gets exactly its arguments and environment, and its last words arrive before its end', async () => {
  const host = start(
    `for (let n = 0; n < 100; n += 1) link.post(n);
    link.post({ last: process.argv.at(-1), environment: Object.keys(process.env), title: process.title });
    process.disconnect();`,
    { arguments: ['--flag', 'generation'], environment: { ONLY: '1' } },
  );
  const messages: Wire[] = [];
  // Messages 0 to 99 fill the indexes 0 to 99 and the object follows at 100, which makes 101. The
  // host then disconnects, its link answers that with `process.exit()`, and so the code is 0.
  host.on('message', ({ data }) => messages.push(data));
  expect(await exited(host)).toBe(0);
  expect(messages).toHaveLength(101);
  expect(messages[99]).toBe(99);
  expect(messages[100]).toEqual({ last: 'generation', environment: ['ONLY'], title: 'Test host' });
  expect(hosts.pids()).toEqual([]);

  // The host is gone, so `post` can only close the port it was given; the joined end must hear of
  // that instead of waiting forever.
  const [mine, late] = createJoinedPorts();
  host.post('too late', [late]);
  mine.start();
  await closed(mine);
});

test('a port joins this process and two hosts, in order, until one of them ends', async () => {
  const echo = `link.on('message', ({ ports: [port] }) => {
    port.on('message', (message) => port.post(message));
    port.on('closed', () => link.post('closed'));
    port.start();
  });`;
  const first = start(echo);
  const [mine, sent] = createJoinedPorts();
  const answers: Wire[] = [];
  mine.on('message', (message) => answers.push(message));
  mine.start();
  // Posted while the other end is still here and nobody reads it: the message has to be kept and
  // to arrive first.
  mine.post('before it was sent');
  first.post('take', [sent]);
  for (let n = 0; n < 100; n += 1) mine.post({ n, bytes: Uint8Array.of(n) });
  await expect.poll(() => answers.length).toBe(101);
  expect(answers[0]).toBe('before it was sent');
  // The bytes come back as a Uint8Array, not as a plain object, because the channel uses the
  // advanced serialization.
  expect(answers.slice(1)).toEqual(Array.from({ length: 100 }, (_, n) => ({ n, bytes: Uint8Array.of(n) })));

  // Both ends of this one leave the process.
  const second = start(`link.on('message', ({ ports: [port] }) => {
    port.on('message', (message) => link.post(message));
    port.start();
    port.post('across');
  });`);
  // One end goes to each host, and this process only relays. The second host posts "across" into
  // its port, the first one echoes it, and the second reports the echo over its link.
  const [one, other] = createJoinedPorts();
  first.post('take', [one]);
  const across = nextMessage(second);
  second.post('take', [other]);
  expect(await across).toBe('across');
  const told = nextMessage(first);
  const end = exited(second);
  second.kill();
  expect(await told).toBe('closed');
  // A host ended by a signal has no code of its own: 128 + 15 for SIGTERM gives 143.
  expect(await end).toBe(143);

  first.kill();
  await closed(mine);
});

test('a host that does not read leaves the messages with their sender', async () => {
  // Atomics.wait blocks the whole thread of the host, so it reads nothing from its channel until
  // the file exists, or for 1000 waits of 10 ms at most.
  const host = start(`import { existsSync } from 'node:fs';
  const nothing = new Int32Array(new SharedArrayBuffer(4));
  link.on('message', ({ data, ports: [port] }) => {
    if (!port) {
      for (let wait = 0; wait < 1000 && !existsSync(data); wait += 1) Atomics.wait(nothing, 0, 0, 10);
      return;
    }
    let bytes = 0;
    port.on('message', (chunk) => { if ((bytes += chunk.length) === 64 * 1024 * 1024) link.post('all'); });
    port.start();
    link.post('ready');
  });`);
  const [mine, sent] = createJoinedPorts();
  const ready = nextMessage(host);
  host.post('take', [sent]);
  // The port must have arrived before the host blocks, or the test would measure the hand-over of
  // the port as well.
  await ready;
  const mayRead = path.join(folder, 'may-read');
  host.post(mayRead);
  let taken = 0;
  // 64 messages of 1 MiB are exactly the sum at which the host posts "all". Each callback counts
  // one message as taken.
  for (let n = 0; n < 64; n += 1) mine.post(new Uint8Array(1024 * 1024), () => (taken += 1));
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(taken).toBe(0);
  writeFileSync(mayRead, '');
  // No event can be handled between writing the file and adding this listener, so the answer isn't
  // missed.
  expect(await nextMessage(host)).toBe('all');
  await expect.poll(() => taken).toBe(64);
  host.kill();
});

test('hosts end with the main process, even when it is killed', async () => {
  // The listener keeps the channel referenced and the host alive; without it the host might end by
  // itself and prove nothing.
  const host = writeHost('left-alone', 'link.on("message", () => {}); link.post(process.pid);');
  const main = `
    import { createHosts } from ${JSON.stringify(new URL('hosts.ts', import.meta.url))};
    const options = { module: ${JSON.stringify(host)}, arguments: [], name: 'x', heapMegabytes: 64 };
    createHosts().start(options).on('message', ({ data }) => console.log(data));
  `;
  const child = spawn(process.execPath, ['--input-type=module', '--eval', main], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  onTestFinished(() => void child.kill('SIGKILL'));
  const pid = await new Promise<number>((resolve) =>
    child.stdout.once('data', (printed) => resolve(Number(printed))),
  );
  // First the host must be seen alive, else the later 0 would mean nothing. SIGKILL lets the main
  // process run no code, so the host can learn of its end only from the closed channel.
  expect(countLiving([pid])).toBe(1);
  child.kill('SIGKILL');
  await expect.poll(() => countLiving([pid])).toBe(0);
});
