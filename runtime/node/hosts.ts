import { fork, type ChildProcess } from 'node:child_process';
import { constants } from 'node:os';
import { setTimeout as delay } from 'node:timers/promises';
import { createEventSource } from '../event-source.ts';
import type { JoinedPort } from '../joined-ports.ts';
import type { Delivery, HostOptions, HostProcess, Port, Wire } from '../port.ts';
import { createPortCarrier, type HostFrame } from './port-carrier.ts';

export interface Hosts {
  start(options: HostOptions): HostProcess;
  /** Process ids of the living hosts. */
  pids(): readonly number[];
}

/** What a host wrote last may arrive after the news of its end, but not much later. */
const LAST_MESSAGES_MS = 1_000;

/** Each host is a process of the script runtime; `host-link.ts` is the other side. */
export function createHosts(): Hosts {
  const living = new Set<ChildProcess>();

  function start(options: HostOptions): HostProcess {
    const child = fork(options.module, [...options.arguments], {
      execArgv: [`--max-old-space-size=${options.heapMegabytes}`, `--title=${options.name}`],
      serialization: 'advanced',
      windowsHide: true,
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
      ...(options.environment && { env: { ...options.environment } }),
    });
    living.add(child);
    child.once('exit', () => living.delete(child));
    return createHostProcess(child);
  }

  const pids = () => [...living].map(({ pid }) => pid).filter((pid) => pid !== undefined);
  return Object.freeze({ start, pids });
}

function createHostProcess(child: ChildProcess): HostProcess {
  const events = createEventSource<{ spawned: void; message: Delivery; failed: Error; exited: number }>();
  // A host that has just ended takes no more; its "exited" says so.
  const send = (frame: HostFrame) => void child.send(frame, () => {});
  const carrier = createPortCarrier(send);
  let lastPort = 0;

  child.once('spawn', () => events.emit('spawned', undefined));
  child.on('message', (message) => {
    const frame = message as HostFrame;
    if ('port' in frame) carrier.receive(frame);
    else events.emit('message', { data: frame.delivery, ports: [] });
  });
  child.on('error', (error) => {
    events.emit('failed', error);
    if (child.pid === undefined) events.emit('exited', 1); // it never ran, and nothing else will tell
  });
  const allHeard = new Promise<void>((resolve) => {
    child.once('disconnect', () => {
      carrier.closeAll();
      resolve();
    });
  });
  async function tellEnd(code: number): Promise<void> {
    await Promise.race([allHeard, delay(LAST_MESSAGES_MS)]);
    events.emit('exited', code);
  }
  child.once('exit', (code, signal) => void tellEnd(code ?? 128 + constants.signals[signal!]));

  function post(message: Wire, ports: readonly Port[] = []): void {
    if (!child.connected) {
      for (const port of ports) port.close();
      return;
    }
    const numbers = ports.map(() => ++lastPort);
    send({ delivery: message, ports: numbers });
    // Every port of the main process is one of two joined ends.
    for (const [index, port] of ports.entries()) carrier.carry(numbers[index]!, port as JoinedPort);
  }

  return Object.freeze({
    on: events.on,
    get pid() {
      return child.pid ?? null;
    },
    post,
    kill: () => void child.kill(),
  });
}
