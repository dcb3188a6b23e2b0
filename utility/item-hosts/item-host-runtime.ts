import { openParentLink } from '#runtime/node/host-link.ts';
import type { Port, Wire } from '#runtime/port.ts';
import { codedError } from '#shared/coded-error.ts';
import {
  HEARTBEAT_MS,
  type DisplayBinding,
  type HostEvent,
  type HostNotice,
  type HostOrder,
} from '#shared/item-hosts/host-messages.ts';
import { createHostRpc, type HostRpc } from '#shared/item-hosts/host-rpc.ts';
import { createNativeProcesses, type NativeProcesses } from './native-processes.ts';

/** What a host does for the main process and for the page that shows it. */
export interface ItemHostService {
  /** What the main process may call. */
  readonly methods: Readonly<Record<string, (...args: never[]) => unknown>>;
  /** Takes the port of a page. The one before it has been closed. */
  attachDisplay(port: Port, binding: DisplayBinding): void;
  /** Ends all that runs here. */
  closeAll(): Promise<unknown>;
}

/** What a host has of the main process. */
export interface ItemHost {
  readonly nativeProcesses: NativeProcesses;
  callMain: HostRpc['call'];
  emit(event: HostEvent): void;
  /** Fails once the host has been told to end: to be called after every wait before something is started. */
  assertOpen(): void;
}

/**
 * Runs this process as the host of one agent session or one terminal. It serves until the main process tells it to
 * end, whatever becomes of the page.
 */
export function runItemHost(
  createService: (host: ItemHost, identity: never) => ItemHostService | Promise<ItemHostService>,
): void {
  const parent = openParentLink();
  const generation = process.argv[2] ?? '';
  if (!parent || generation === '') throw new Error('An item utility must be launched by its supervisor.');
  const post = (notice: HostNotice) => parent.post(notice as unknown as Wire);
  const rpc = createHostRpc({
    generation,
    send: (message) => parent.post(message as unknown as Wire),
    handle: (method, args) => (method === 'initialize' ? initialize(args[0]) : serve(method, args)),
  });
  const host: ItemHost = Object.freeze({
    nativeProcesses: createNativeProcesses(post, generation),
    callMain: rpc.call,
    emit: (event: HostEvent) => post({ type: 'event', generation, event }),
    assertOpen() {
      if (shutdown) throw codedError('HOST_CLOSING', 'The item was closed during native startup.');
    },
  });
  let initialized = false;
  let service: ItemHostService | null = null;
  let display: Port | null = null;
  let shutdown: Promise<void> | null = null;

  async function initialize(identity: unknown): Promise<void> {
    if (initialized || shutdown) {
      throw codedError('HOST_INITIALIZED', 'The instance host is already initialized or closing.');
    }
    initialized = true;
    const created = await createService(host, identity as never);
    if (shutdown) {
      await created.closeAll();
      throw codedError('HOST_CLOSING', 'The host closed during initialization.');
    }
    service = created;
  }

  function serve(method: string, args: readonly unknown[]): unknown {
    const known = service && !shutdown && Object.hasOwn(service.methods, method) && service.methods[method];
    if (!known) throw codedError('HOST_METHOD', 'The instance does not expose this operation.');
    return known(...(args as never[]));
  }

  /** The process itself stays until the main process has seen to all that was started here. */
  async function shutDown(): Promise<void> {
    display?.close();
    await service?.closeAll();
    post({ type: 'shutdown-ready', generation });
  }

  function takePort(port: Port | undefined, binding: DisplayBinding): void {
    if (!port || !service || shutdown) {
      port?.close();
      return;
    }
    display?.close();
    display = port;
    service.attachDisplay(port, binding);
    port.start();
  }

  parent.on('message', ({ data, ports }) => {
    const order = data as unknown as HostOrder | null;
    if (order?.generation !== generation) {
      for (const port of ports) port.close();
      return;
    }
    switch (order.type) {
      case 'display-port':
        takePort(ports[0], order.binding);
        return;
      case 'terminate':
        // When it fails, the main process ends this one by force.
        shutdown ??= shutDown().catch(() => {});
        return;
      case 'terminate-exit':
        if (shutdown) process.exit(0);
        return;
      default:
        rpc.receive(order).catch(() => process.exit(1));
    }
  });

  const beat = () => post({ type: 'heartbeat', generation, rss: process.memoryUsage.rss() });
  beat();
  setInterval(beat, HEARTBEAT_MS).unref();
}
