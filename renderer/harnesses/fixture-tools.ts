/*
 * Stands in for the main process with answers made in memory, so agent and terminal components can
 * run in a plain page. The bridge's methods share a few variables: the current display, the
 * connected conversation ports, the promise of installed agents and the terminals' colours.
 * Sessions talk over message ports as they would with a real host: `openPort` hands one end to the
 * page and serves the other. The two setters change what the bridge reports while a screen is
 * running.
 */
import type { AgentCommandRequest } from '#shared/agents/contract/requests.ts';
import { EMPTY_AGENT_DISPLAY, type AgentDisplay } from '#shared/agents/contract/display.ts';
import type { AgentSessionSnapshot } from '#shared/agents/contract/session-snapshot.ts';
import type { LocalAgentInstallationId } from '#shared/agents/installed/installation-ids.ts';
import type { LocalAgentInstallationSnapshot } from '#shared/agents/installed/installation-snapshot.ts';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import type { DesktopWith } from '#shared/has-service.ts';
import { createHostRpc } from '#shared/item-hosts/host-rpc.ts';
import { SESSION_PORT_MESSAGE, type SessionConnection } from '#shared/item-hosts/session-connection.ts';
import type { ServiceName } from '#shared/service-families.ts';
import type { TerminalEntry, TerminalFrame } from '#shared/terminals/terminal-frames.ts';
import type { TerminalDefaultColors, TerminalSize } from '#shared/terminals/terminal-records.ts';

/** What the tools beside the documents need of the main process, with an agent and a shell that do as they are told. */
export interface FixtureTools {
  readonly desktop: DesktopBridge;
  /** What every conversation shows. */
  readonly showConversation: (display: AgentDisplay) => void;
  /** The agents of this computer; null while nobody knows. */
  readonly setAgents: (ids: readonly LocalAgentInstallationId[] | null) => void;
}

/**
 * All conversations share this one id, which is why they all show the same display.
 */
const SESSION = 'fixture-session';
const MODEL = {
  model: 'fixture',
  displayName: 'Fixture model',
  description: '',
  isDefault: true,
  provider: '',
  variants: [],
  defaultVariant: null,
};
/**
 * Reading, starting and acting all give this same state, so a setup never gets under way.
 */
const NOTHING_UNDER_WAY = { revision: 1, operations: [] };
/** A band in the terminal is so much darker than its background. */
const BAND_STEPS = 10;

export const FIXTURE_PROJECT = {
  projectId: 'fixture',
  generation: 'fixture',
  rootPath: '/workspace/fixture',
} as const;

