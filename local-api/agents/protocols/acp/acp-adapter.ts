import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { codedError } from '#shared/coded-error.ts';
import type { AgentTurnOutcome, AgentTurnRecovery, AgentUsage } from '#shared/agents/contract/display.ts';
import type { AgentCommand, AgentOffer } from '#shared/agents/contract/runtime.ts';
import { fieldsOf, type Fields } from '#shared/fields.ts';
import { waitAtMost } from '#shared/wait-at-most.ts';
import { redactSecretText } from '../../agent-events/redaction.ts';
import {
  conversationGone,
  setupRequired,
  type AgentAdapter,
  type AgentAdapterOptions,
  type AgentChoices,
  type AgentPreparedReference,
} from '../../runtimes/agent-adapter.ts';
import { createStoredCheck, nativeId } from '../../runtimes/agent-history.ts';
import type { AgentRuntime } from '../../runtimes/agent-runtime.ts';
import { createInstructionReminder, loadProjectInstructions } from '../../security/project-instructions.ts';
import { AgentDeliveryUnknownError, AgentErrorResponse } from '../../transports/agent-connection.ts';
import { createAgentPrograms, endProgram } from '../../transports/agent-programs.ts';
import { recordsOf, textOf, usageOf } from '../agent-records.ts';
import { MAX_PICTURE_BYTES } from '../prompt-files.ts';
import { startAcpClient, type AcpClient } from './acp-client.ts';
import {
  acpModels,
  acpModes,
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
 * An agent that speaks the Agent Client Protocol: one program for one conversation, and a short-lived one for a look at
 * what it keeps.
 */

type FindPlugIns = (workspaceRoot: string) => Promise<readonly string[]>;

export interface AcpAdapterSettings {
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
  /** What it runs of a project without a question, once it has something to do there. The user is asked first. */
  readonly findPlugIns?: FindPlugIns;
  /** What it runs of a project when the user chooses a command. */
  readonly findCommands?: FindPlugIns;
  /** Its requests for permission have calls of their own, beside the ones that they are about. */
  readonly asksApart?: boolean;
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
  /** The agent was told its prompt. */
  isHeard: boolean;
  isAnswered: boolean;
  isInterrupted: boolean;
}

/** Commands and choices come as notifications, shortly after the answer that they belong to. */
const SETTLE_MS = 75;
/** A browser opens, and the user signs in there. */
const SIGN_IN_MS = 5 * 60_000;
/** It tells a long conversation again. */
const LOAD_MS = 90_000;
const MAX_COMMANDS = 500;
/** By the reasons for which an agent stops; all others are good ones. */
const OUTCOMES: Readonly<Record<string, AgentTurnOutcome>> = { cancelled: 'interrupted', refusal: 'failed' };
/** It may ask its model only so often in one turn. */
const UNFINISHED: AgentTurnRecovery = {
  failureScope: 'upstream-request',
  code: 'MAX_TURN_REQUESTS',
  retryable: true,
  transportHealth: 'healthy',
  sideEffects: 'possible',
  diagnostic: 'max_turn_requests',
};
const INSTRUCTIONS = ['AGENTS.md', 'CONTEXT.md'];
const NO_CONFIG = readAcpConfig({});

export function createAcpAdapter(
  { id: namespace, displayName: label }: Pick<AgentRuntime, 'id' | 'displayName'>,
  { appVersion, program, workspaceRoot, onEvent, onExit, onStored }: AgentAdapterOptions,
  settings: AcpAdapterSettings,
): AgentAdapter {
  const { questionMethods = [] } = settings;
  const programs = createAgentPrograms({ id: namespace, displayName: label }, program, workspaceRoot);
  const requests = createAcpRequests(label, onEvent, settings.asksApart);
  const files = createAcpFiles(workspaceRoot, () => turn?.references ?? []);
  const checkStored = createStoredCheck(isStored, onStored);
  const reminder = createInstructionReminder(() => loadProjectInstructions(workspaceRoot, INSTRUCTIONS));
  /** How much of the conversation the model has before it, in tokens. */
  let used = 0;
  let usage: AgentUsage = {};
  let client: AcpClient | null = null;
  let sessionId: string | null = null;
  let config: AcpConfig = NO_CONFIG;
  let commands: readonly AgentCommand[] = [];
  let turn: Turn | null = null;
  let replay: ReturnType<typeof createAcpReplay> | null = null;
  /** What these find may run, or there was nothing. */
  const allowed = new Set<FindPlugIns>();

  function start(onProgramExit?: AgentAdapterOptions['onExit']): Promise<AcpClient> {
    const whileInTurn =
      (ask: (request: Fields, asking: AcpTurn) => Promise<object>, refusal: object) =>
      async (request: Fields) =>
        turn && !turn.isInterrupted ? ask(request, turn.told) : refusal; // it may cross the word to stop
    return startAcpClient(programs, {
      appVersion,
      args: settings.args,
      ...(settings.environment && { environment: settings.environment }),
      onUpdate: (notification) => receive(notification),
      onExit: onProgramExit,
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
  }

  /** Only for a conversation: nobody wants to sign in because somebody has looked at a list. */
  async function signIn(started: AcpClient): Promise<void> {
    const methodId = settings.chooseAuthentication?.(started.agent.authMethods) ?? null;
    if (methodId === null || (await settings.isSignedIn?.(started))) return;
    await started.request('authenticate', { methodId }, { timeoutMs: SIGN_IN_MS });
  }

  function connected(): { readonly client: AcpClient; readonly sessionId: string } {
    if (client?.isOpen() && sessionId !== null) return { client, sessionId };
    throw new Error(`${label} ACP session is not connected.`);
  }

  function receive({ sessionId: from, update: given }: Fields): void {
    const update = fieldsOf(given);
    sessionId ??= nativeId(from);
    if (from !== sessionId) return;
    replay?.accept(update);
    switch (update['sessionUpdate']) {
      case 'available_commands_update':
        commands = readCommands(update['availableCommands']);
        onEvent({ type: 'session.updated', payload: { commands } });
        return;
      case 'config_option_update':
        config = readAcpConfig(update);
        tellMode();
        return;
      case 'current_mode_update':
        setCurrent('modes', textOf(update['currentModeId'], 160));
        tellMode();
        return;
      case 'usage_update': {
        const before = used;
        used = Number(update['used']) || 0;
        if (used < before / 2) reminder.forget(); // the agent has summarised what was said
        const { amount, currency = 'USD' } = fieldsOf(update['cost']);
        const cost = currency === 'USD' ? amount : undefined;
        tellUsage(usageOf({ tokens: update['used'], contextWindow: update['size'], cost }));
        break;
      }
    }
    if (!turn) return;
    turn.inspector?.observe(update);
    turn.told.receive(update).forEach(onEvent);
    if (!turn.isAnswered) void checkStored(); // it may work for hours, and nobody knows how that ends
    turn.isAnswered = true;
  }

  /** The context and the tokens of a turn come apart. */
  function tellUsage(news: AgentUsage): void {
    usage = { ...usage, ...news };
    onEvent({ type: 'usage.updated', payload: usage });
  }

  /** In a turn, agents change it by themselves. */
  function tellMode(): void {
    const { currentId: mode } = config.modes;
    if (turn && mode !== null) onEvent(turn.told.event('session.updated', { mode }));
  }

  function setCurrent(name: keyof AcpConfig, currentId: string): void {
    config = { ...config, [name]: { ...config[name], currentId: currentId || null } };
  }

  function offerOf({ agent }: AcpClient): AgentOffer {
    const models = acpModels(config, label);
    if (models.length === 0) throw setupRequired(`${label} has no authenticated model available.`);
    const { fork } = fieldsOf(agent.capabilities['sessionCapabilities']);
    const capabilities = {
      fork: Boolean(fork),
      compaction: false,
      steer: false,
      steerWithFiles: false,
      maxPictureBytes: seesPictures(agent) ? MAX_PICTURE_BYTES : 0,
    };
    return { models, modes: acpModes(config), commands, capabilities };
  }

  async function openNew(started: AcpClient): Promise<void> {
    const answer = await started.request('session/new', { cwd: workspaceRoot, mcpServers: [] });
    sessionId = requireId(answer['sessionId']);
    config = readAcpConfig(answer);
    await delay(SETTLE_MS);
    // OpenCode would begin with the first effort of its list, whatever the user has configured.
    await chooseEffort('default');
  }

  function requireId(value: unknown): string {
    const id = nativeId(value);
    if (id === null) throw new Error(`${label} ACP session id is invalid.`);
    return id;
  }

  async function openStored(started: AcpClient, storedId: string): Promise<void> {
    const method = openingMethod(started.agent);
    if (method === null) {
      throw codedError('RESUME_UNSUPPORTED', `${label} does not support session load or resume.`);
    }
    sessionId = storedId;
    replay = createAcpReplay();
    try {
      const params = { cwd: workspaceRoot, mcpServers: [], sessionId: storedId };
      const opened = started.request(method, params, { timeoutMs: 0 });
      const answer = await waitAtMost(opened, LOAD_MS, `${label} is silent.`, 'HOST_DELIVERY_UNKNOWN');
      if (answer['configOptions'] || answer['models'] || answer['modes']) config = readAcpConfig(answer);
      await delay(SETTLE_MS);
    } catch (error) {
      if (!isGoneSession(error, storedId)) throw error;
      throw conversationGone(label);
    }
    // Some agents answer with nothing instead of an error.
    const isEmpty = config === NO_CONFIG && replay.read().events.length === 0;
    if (isEmpty && method === 'session/load') throw conversationGone(label);
  }

  const open: AgentAdapter['open'] = async (storedId, choices) => {
    client = await start(onExit);
    await signIn(client);
    if (storedId === null) await openNew(client);
    else await openStored(client, storedId);
    const offer = offerOf(client);
    await choose(choices).catch(() => {}); // what is gone by now is told with the next prompt
    return { ...offer, providerSessionId: connected().sessionId, isDeletable: deletesSessions(client.agent) };
  };

  async function choose({ model, effort, mode }: AgentChoices): Promise<void> {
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

  const startTurn: AgentAdapter['startTurn'] = async ({ prompt, references, ...choices }) => {
    if (turn) throw new Error(`A ${label} turn is already running.`);
    const connection = connected();
    const turnId = `${namespace}:${randomUUID()}`;
    const started: Turn = {
      told: createAcpTurn(turnId),
      inspector: settings.createCompletionInspector?.(),
      references,
      isHeard: false,
      isAnswered: false,
      isInterrupted: false,
    };
    turn = started;
    replay = null;
    try {
      await choose(choices);
      // A command is one only at the very beginning.
      const [, command = '', more = ''] = /^\s*\/(\S+)\s*(\S?)/u.exec(prompt) ?? [];
      const isCommand = commands.some(({ name }) => name === command);
      const isPath = /[./]/u.test(command) || (command !== '' && existsSync(`/${command}`));
      // Agents tell their commands shortly after they have begun, but OpenCode keeps this one to itself.
      const isUnknown = commands.length > 0 && more !== '' && command !== 'compact';
      const isText = !isCommand && (isPath || isUnknown);
      const instructions = isCommand ? null : await reminder.next();
      const options = { instructions, isText, seesPictures: seesPictures(connection.client.agent) };
      const blocks = await buildAcpPrompt(prompt, references, options);
      onEvent(started.told.event('turn.started', {}));
      const params = { sessionId: connection.sessionId, prompt: blocks };
      void runPrompt(connection.client, started, params, command !== '' && !isText);
      return { turnId };
    } catch (error) {
      reminder.forget();
      if (turn === started) turn = null;
      throw error;
    }
  };

  async function mayRunAll(find: FindPlugIns | undefined, told: AcpTurn): Promise<boolean> {
    if (!find || allowed.has(find)) return true;
    const plugIns = await find(workspaceRoot);
    const mayRun = plugIns.length === 0 || (await requests.askForPlugIns(plugIns, told));
    if (mayRun) allowed.add(find);
    return mayRun;
  }

  async function runPrompt(
    agent: AcpClient,
    started: Turn,
    params: object,
    mayBeCommand: boolean,
  ): Promise<void> {
    const { told } = started;
    try {
      const mayRun =
        (await mayRunAll(settings.findPlugIns, told)) &&
        (!mayBeCommand || (await mayRunAll(settings.findCommands, told)));
      if (turn !== started) return;
      if (!mayRun || started.isInterrupted) return endTurn(started, 'interrupted');
      started.isHeard = true;
      const answer = await agent.request('session/prompt', params, { timeoutMs: 0 });
      if (turn !== started) return;
      const reason = textOf(answer['stopReason']);
      const { inputTokens, outputTokens, totalTokens, cachedReadTokens } = fieldsOf(answer['usage']);
      if (answer['usage']) {
        tellUsage(usageOf({ inputTokens, outputTokens, totalTokens, cachedTokens: cachedReadTokens }));
      }
      told.complete(reason === 'max_tokens').forEach(onEvent);
      const outcome = started.isInterrupted ? 'interrupted' : (OUTCOMES[reason] ?? 'completed');
      endTurn(started, outcome, reason === 'max_turn_requests' ? UNFINISHED : undefined);
      void checkStored();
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

  function endTurn(
    ended: Turn,
    status: AgentTurnOutcome,
    recovery = status === 'completed' ? ended.inspector?.complete() : null,
  ): void {
    requests.cancelAll();
    turn = null;
    if (status !== 'completed') reminder.forget(); // the agent may not have got the prompt
    const news = { ...(recovery && { recovery }), ...(!ended.isHeard && { isUnheard: true as const }) };
    onEvent(ended.told.event(`turn.${status}`, news));
  }

  async function interruptTurn({ turnId }: { readonly turnId: string }): Promise<void> {
    if (turn?.told.turnId !== turnId) throw new Error(`That ${label} turn is no longer running.`);
    const connection = connected();
    turn.isInterrupted = true;
    connection.client.notify('session/cancel', { sessionId: connection.sessionId });
    requests.cancelAll(); // it would wait for the answers for ever
  }

  async function isStored(): Promise<boolean> {
    const connection = connected();
    const seen = new Set<string | null>();
    for (let cursor: string | null = null; !seen.has(cursor);) {
      seen.add(cursor);
      const page = await listAcpSessions(connection.client, workspaceRoot, label, cursor);
      // Whether one that cannot say it has it shows when it is opened.
      if (!page) return openingMethod(connection.client.agent) !== null;
      if (page.sessions.some(({ providerSessionId }) => providerSessionId === connection.sessionId))
        return true;
      cursor = page.nextCursor;
    }
    return false;
  }

  return {
    open,
    async readHistory() {
      const read = replay?.read();
      if (!read) return null;
      const tellsAgain = client?.agent.capabilities['loadSession'] === true;
      return { ...read, gap: read.gap ?? (tellsAgain ? 'replay-unverified' : 'unsupported') };
    },
    async listConversations(cursor) {
      const started = await start();
      const page = await listAcpSessions(started, workspaceRoot, `${label} session`, cursor).finally(() =>
        endProgram(started),
      );
      return { ...(page ?? { sessions: [], nextCursor: null }), isDeletable: deletesSessions(started.agent) };
    },
    async deleteConversation(id) {
      const started = await start();
      await started.request('session/delete', { sessionId: id }).finally(() => endProgram(started));
    },
    startTurn,
    interruptTurn,
    resolveApproval: requests.decide,
    resolveQuestion: requests.answer,
    async forkSession() {
      const connection = connected();
      const params = { sessionId: connection.sessionId, cwd: workspaceRoot, mcpServers: [] };
      const answer = await connection.client.request('session/fork', params);
      return { providerSessionId: requireId(answer['sessionId'] ?? answer['forkedSessionId']) };
    },
    namesPath: () => false,
    terminate: programs.terminate,
    async dispose() {
      requests.cancelAll();
      turn = null;
      await programs.dispose();
    },
  };
}

/** How it goes on with a conversation; null when it cannot. */
function openingMethod({ capabilities }: AcpClient['agent']): string | null {
  if (capabilities['loadSession'] === true) return 'session/load';
  return fieldsOf(capabilities['sessionCapabilities'])['resume'] ? 'session/resume' : null;
}

function deletesSessions({ capabilities }: AcpClient['agent']): boolean {
  return (
    Boolean(fieldsOf(capabilities['sessionCapabilities'])['delete']) || capabilities['deleteSession'] === true
  );
}

function seesPictures({ capabilities }: AcpClient['agent']): boolean {
  return fieldsOf(capabilities['promptCapabilities'])['image'] === true;
}

function readCommands(list: unknown): readonly AgentCommand[] {
  return recordsOf(list)
    .slice(0, MAX_COMMANDS)
    .map(({ name, description, input }) => ({
      name: textOf(name).trim().replace(/^\//u, '').slice(0, 160),
      description: textOf(description).trim().slice(0, 1_000),
      argumentHint: textOf(fieldsOf(input)['hint']).trim().slice(0, 160),
    }))
    .filter(({ name }) => name !== '');
}
