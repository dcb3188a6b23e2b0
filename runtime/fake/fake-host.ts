/*
 * Plays a utility process in memory: `host` is the side of the main process, and the other members
 * act for the process itself. Messages are copied on their way, in both directions. The state goes
 * from starting to running to exited and not back, and every path asks it before it delivers.
 */
import { createEventSource } from '../event-source.ts';
import type { Delivery, HostOptions, HostProcess, Port, Wire } from '../port.ts';
import { copyWire, createPortsOfProcess } from './process-border.ts';

/** The utility process's side. */
export interface FakeHost {
  readonly host: HostProcess;
  readonly options: HostOptions;
  /** Everything that was posted to the process, oldest first. */
  readonly received: readonly Delivery[];
  readonly running: boolean;
  /** Hears what is posted from now on. */
  onMessage(listener: (message: Delivery) => void): void;
  post(message: Wire, ports?: readonly Port[]): void;
  fail(error: Error): void;
  exit(code: number): void;
}

export function createFakeHost(options: HostOptions, pid: number): FakeHost {
  const events = createEventSource<{
    spawned: void;
    message: Delivery;
    failed: Error;
    exited: number;
  }>();
  const inbox = createEventSource<{ message: Delivery }>();
  const ports = createPortsOfProcess();
  const received: Delivery[] = [];
  let state: 'starting' | 'running' | 'exited' = 'starting';

  function post(message: Wire, sent: readonly Port[] = []): void {
    const data = copyWire(message);
    if (state === 'exited') {
      for (const port of sent) port.close();
      return;
    }
    const delivery = { data, ports: ports.receive(sent) };
    received.push(delivery);
    // The listener hears it after the sender's call has returned. The process may exit in between;
    // then the message stays in `received` but is not heard.
    queueMicrotask(() => state === 'exited' || inbox.emit('message', delivery));
  }

  function exit(code: number): void {
    if (state === 'exited') return;
    state = 'exited';
    ports.release();
    events.emit('exited', code);
  }

  // Whoever creates the host can add listeners first. An exit in the same turn leaves "spawned"
  // unsaid.
  queueMicrotask(() => {
    if (state !== 'starting') return;
    state = 'running';
    events.emit('spawned', undefined);
  });

  const host: HostProcess = Object.freeze({
    on: events.on,
    get pid() {
      return state === 'running' ? pid : null;
    },
    post,
    // If the process has exited by itself before this runs, `exit` does nothing and the first code
    // stands.
    kill: () => queueMicrotask(() => exit(143)),
  });
  return Object.freeze({
    host,
    options,
    received,
    get running() {
      return state === 'running';
    },
    onMessage: (listener: (message: Delivery) => void) => void inbox.on('message', listener),
    post(message: Wire, sent: readonly Port[] = []) {
      if (state === 'exited') throw new Error('The host process has ended.');
      events.emit('message', { data: copyWire(message), ports: sent });
    },
    fail: (error: Error) => events.emit('failed', error),
    exit,
  });
}