export function createFixtureTools({
  agents,
  offered = [],
  onPrompt = () => {},
}: {
  /**
   * With null, discovery stays pending until `setAgents` is called with a list.
   */
  readonly agents: readonly LocalAgentInstallationId[] | null;
  /** Those that could be set up. */
  readonly offered?: readonly LocalAgentInstallationId[];
  /**
   * Called for `start` commands alone; the other kinds are accepted and ignored.
   */
  readonly onPrompt?: (prompt: Extract<AgentCommandRequest, { kind: 'start' }>) => void;
}): FixtureTools {
  const conversations = new Set<MessagePort>();
  let display = EMPTY_AGENT_DISPLAY;
  // Goes up with each description, not with each change: creating a session takes 1, connecting it
  // sends 2, and the next display goes out as 3. With two conversations connected, one display
  // uses up two numbers.
  let revision = 0;
  let known = Promise.withResolvers<LocalAgentInstallationSnapshot>();
  let generation = 0;
  const colors = new Map<string, TerminalDefaultColors>();

  const describeSession = (): AgentSessionSnapshot => ({
    revision: (revision += 1),
    session: {
      id: SESSION,
      instanceId: SESSION,
      isConfirmed: true,
      title: '',
      selectedModel: MODEL.model,
      selectedEffort: null,
      selectedMode: null,
    },
    display,
    runtime: { id: 'codex', displayName: 'Codex', version: '1.0.0' },
    models: [MODEL],
    modes: [],
    commands: [],
    capabilities: {
      fork: false,
      compaction: false,
      steer: false,
      steerWithFiles: false,
      maxPictureBytes: 0,
    },
  });

  function setAgents(ids: readonly LocalAgentInstallationId[] | null): void {
    // Whoever asks from now on waits for the next list; an answer already given stays as it was.
    if (ids === null) {
      known = Promise.withResolvers();
      return;
    }
    // A promise settles once, so a second list in a row changes nothing. To replace a known list,
    // pass null first and then the new ids.
    known.resolve({
      generation: (generation += 1),
      completedAt: 0,
      results: ids.map((agentId) => ({
        agentId,
        displayName: agentId,
        runtimeId: agentId,
        terminal: true,
        status: 'found',
      })),
    });
  }
  setAgents(agents);

  // These are the members that exist at run time, although the result is typed as the whole
  // bridge. A component that calls another one needs it added here.
  const members: Partial<DesktopWith<ServiceName>> = {
    services: ['agents', 'terminals', 'item-executions', 'local-agents'],
    openExternalUrl: async () => ({ ok: true }),
    onSessionRuntimeFailure: () => () => {},
    listItemExecutions: async () => [],
    revokeAgentAttachments: async () => {},
    reviewTurnEdits: async () => null,
    listAgentSetupOffers: async () =>
      offered.map((setupId) => ({
        setupId,
        displayName: setupId,
        publisher: 'Fixture',
        version: null,
        hasCompanion: true,
        hasUpdate: false,
      })),
    localAgentActivation: {
      read: async () => NOTHING_UNDER_WAY,
      start: async () => NOTHING_UNDER_WAY,
      act: async () => NOTHING_UNDER_WAY,
      openGuide: async () => {},
      subscribe: () => () => {},
    },
    discoverLocalAgentInstallations: () => known.promise,
    onLocalAgentInstallationProgress: () => () => {},
    onLocalAgentInstallationsChanged: () => () => {},
    createAgentSession: async () => describeSession(),
    connectAgentSession: async () =>
      openPort((port) => {
        // Remembered so that later displays reach this port too; the first snapshot goes out at
        // once.
        conversations.add(port);
        port.postMessage({ snapshot: describeSession() });
      }),
    async dispatchAgentCommand(command) {
      if (command.kind === 'start') onPrompt(command);
    },
    async createTerminal({ id, rootPath, defaultColors }) {
      // Kept until the terminal connects, which looks them up by its `instanceId`. That works
      // because `createTerminal` makes the two ids equal.
      if (defaultColors) colors.set(id, defaultColors);
      return { id, instanceId: id, pid: null, shell: 'zsh', inputShell: '/bin/zsh', cwd: rootPath };
    },
    async connectTerminalSession({ instanceId: id }) {
      const connection = openPort((port, binding) => serveTerminal(port, binding, colors.get(id)));
      const terminal = { id, instanceId: id, pid: null, shell: 'zsh', inputShell: '/bin/zsh', cwd: '/' };
      return { ...connection, terminal };
    },
  };
  return {
    desktop: members as DesktopBridge,
    showConversation(next) {
      // Has to come before the loop, because `describeSession` reads this variable.
      display = next;
      for (const port of conversations) port.postMessage({ snapshot: describeSession() });
    },
    setAgents,
  };
}

/** The page gets the other end as it would from the main process. */
function openPort(serve: (port: MessagePort, binding: SessionConnection) => void): SessionConnection {
  // The same binding travels with the port and goes back to the caller, so the two can be matched.
  // The random id tells one connection from another.
  const binding = { connection: crypto.randomUUID(), hostGeneration: 'fixture' };
  const { port1, port2 } = new MessageChannel();
  window.postMessage({ type: SESSION_PORT_MESSAGE, binding }, '*', [port2]);
  // May send at once: a port holds its messages until the other end starts to receive.
  serve(port1, binding);
  return binding;
}

/** A shell that says what it has said already, and takes every key without a word. */
function serveTerminal(
  port: MessagePort,
  { connection }: SessionConnection,
  { background }: Partial<TerminalDefaultColors> = {},
): void {
  // Frames are numbered from 1 without gaps, and each carries one entry.
  let sequence = 0;
  const send = (entry: TerminalEntry): void => {
    sequence += 1;
    port.postMessage({
      type: 'terminal-frame',
      connection,
      sequence,
      entries: [entry],
    } satisfies TerminalFrame);
  };
  const rpc = createHostRpc({
    generation: connection,
    send: (message) => port.postMessage(message),
    handle(method, [request]) {
      // `Object` turns a missing request into an empty object, so that taking it apart does not
      // throw.
      const { cols, rows } = Object(request) as TerminalSize;
      // The new size is sent back as a frame of its own; whatever the method, the answer is true.
      if (method === 'resize') send({ cols, rows });
      return true;
    },
  });
  port.addEventListener('message', ({ data }: MessageEvent) => void rpc.receive(data).catch(() => {}));
  // Needed because a port listened to with `addEventListener` delivers nothing until it is
  // started.
  port.start();
  // Each channel stops at 0: a background of 255, 250, 5 gives `245;240;0`. Without a background
  // it counts as black, and the band is black too.
  const band = (background ?? [0, 0, 0]).map((channel) => Math.max(0, channel - BAND_STEPS)).join(';');
  const input = ` Input from the CLI${' '.repeat(20)}`;
  // Clears the screen, moves to its top left corner and writes `Ready`, then the input line on the
  // band's colour. The spaces after the text carry the band on beyond it.
  send({ data: `\u001B[2J\u001B[HReady\r\n\u001B[48;2;${band}m${input}\u001B[0m\r\n` });
}
