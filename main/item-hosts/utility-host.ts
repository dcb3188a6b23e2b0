import { randomUUID } from 'node:crypto';
import type { DesktopRuntime, HostProcess, Port, Wire } from '#runtime/port.ts';
import { codedError, type CodedError } from '#shared/coded-error.ts';
import {
  HEARTBEAT_MS,
  type DisplayBinding,
  type HostEvent,
  type HostNotice,
  type HostOrder,
} from '#shared/item-hosts/host-messages.ts';
import { createHostRpc, type HostRpcOptions } from '#shared/item-hosts/host-rpc.ts';
import { waitAtMost } from '#shared/wait-at-most.ts';
import { createNativeProcessOwner } from './native-process-owner.ts';
import type { HostIdentity, ItemHostBudget } from './resource-budget.ts';

/**
 * One execution host: a process of its own for one agent session or one terminal. It ends when it is closed, and not
 * with any page.
 */
export interface UtilityHost {
  readonly generation: string;
  readonly pid: number | null;
  readonly exited: boolean;
  /** When the host has built its service. */
  readonly ready: Promise<void>;
  /** Waits until the host is ready. */
  call(method: string, args: readonly unknown[], options?: { readonly timeoutMs?: number }): Promise<unknown>;
  /** Gives the host the port of a page; the one before it is closed. */
  attachPort(port: Port, binding: DisplayBinding): void;
  /** Completes when the process and all that it has started are gone. Fails after a while; it can be tried again. */
  close(): Promise<void>;
  diagnostics(): unknown;
}

export interface UtilityHostOptions {
  readonly runtime: Pick<DesktopRuntime, 'startHost'>;
  /** The host's program. */
  readonly module: string;
  readonly identity: HostIdentity;
  readonly budget: ItemHostBudget;
  /** What the host is told first. */
  readonly initialize: unknown;
  /** Answers what the host asks of the main process. */
  readonly handle?: NonNullable<HostRpcOptions['handle']>;
  /** The host has failed, or has something to tell. */
  readonly onEvent: (event: HostEvent) => void;
  readonly onExit: () => void;
}

const HEAP_MEGABYTES = 512;
/** How long a host that has failed has to end. */
const MERCY_MS = 2_000;
/**
 * How long it has for a tidy end. What runs in a terminal may have to save; an agent first ends what it runs in the
 * background, and then that is looked for.
 */
const TIDY_MS = { terminal: 5_000, agent: 8_000 };

