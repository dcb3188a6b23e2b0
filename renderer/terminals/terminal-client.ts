/*
 * Ties a tab to a shell that runs outside the page. The desktop bridge creates, connects and ends
 * the execution, while a message port carries output frames in and calls out. `start` comes first:
 * it takes the stored instance or creates one, waits for the port, and then resolves `ready`, for
 * which queued input waits. The ways out share `isReleased`, so a lost connection is reported once
 * at most. The ids kept in `storage` let a page that was loaded again find its shell.
 */
import type { MembersOf } from '#shared/bridge-member.ts';
import { codedError } from '#shared/coded-error.ts';
import { fieldsOf, parseFields } from '#shared/fields.ts';
import { createHostRpc, type HostRpc } from '#shared/item-hosts/host-rpc.ts';
import type { itemExecutionBridge } from '#shared/item-hosts/item-execution-bridge.ts';
import type { ItemCloseResult } from '#shared/item-hosts/item-execution.ts';
import type { SessionConnection } from '#shared/item-hosts/session-connection.ts';
import type { ProjectSessionContext } from '#shared/projects/project-session-contract.ts';
import type { terminalBridge } from '#shared/terminals/terminal-bridge.ts';
import {
  MAX_FRAME_ENTRIES,
  type TerminalAck,
  type TerminalEntry,
  type TerminalFrame,
} from '#shared/terminals/terminal-frames.ts';
import type {
  TerminalDefaultColors,
  TerminalSession,
  TerminalSize,
} from '#shared/terminals/terminal-records.ts';
import { endItemExecution } from '../item-hosts/end-execution.ts';
import { waitForSessionPort } from '../item-hosts/session-ports.ts';
import { createTerminalInput, type TerminalControl } from './terminal-input.ts';

export type TerminalDesktop = MembersOf<typeof terminalBridge> & MembersOf<typeof itemExecutionBridge>;

/** A tab's way to its shell, which runs in a process of its own and outlives the page. */
export interface TerminalClient {
  /** Starts the shell, or finds the one that this tab has started before the page was loaded. */
  readonly start: (size: TerminalSize, defaultColors: TerminalDefaultColors) => Promise<TerminalSession>;
  /**
   * May be called before the shell has started: the text then waits in the queue until `ready`
   * resolves.
   */
  readonly write: (data: string) => void;
  /** The terminal takes this size when `onEntries` says so. */
  readonly resize: (size: TerminalSize) => void;
  readonly setColors: (defaultColors: TerminalDefaultColors) => void;
  /** Nothing that was started in the shell still runs. */
  readonly isAtRest: () => Promise<boolean>;
  /** Ends the shell and all that runs in it. */
  readonly end: () => Promise<ItemCloseResult>;
  /** Lets go of the shell, which runs on. */
  readonly dispose: () => void;
}

interface TerminalClientOptions {
  readonly desktop: TerminalDesktop;
  readonly project: ProjectSessionContext;
  readonly itemId: string;
  readonly launcherId: string | null;
  readonly storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;
  readonly onEntries: (entries: readonly TerminalEntry[]) => void;
  /** The connection is lost. The error has a code where the main process knows why. */
  readonly onFailure: (error: Error) => void;
  readonly onInputFailure: (error: unknown) => void;
}

interface Run {
  readonly creationId: string;
  readonly instanceId: string | null;
}

/**
 * Limit for one call to the shell's process. Controls go one at a time, so a call without an
 * answer holds up those behind it for this long.
 */
const CALL_MS = 5_000;
/**
 * The main process tells on another way why a connection has ended, and may come second. When the window closes, it tells
 * nothing, and the window stays for as long as a program needs to save.
 */
const REASON_MS = 6_000;

