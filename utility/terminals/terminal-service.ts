/*
 * Runs one shell for this process and connects it to its screen, its display and the pages that
 * attach. Creating it starts the shell, sends its output through the display, and for an agent
 * holds back the result until the reveal gate opens. Pages then attach over a port, and their
 * control requests reach the shell only if they name the current session. Closing hangs up the
 * shell and waits for its exit.
 */
import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { resolveCanonicalWorkspaceDirectory } from '#local-api/workspace/canonical-folder.ts';
import type { Port, Wire } from '#runtime/port.ts';
import { codedError } from '#shared/coded-error.ts';
import { createHostRpc } from '#shared/item-hosts/host-rpc.ts';
import { createMarkLimit } from '#shared/terminals/terminal-emulation.ts';
import type { TerminalAgentLaunch } from '#shared/terminals/terminal-agent-launch.ts';
import {
  normalizeTerminalDefaultColors,
  normalizeTerminalSize,
  type TerminalCreateRequest,
  type TerminalSession,
} from '#shared/terminals/terminal-records.ts';
import type { ItemHost, ItemHostService } from '../item-hosts/item-host-runtime.ts';
import { createAgentRevealGate } from './agent-reveal-gate.ts';
import { createDisplayStream, type DisplayStream } from './display-stream.ts';
import { openPseudoTerminal, type PseudoTerminal } from './pseudo-terminal.ts';
import { createScreen, type Screen } from './screen.ts';
import { createTerminalShellHost } from './shell-launch.ts';
import { buildTerminalEnvironment } from './terminal-environment.ts';

interface RunningTerminal {
  readonly session: TerminalSession;
  readonly shell: PseudoTerminal;
  readonly screen: Screen;
  readonly display: DisplayStream;
  readonly exited: Promise<void>;
}

/** As it comes from the page, which nobody has checked. */
interface ControlRequest {
  readonly id?: unknown;
  readonly instanceId?: unknown;
  readonly data?: unknown;
  readonly cols?: unknown;
  readonly rows?: unknown;
  readonly defaultColors?: unknown;
}

const KIB = 1024;

/** The one terminal of this process. */
export function createTerminalService(host: ItemHost, appVersion: string): ItemHostService {
  // Set once and kept after the shell has ended, so a later create is still refused.
  let terminal: RunningTerminal | null = null;

  async function create(
    request: TerminalCreateRequest,
    root: string,
    agent: TerminalAgentLaunch | null,
    /** What the main process adds for the agents that run in it. */
    variables: Readonly<Record<string, string>>,
  ): Promise<TerminalSession> {
    const cwd = await resolveCanonicalWorkspaceDirectory(root, request.cwd ?? root, {
      label: 'Terminal cwd',
    });
    // Both checks come after the only wait before the terminal is set. From here to that
    // assignment nothing yields, so two overlapping calls cannot both start a shell.
    host.assertOpen();
    if (terminal) throw codedError('SESSION_EXISTS', 'This terminal instance already exists.');
    const launch = createTerminalShellHost(agent);
    const size = normalizeTerminalSize(request);
    const defaultColors = normalizeTerminalDefaultColors(request.defaultColors);
    const { loginShell: freshLoginShell } = launch;
    // The added variables come last and win over those of the same name.
    const environment = {
      ...buildTerminalEnvironment(launch.environment, { appVersion, defaultColors, freshLoginShell }),
      ...variables,
    };
    const shell = openPseudoTerminal({ ...launch, cwd, environment, size });
    // The fresh instance id lets a control request meant for an earlier terminal with the same id
    // be told apart.
    const session: TerminalSession = {
      id: request.id,
      instanceId: randomUUID(),
      pid: shell.pid,
      shell: agent?.displayName ?? path.basename(launch.file),
      inputShell: launch.file,
      cwd,
    };
    // Null for a plain shell, whose session is returned without waiting.
    const reveal = agent && createAgentRevealGate();
    const reportEnd = host.nativeProcesses.report(shell.pid);
    const screen = createScreen(size, shell.write);
    if (defaultColors) screen.setDefaultColors(defaultColors);
    const display = createDisplayStream(screen, shell);
    const exited = Promise.withResolvers<void>();
    terminal = { session, shell, screen, display, exited: exited.promise };
    const limitMarks = createMarkLimit();
    // The display gets the text with its marks limited, the gate gets it as the shell wrote it.
    shell.onData((text) => {
      display.write(limitMarks(text));
      reveal?.observe(text);
    });
    // Opening the gate here lets create return even when the shell ends before the agent has shown
    // anything.
    shell.onExit((code, signal) => {
      display.exit({ id: session.id, instanceId: session.instanceId, code, signal });
      reportEnd();
      reveal?.open();
      host.callMain('shellEnded', []).catch(() => {}); // the main process ends too
      exited.resolve();
    });
    // Typed only now that the listeners are in place, so that the output it causes is seen.
    if (launch.input !== null) shell.write(launch.input);
    await reveal?.opened;
    return session;
  }

  const controls = {
    input: ({ data }: ControlRequest) => {
      if (typeof data === 'string') terminal?.shell.write(data);
    },
    resize: (request: ControlRequest) => {
      // Checked once for both. The display hears of it first, before the shell can redraw for the
      // new size.
      const size = normalizeTerminalSize(request);
      terminal?.display.resize(size);
      terminal?.shell.resize(size);
    },
    // Changes what later colour questions are answered with; the variables the shell was started
    // with stay as they are.
    appearance: ({ defaultColors }: ControlRequest) => {
      const colors = normalizeTerminalDefaultColors(defaultColors);
      if (colors) terminal?.screen.setDefaultColors(colors);
    },
    isAtRest: () => terminal?.shell.isAtRest(),
  };

  function control(method: string, request: ControlRequest): unknown {
    // Looks at own properties alone, so an inherited name such as "toString" is no control.
    if (!Object.hasOwn(controls, method)) throw new Error('Unsupported terminal display control.');
    const { id, instanceId } = terminal?.session ?? {};
    if (request.id !== id || request.instanceId !== instanceId) {
      throw codedError('SESSION_STALE', 'Stale terminal display control.');
    }
    return controls[method as keyof typeof controls](request);
  }

  function attachDisplay(port: Port, { connection }: { readonly connection: string }): void {
    const rpc = createHostRpc({
      generation: connection,
      send: (message) => port.post(message as unknown as Wire),
      maxPending: 4,
      maxMessageBytes: 256 * KIB,
      maxPendingBytes: 512 * KIB,
      handle: (method, [request]) => control(method, request as ControlRequest),
    });
    // A message that cannot be handled costs the page its connection, not the terminal.
    port.on('message', (message) => void rpc.receive(message).catch(port.close));
    port.on('closed', () => rpc.close());
    if (terminal) terminal.display.attach(port, connection);
    else port.close();
  }

  /** Returns when the shell has ended. When it does not, the main process ends it by force. */
  async function closeAll(): Promise<void> {
    // Without a terminal both are undefined and this completes at once. Otherwise it needs both:
    // the hang-up also waits for a foreground program, which may outlive the shell.
    await Promise.all([terminal?.shell.hangUp(), terminal?.exited]);
  }

  return Object.freeze({
    methods: { create },
    attachDisplay,
    closeAll,
  });
}
