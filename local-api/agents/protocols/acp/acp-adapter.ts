import { randomUUID } from 'node:crypto';
import { setTimeout as delay } from 'node:timers/promises';
import { historyNativeId } from '#shared/agents/contract/history.ts';
import type { AgentTurnRecovery } from '#shared/agents/contract/display.ts';
import type {
  AgentCommand,
  AgentRuntimeDescriptor,
  AgentRuntimeInspection,
} from '#shared/agents/contract/runtime.ts';
import { fieldsOf, type Fields } from '#shared/fields.ts';
import { redactSecretText } from '../../agent-events/redaction.ts';
import { createNativePersistenceReporter } from '../../runtimes/history-port.ts';
import {
  AgentProviderSessionUnavailableError,
  type AgentPreparedReference,
  type AgentRuntimeAdapter,
  type AgentRuntimeAdapterOptions,
  type AgentSessionChoices,
} from '../../runtimes/runtime-port.ts';
import { createInstructionReminder, loadProjectInstructions } from '../../security/project-instructions.ts';
import { AgentDeliveryUnknownError, AgentErrorResponse } from '../../transports/agent-connection.ts';
import { recordsOf, textOf } from '../agent-records.ts';
import { acpCapabilities } from './acp-capabilities.ts';
import { startAcpClient, type AcpClient } from './acp-client.ts';
import {
  acpModels,
  acpModes,
  acpProviders,
  findAcpMode,
  readAcpConfig,
  type AcpChoice,
  type AcpConfig,
} from './acp-config.ts';
import { createAcpFiles } from './acp-files.ts';
import { createAcpReplay, listAcpSessions } from './acp-history.ts';
import { buildAcpPrompt } from './acp-prompt.ts';
import { createAcpRequests, isGoneSession } from './acp-requests.ts';
import { createAcpTurn, type AcpTurn } from './acp-turn.ts';

/*
 * An agent that speaks the Agent Client Protocol: one program for one conversation, and a short-lived one for each look at
 * what it offers or keeps.
 */

export interface AcpAdapterSettings {
  readonly descriptor: AgentRuntimeDescriptor;
  readonly sourceScopeId: string;
  readonly args: readonly string[];
  /** Laid over the user's own variables. */
  readonly environment?: Readonly<Record<string, string>>;
  /** Which of the ways to sign in that the agent offers is used; none when it looks after that itself. */
  readonly chooseAuthentication?: (methods: readonly Fields[]) => string | null;
  /** Some agents take the request to sign in as an order to begin anew. */
  readonly isSignedIn?: (client: AcpClient) => Promise<boolean>;
  /** Finds turns that have ended as if all were well, and were not. */
  readonly createCompletionInspector?: () => AcpCompletionInspector;
  /** It shows each edit as a request to write, and writes all the same: two at once would lose what comes after. */
  readonly writesItself?: boolean;
  /** Requests of its own with which this agent asks the user something. */
  readonly questionMethods?: readonly string[];
}

export interface AcpCompletionInspector {
  observe(update: Fields): void;
  complete(): AgentTurnRecovery | null;
}

interface Turn {
  readonly told: AcpTurn;
  readonly inspector: AcpCompletionInspector | undefined;
  readonly references: readonly AgentPreparedReference[];
  isInterrupted: boolean;
}

/** Commands and choices come as notifications, shortly after the answer that they belong to. */
const SETTLE_MS = 75;
/** A browser opens, and the user signs in there. */
const SIGN_IN_MS = 5 * 60_000;
const MAX_COMMANDS = 500;
const INSTRUCTIONS = ['AGENTS.md', 'CONTEXT.md'];
const NO_CONFIG = readAcpConfig({});