export function createTerminalClient({
  desktop,
  project,
  itemId,
  launcherId,
  storage,
  onEntries,
  onFailure,
  onInputFailure,
}: TerminalClientOptions): TerminalClient {
  const storageKey = `marrovek-terminal:${itemId}`;
  // Three cases follow from this. Null means that nothing was begun, a creation id alone means
  // that the outcome of a creation was not learned, and both ids mean that there is an instance to
  // connect to.
  let run = readRun(storage.getItem(storageKey));
  let session: TerminalSession | null = null;
  let port: MessagePort | null = null;
  let rpc: HostRpc | null = null;
  let isReleased = false;
  const ready = Promise.withResolvers<void>();

  const input = createTerminalInput(sendControl, onInputFailure);
  const stopListening = desktop.onSessionRuntimeFailure(({ kind, id, instanceId, code, message }) => {
    // The same tab can have had an earlier instance, whose failure must not end this connection.
    // Until `session` is set, no instance matches.
    if (kind !== 'terminal' || id !== itemId || instanceId !== session?.instanceId) return;
    fail(codedError(code, message));
  });

  /** Whoever types into a new terminal need not wait for its shell. */
  async function sendControl(control: TerminalControl): Promise<unknown> {
    await ready.promise;
    // `listen` resolves `ready` only after `session` and `rpc` are set. The error goes to
    // `onInputFailure` by way of the queue, which then takes the next control.
    if (!session || !rpc) throw new Error('Terminal connection is unavailable. Input was not retried.');
    const { id, instanceId } = session;
    const request = control.method === 'input' ? { data: control.data } : control.request;
    // The ids come after the spread, so that no field of the request can replace them.
    return rpc.call(control.method, [{ ...request, id, instanceId }], { timeoutMs: CALL_MS });
  }

  function release(): void {
    if (isReleased) return;
    // Set before anything is closed, so that whatever the closing sets off finds the client
    // released already.
    isReleased = true;
    stopListening();
    input.close();
    rpc?.close();
    port?.close();
  }

  function fail(error: Error): void {
    if (isReleased) return;
    // Released before the report, so that `onFailure` meets a client whose port and queue are
    // closed, and a later failure returns at the first line.
    release();
    onFailure(error);
  }

  function remember(next: Run): void {
    run = next;
    storage.setItem(storageKey, JSON.stringify(next));
  }

  async function create(size: TerminalSize, defaultColors: TerminalDefaultColors): Promise<string> {
    // The page was gone before it could learn how this one has begun.
    if (run) await end(run.creationId).catch(() => {});
    const creationId = crypto.randomUUID();
    // Stored before the call, not after it. A page that goes away while the shell is being created
    // leaves the id by which the next page can end it.
    remember({ creationId, instanceId: null });
    const { rootPath } = project;
    const created = await desktop.createTerminal({
      id: itemId,
      creationId,
      projectContext: project,
      rootPath,
      launcherId,
      defaultColors,
      ...size,
    });
    remember({ creationId, instanceId: created.instanceId });
    return created.instanceId;
  }

  async function start(size: TerminalSize, defaultColors: TerminalDefaultColors): Promise<TerminalSession> {
    // Read before `create` runs, because `create` fills in the instance id and the run would no
    // longer look new.
    const isNew = !run?.instanceId;
    try {
      const instanceId = run?.instanceId ?? (await create(size, defaultColors));
      // `dispose` or `end` can run during each wait, hence this check after both.
      assertHeld();
      const connected = await desktop.connectTerminalSession({
        id: itemId,
        instanceId,
        projectContext: project,
      });
      const received = await waitForSessionPort(connected);
      // `release` closes only the port that it knows, and this one was not assigned yet. Without
      // this line it would stay open when the check below throws.
      if (isReleased) received.close();
      assertHeld();
      // Must be set before `listen`, which lets the waiting controls go; they read the ids from
      // it.
      session = connected.terminal;
      listen(received, connected);
      return session;
    } catch (error) {
      // Worked out before `release` changes the flag. A shell from before this start is left
      // running, and so is one whose client was released meanwhile: `dispose` means it to run on,
      // and `end` ends it itself.
      const isUnseen = isNew && run && !isReleased;
      release();
      if (isUnseen) await end(run!.creationId).catch(() => {}); // nobody would know that it runs
      throw error;
    }
  }

  function assertHeld(): void {
    if (isReleased) throw new Error('Terminal execution was closed during startup.');
  }

  function listen(received: MessagePort, { connection }: SessionConnection): void {
    port = received;
    rpc = createHostRpc({
      generation: connection,
      send: (message) => received.postMessage(message),
      timeoutMs: CALL_MS,
    });
    // Number of the last frame shown. The first frame must be 1; after 2, only 3 is taken, and a 4
    // or a second 2 ends the connection, since output with a gap or a repeat would draw a wrong
    // screen.
    let sequence = 0;

    function show(frame: TerminalFrame): void {
      // A frame of another connection is passed over and is no failure.
      if (frame.connection !== connection || isReleased) return;
      const { entries } = frame;
      const isNext = frame.sequence === sequence + 1;
      if (!isNext || !Array.isArray(entries) || entries.length > MAX_FRAME_ENTRIES) {
        fail(new Error('Terminal output sequence was interrupted.'));
        return;
      }
      onEntries(entries);
      sequence += 1;
      const ack: TerminalAck = { type: 'terminal-ack', connection, sequence };
      // `onEntries` may have released the client, so the flag is read again before the port is
      // used.
      if (!isReleased) received.postMessage(ack);
    }

    async function receive(data: unknown): Promise<void> {
      if (fieldsOf(data)['type'] === 'terminal-frame') show(data as TerminalFrame);
      else await rpc?.receive(data);
    }

    received.addEventListener('message', ({ data }: MessageEvent) => {
      // An error thrown while a frame is shown or an answer is taken ends the connection too.
      receive(data).catch((error: unknown) => fail(error as Error));
    });
    received.addEventListener('close', () => {
      // If the bridge tells the reason within this time, `fail` has already run and this plainer
      // error is dropped.
      setTimeout(() => fail(new Error('Terminal output connection closed.')), REASON_MS);
    });
    // A port with listeners added by `addEventListener` holds its messages until it is started, so
    // none is lost before the listeners are there.
    received.start();
    ready.resolve();
  }

  async function end(creationId: string): Promise<ItemCloseResult> {
    const target = { kind: 'terminal', itemId, creationId, projectContext: project } as const;
    const result = await endItemExecution(desktop, target);
    // Only after the execution has ended. If that call fails, the stored ids remain for another
    // attempt.
    storage.removeItem(storageKey);
    return result;
  }

  return Object.freeze({
    start,
    write: (data: string) => input.add({ method: 'input', data }),
    resize: (size: TerminalSize) => input.add({ method: 'resize', request: size }),
    setColors: (defaultColors: TerminalDefaultColors) =>
      input.add({ method: 'appearance', request: { defaultColors } }),
    async isAtRest() {
      // Without a connection nothing is known, and that counts as still running. So does any
      // answer other than `true`.
      if (!session || !rpc) return false;
      const { id, instanceId } = session;
      return (await rpc.call('isAtRest', [{ id, instanceId }], { timeoutMs: CALL_MS })) === true;
    },
    async end() {
      release();
      // `end` is the function above, as a method does not bind its own name. Without a run there
      // is nothing to end.
      return run ? end(run.creationId) : { kind: 'released' };
    },
    dispose: release,
  } satisfies TerminalClient);
}

/**
 * Text that yields no creation id counts as no run. With `{"creationId":"a","instanceId":null}`
 * the id is kept, and `start` goes to `create`, which ends `a` before it begins another.
 */
function readRun(text: string | null): Run | null {
  const { creationId, instanceId } = parseFields(text) ?? {};
  if (typeof creationId !== 'string') return null;
  return { creationId, instanceId: typeof instanceId === 'string' ? instanceId : null };
}