export function createUtilityHost(options: UtilityHostOptions): UtilityHost {
  const { identity, budget, onEvent } = options;
  const { policy } = budget;
  const generation = randomUUID();
  const lease = budget.reserve(identity);
  const natives = createNativeProcessOwner();
  const child = startProcess();
  const rpc = createHostRpc({
    generation,
    send: (message) => child.post(message as unknown as Wire),
    ...(options.handle && { handle: options.handle }),
    timeoutMs: policy.startupTimeoutMs,
  });
  const gone = Promise.withResolvers<void>();
  let failure: CodedError | null = null;
  let state: 'running' | 'closing' | 'exited' = 'running';
  let closing: Promise<void> | null = null;
  /** Since the host was last heard of. Checks are counted, not time: after a sleep the first one comes too early. */
  let silentChecks = 0;

  const watchdog = setInterval(() => {
    silentChecks += 1;
    if (silentChecks < policy.missedHeartbeats) return;
    fail(codedError('HOST_UNRESPONSIVE', 'The execution host stopped responding.'));
  }, HEARTBEAT_MS).unref();

  child.on('spawned', () => lease.bindProcess(child.pid!, fail));
  child.on('failed', () => fail(codedError('HOST_CRASHED', 'The execution host crashed.')));
  child.on('message', ({ data }) => receive(data));
  child.on('exited', (code) => void takeExit(code));
  const ready = rpc.call('initialize', [options.initialize]).then(
    () => {},
    (error: unknown) => {
      fail(error as CodedError);
      throw error;
    },
  );
  ready.catch(() => {}); // whoever calls the host hears of it

  function startProcess(): HostProcess {
    try {
      return options.runtime.startHost({
        module: options.module,
        arguments: [generation],
        name: `MarroVek ${identity.kind} ${identity.key}`,
        heapMegabytes: HEAP_MEGABYTES,
      });
    } catch (error) {
      lease.release();
      throw error;
    }
  }

  function order(message: HostOrder): void {
    child.post(message as unknown as Wire);
  }

  function receive(data: Wire): void {
    const notice = data as unknown as HostNotice | null;
    if (notice?.generation !== generation) return;
    silentChecks = 0;
    switch (notice.type) {
      case 'heartbeat':
        if (notice.rss <= policy.utilityRssBytes) return;
        fail(codedError('HOST_MEMORY_BUDGET', 'The execution host exceeded its memory budget.'));
        return;
      case 'native-process':
        natives.receive(notice);
        return;
      case 'event':
        onEvent(notice.event);
        return;
      case 'shutdown-ready':
        if (state === 'closing') void letExit();
        return;
      default:
        rpc.receive(notice).catch(fail);
    }
  }

  /** The host reaps what it has started, so it stays until that is gone. */
  async function letExit(): Promise<void> {
    try {
      await natives.close();
      order({ type: 'terminate-exit', generation });
    } catch {
      forceExit();
    }
  }

  function fail(error: CodedError): void {
    if (failure || state === 'exited') return;
    failure = error;
    rpc.close(error);
    onEvent({ type: 'host-failed', code: error.code, message: error.message });
    child.kill();
    setTimeout(forceExit, MERCY_MS).unref(); // a host that hangs does not hear the request to end
  }

  function forceExit(): void {
    if (state === 'exited' || child.pid === null) return;
    try {
      process.kill(child.pid, 'SIGKILL');
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException;
      if (code !== 'ESRCH') console.warn('Unable to force execution exit:', code);
    }
  }

  async function takeExit(code: number): Promise<void> {
    const expected = state === 'closing' && !failure;
    if (!expected) console.warn('Instance execution host exited:', { kind: identity.kind, code });
    state = 'exited';
    clearInterval(watchdog);
    rpc.close(failure ?? exitedError());
    if (!expected && !failure) {
      onEvent({ type: 'host-failed', code: 'HOST_EXITED', message: 'The session process exited.' });
    }
    // What could not be ended keeps its lease until somebody closes the host again.
    await release().catch(() => {});
    options.onExit();
  }

  async function release(): Promise<void> {
    await natives.close();
    lease.release();
    gone.resolve();
  }

  function close(): Promise<void> {
    closing ??= endProcess().finally(() => (closing = null));
    return closing;
  }

  async function endProcess(): Promise<void> {
    if (state === 'exited') return release();
    state = 'closing';
    clearInterval(watchdog);
    order({ type: 'terminate', generation });
    const force = setTimeout(forceExit, TIDY_MS[identity.kind]);
    const message = 'Execution process exit is not confirmed; its resource lease is retained.';
    const code = 'HOST_CLOSE_UNCONFIRMED';
    await waitAtMost(gone.promise, policy.closeTimeoutMs, message, code).finally(() => clearTimeout(force));
  }

  /** Why the host takes no more work; null while it does. */
  function findRefusal(): Error | null {
    if (failure) return failure;
    if (state === 'exited') return exitedError();
    return state === 'closing' ? codedError('HOST_CLOSING', 'This execution no longer accepts work.') : null;
  }

  async function call(...request: Parameters<UtilityHost['call']>): Promise<unknown> {
    await ready;
    const refusal = findRefusal();
    if (refusal) throw refusal;
    return rpc.call(...request);
  }

  function attachPort(port: Port, binding: DisplayBinding): void {
    const refusal = findRefusal();
    if (refusal) {
      port.close();
      throw refusal;
    }
    child.post({ type: 'display-port', generation, binding } satisfies HostOrder as unknown as Wire, [port]);
  }

  return Object.freeze({
    generation,
    get pid() {
      return child.pid;
    },
    get exited() {
      return state === 'exited';
    },
    ready,
    call,
    attachPort,
    close,
    diagnostics: () => ({
      generation,
      pid: child.pid,
      state,
      failure: failure?.code ?? null,
      nativeProcesses: natives.snapshot(),
      ...rpc.diagnostics(),
    }),
  });
}

const exitedError = () => codedError('HOST_EXITED', 'The execution host exited.');