export function createAcpAdapter(
  { readiness, workspaceRoot, onEvent, onExit, onSessionPersisted }: AgentRuntimeAdapterOptions,
  settings: AcpAdapterSettings,
): AgentRuntimeAdapter {
  const { descriptor, sourceScopeId, questionMethods = [] } = settings;
  const { id: namespace, displayName: label } = descriptor;
  const running = new Set<AcpClient>();
  const requests = createAcpRequests(label, onEvent);
  const files = createAcpFiles(workspaceRoot, () => turn?.references ?? []);
  const persistence = createNativePersistenceReporter({
    verify: findStoredSession,
    report: (session) => onSessionPersisted?.(session),
    isClosed: () => isDisposed,
  });
  const reminder = createInstructionReminder(() => loadProjectInstructions(workspaceRoot, INSTRUCTIONS));
  /** How much of the conversation the model has before it, in tokens. */
  let used = 0;
  let client: AcpClient | null = null;
  let sessionId: string | null = null;
  let config: AcpConfig = NO_CONFIG;
  let commands: readonly AgentCommand[] = [];
  let turn: Turn | null = null;
  let replay: ReturnType<typeof createAcpReplay> | null = null;
  let isDisposed = false;

  async function start(isSession: boolean): Promise<AcpClient> {
    if (isDisposed) throw new Error(`${label} ACP adapter is closed.`);
    if (!readiness.executablePath) throw new Error(`${label} executable is unavailable.`);
    const whileInTurn =
      (ask: (request: Fields, asking: AcpTurn) => Promise<object>, refusal: object) =>
      async (request: Fields) =>
        turn ? ask(request, turn.told) : refusal;
    let started: AcpClient | null = null; // it may end before it has said anything
    started = await startAcpClient({
      appVersion: '0.0.0',
      executablePath: readiness.executablePath,
      args: [...(readiness.argsPrefix ?? []), ...settings.args],
      folder: workspaceRoot,
      environment: { ...readiness.environment, MARROVEK_AGENT_BACKEND: namespace, ...settings.environment },
      onUpdate: (notification) => receive(notification),
      onExit(exit) {
        if (started) running.delete(started);
        if (isSession) onExit(exit);
      },
      answers: {
        'session/request_permission': whileInTurn(requests.askPermission, {
          outcome: { outcome: 'cancelled' },
        }),
        'fs/read_text_file': files.read,
        'fs/write_text_file': settings.writesItself ? async () => ({}) : files.write,
        ...Object.fromEntries(
          questionMethods.map((name) => [name, whileInTurn(requests.askQuestions, { outcome: 'cancelled' })]),
        ),
      },
    });
    running.add(started);
    if (isDisposed) {
      await stop(started, `${label} ACP adapter was closed meanwhile.`);
      throw new Error(`${label} ACP adapter is closed.`);
    }
    if (isSession) await signIn(started);
    return started;
  }

  /** Only for a conversation: nobody wants to sign in because somebody has looked at a list. */
  async function signIn(started: AcpClient): Promise<void> {
    const methodId = settings.chooseAuthentication?.(started.agent.authMethods) ?? null;
    if (methodId === null || (await settings.isSignedIn?.(started))) return;
    await started.request('authenticate', { methodId }, { timeoutMs: SIGN_IN_MS });
  }

  async function stop(started: AcpClient, reason: string): Promise<void> {
    started.close(reason);
    await started.closed();
  }

  function connected(): { readonly client: AcpClient; readonly sessionId: string } {
    if (client?.isOpen() && sessionId !== null) return { client, sessionId };
    throw new Error(`${label} ACP session is not connected.`);
  }

  function receive({ sessionId: from, update: given }: Fields): void {
    const update = fieldsOf(given);
    sessionId ??= historyNativeId(from);
    if (from !== sessionId) return;
    replay?.accept(update);
    switch (update['sessionUpdate']) {
      case 'available_commands_update':
        commands = readCommands(update['availableCommands'], namespace);
        return;
      case 'config_option_update':
        config = readAcpConfig(update);
        return;
      case 'current_mode_update':
        setCurrent('modes', textOf(update['currentModeId'], 160));
        return;
      case 'usage_update': {
        const before = used;
        used = Number(update['used']) || 0;
        if (used < before / 2) reminder.forget(); // the agent has summarised what was said
        break;
      }
    }
    turn?.inspector?.observe(update);
    if (turn) turn.told.receive(update).forEach(onEvent);
  }

  function setCurrent(name: keyof AcpConfig, currentId: string): void {
    config = { ...config, [name]: { ...config[name], currentId: currentId || null } };
  }

  function inspection({ agent }: AcpClient): AgentRuntimeInspection {
    const models = acpModels(config, namespace);
    const isReady = models.length > 0;
    const version = readiness.version ?? agent.version;
    return {
      runtime: { ...descriptor, ...(version && { version }) },
      readiness: null,
      account: {
        account: isReady ? { type: namespace, email: null, planType: null } : null,
        requiresOpenaiAuth: false,
        requiresRuntimeSetup: !isReady,
        ...(!isReady && {
          setupReason: 'runtime-setup-required',
          error: `${label} has no authenticated model available.`,
        }),
      },
      providers: acpProviders(models, namespace),
      models,
      modes: acpModes(config),
      commands,
      capabilities: acpCapabilities(agent, { id: namespace, asksQuestions: questionMethods.length > 0 }),
      warnings: [],
    };
  }

  async function openNew(started: AcpClient): Promise<string> {
    const answer = await started.request('session/new', { cwd: workspaceRoot, mcpServers: [] });
    const id = historyNativeId(answer['sessionId']);
    if (id === null) throw new Error(`${label} ACP session id is invalid.`);
    sessionId = id;
    config = readAcpConfig(answer);
    await delay(SETTLE_MS);
    return id;
  }

  /** An agent keeps every conversation, also one that only looked around: it is taken away again where that is possible. */
  async function inspect(): Promise<AgentRuntimeInspection> {
    const started = await start(false);
    try {
      const id = await openNew(started);
      const seen = inspection(started);
      const { delete: canDelete } = fieldsOf(started.agent.capabilities['sessionCapabilities']);
      if (canDelete) await started.request('session/delete', { sessionId: id }).catch(() => {});
      return seen;
    } finally {
      sessionId = null;
      await stop(started, `${label} ACP metadata inspection completed.`);
    }
  }

  async function openStored(started: AcpClient, threadId: string): Promise<void> {
    const { capabilities } = started.agent;
    const { resume } = fieldsOf(capabilities['sessionCapabilities']);
    const method = capabilities['loadSession'] === true ? 'session/load' : resume ? 'session/resume' : null;
    if (method === null) {
      const message = `${label} does not support session load or resume.`;
      throw Object.assign(new Error(message), { code: 'AGENT_SESSION_RESUME_UNSUPPORTED' });
    }
    sessionId = threadId;
    replay = createAcpReplay();
    try {
      const params = { cwd: workspaceRoot, mcpServers: [], sessionId: threadId };
      const answer = await started.request(method, params, { timeoutMs: 0 });
      if (answer['configOptions'] || answer['models'] || answer['modes']) config = readAcpConfig(answer);
      await delay(SETTLE_MS);
    } catch (error) {
      if (!isGoneSession(error, threadId)) throw error;
      throw new AgentProviderSessionUnavailableError(`The saved ${label} session is no longer available.`);
    }
  }

  const bootstrapSession: AgentRuntimeAdapter['bootstrapSession'] = async ({
    kind,
    threadId,
    ...choices
  }) => {
    if (client) throw new Error(`${label} already has a conversation.`);
    client = await start(true);
    if (kind === 'resume' && threadId !== null) await openStored(client, threadId);
    else {
      await openNew(client);
      // OpenCode would begin with the first effort of its list, whatever the user has configured.
      await chooseEffort('default');
    }
    const seen = inspection(client);
    await choose(choices).catch(() => {}); // what is gone by now is told with the next prompt
    return { inspection: seen, providerSession: providerSession() };
  };

  const providerSession = () => ({
    providerSessionId: sessionId ?? '',
    model: config.models.currentId,
    effort: config.efforts.currentId,
    mode: config.modes.currentId,
  });

  async function choose({ model, effort, mode }: AgentSessionChoices): Promise<void> {
    const gone = (what: string) => new Error(`The selected ${label} ${what} is no longer available.`);
    if (model && model !== config.models.currentId) {
      if (!config.models.available.some(({ id }) => id === model)) throw gone('model');
      await set('models', model, 'session/set_model', { modelId: model });
    }
    if (effort) await chooseEffort(effort);
    if (mode && mode !== config.modes.currentId) {
      const wanted = findAcpMode(config.modes, mode);
      if (wanted === null) throw gone('mode');
      if (wanted !== config.modes.currentId)
        await set('modes', wanted, 'session/set_mode', { modeId: wanted });
    }
  }

  /** Agents only tell the efforts of the current model: what another one has not stays as it is. */
  async function chooseEffort(effort: string): Promise<void> {
    const { available, currentId } = config.efforts;
    const wanted = available.find(({ id }) => id.toLowerCase() === effort.toLowerCase());
    if (wanted && wanted.id !== currentId) await set('efforts', wanted.id, null, {});
  }

  async function set(
    name: keyof AcpConfig,
    value: string,
    older: string | null,
    params: object,
  ): Promise<void> {
    const connection = connected();
    const { configId }: AcpChoice = config[name];
    if (configId !== null) {
      const option = { configId, sessionId: connection.sessionId, type: 'select', value };
      const answer = await connection.client.request('session/set_config_option', option);
      if (Array.isArray(answer['configOptions'])) config = readAcpConfig(answer);
    } else if (older !== null) {
      await connection.client.request(older, { sessionId: connection.sessionId, ...params });
    }
    setCurrent(name, value);
  }

  const startTurn: AgentRuntimeAdapter['startTurn'] = async ({ prompt, references, ...choices }) => {
    if (turn) throw new Error(`A ${label} turn is already running.`);
    const { client: open, sessionId: id } = connected();
    const turnId = `${namespace}:${randomUUID()}`;
    const started: Turn = {
      told: createAcpTurn(turnId),
      inspector: settings.createCompletionInspector?.(),
      references,
      isInterrupted: false,
    };
    turn = started;
    replay = null;
    try {
      await choose(choices);
      // A command is one only at the very beginning.
      const isCommand = commands.some(({ name }) => prompt === `/${name}` || prompt.startsWith(`/${name} `));
      const instructions = isCommand ? null : await reminder.next();
      const { image } = fieldsOf(open.agent.capabilities['promptCapabilities']);
      const blocks = await buildAcpPrompt(prompt, references, {
        instructions,
        acceptsImages: image === true,
      });
      onEvent(started.told.event('turn.started', {}));
      void runPrompt(open, started, { sessionId: id, prompt: blocks });
      return { turnId };
    } catch (error) {
      reminder.forget();
      if (turn === started) turn = null;
      throw error;
    }
  };

  async function runPrompt(open: AcpClient, started: Turn, params: object): Promise<void> {
    const { told } = started;
    try {
      const answer = await open.request('session/prompt', params, { timeoutMs: 0 });
      if (turn !== started) return;
      told.complete().forEach(onEvent);
      const isStopped = started.isInterrupted || answer['stopReason'] === 'cancelled';
      endTurn(started, isStopped ? 'interrupted' : 'completed');
      void persistence.confirm();
    } catch (error) {
      // When the agent is gone, whoever listens to its exit settles the turn.
      if (turn !== started || error instanceof AgentDeliveryUnknownError) return;
      if (started.isInterrupted) return endTurn(started, 'interrupted');
      const message =
        error instanceof AgentErrorResponse
          ? error.reason.replace(/^Internal error: /u, '')
          : redactSecretText(error);
      onEvent(told.event('notice', { kind: 'error', message }));
      endTurn(started, 'failed');
    }
  }

  function endTurn(ended: Turn, status: 'completed' | 'failed' | 'interrupted'): void {
    requests.cancelAll();
    turn = null;
    const recovery = status === 'completed' ? ended.inspector?.complete() : null;
    onEvent(ended.told.event(`turn.${status}`, recovery ? { recovery } : {}));
  }

  async function interruptTurn({ turnId }: { readonly turnId: string }): Promise<void> {
    if (turn?.told.turnId !== turnId) throw new Error(`That ${label} turn is no longer running.`);
    const open = connected();
    turn.isInterrupted = true;
    open.client.notify('session/cancel', { sessionId: open.sessionId });
    requests.cancelAll(); // it would wait for the answers for ever
  }

  async function findStoredSession() {
    const open = connected();
    const { sessions } = await listAcpSessions(open.client, workspaceRoot, label, null);
    const isStored = sessions.some(({ providerSessionId }) => providerSessionId === open.sessionId);
    return isStored ? { providerSessionId: open.sessionId, sourceScopeId } : null;
  }

  async function dispose(reason = `${label} ACP adapter closed.`): Promise<void> {
    requests.cancelAll();
    isDisposed = true;
    turn = null;
    const closings = await Promise.allSettled([...running].map((each) => stop(each, reason)));
    const failures = closings.filter(({ status }) => status === 'rejected');
    if (failures.length > 0) throw new AggregateError(failures, `${label} processes have not all exited.`);
  }

  return {
    inspect,
    bootstrapSession,
    async createSession(choices) {
      return (await bootstrapSession({ kind: 'create', threadId: null, ...choices })).providerSession!;
    },
    async resumeSession({ threadId, ...choices }) {
      return (await bootstrapSession({ kind: 'resume', threadId, ...choices })).providerSession!;
    },
    startTurn,
    interruptTurn,
    dispose,
    resolveApproval: ({ requestId, decision, turnId }) => requests.decide(requestId, turnId, decision),
    resolveQuestion: ({ requestId, answers, rejected, turnId }) =>
      requests.answer(requestId, turnId, rejected ? null : answers),
    async forkSession({ messageId }) {
      const open = connected();
      const params = {
        sessionId: open.sessionId,
        cwd: workspaceRoot,
        mcpServers: [],
        ...(messageId && { messageId }),
      };
      const answer = await open.client.request('session/fork', params);
      const providerSessionId = historyNativeId(answer['sessionId'] ?? answer['forkedSessionId']);
      if (providerSessionId === null) throw new Error(`${label} ACP session id is invalid.`);
      return { providerSessionId };
    },
    getSessionHistoryPort: () => ({
      sourceScopeId,
      async discover({ cursor, signal }) {
        signal.throwIfAborted();
        const started = await start(false);
        try {
          return await listAcpSessions(started, workspaceRoot, `${label} session`, cursor);
        } finally {
          await stop(started, `${label} ACP history discovery completed.`);
        }
      },
      hydrate: async () => replay?.read() ?? null,
    }),
    referenceMentionDelivery: () => 'resource',
    forceTerminate: async (reason) => {
      for (const each of running) each.close(reason, false);
    },
  };
}

function readCommands(list: unknown, source: string): readonly AgentCommand[] {
  return recordsOf(list)
    .slice(0, MAX_COMMANDS)
    .map(({ name, description, input }) => ({
      name: textOf(name).trim().replace(/^\//u, '').slice(0, 160),
      description: textOf(description).trim().slice(0, 1_000),
      argumentHint: textOf(fieldsOf(input)['hint']).trim().slice(0, 160),
      source,
    }))
    .filter(({ name }) => name !== '');
}
