import { randomUUID } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type {
  AgentCapabilities,
  AgentRuntimeDescriptor,
  AgentRuntimeInspection,
} from '#shared/agents/contract/runtime.ts';
import { fieldsOf, isFields, type Fields } from '#shared/fields.ts';
import { eventsOfTurn, turnOutcomeOf } from '../../agent-events/agent-event.ts';
import { redactSecretText } from '../../agent-events/redaction.ts';
import {
  createNativePersistenceReporter,
  joinTurns,
  type AgentHistoryRead,
} from '../../runtimes/history-port.ts';
import {
  AgentProviderSessionUnavailableError,
  type AgentPersistedSession,
  type AgentProviderSession,
  type AgentRuntimeAdapter,
  type AgentRuntimeAdapterOptions,
  type AgentSessionChoices,
} from '../../runtimes/runtime-port.ts';
import { createInstructionReminder } from '../../security/project-instructions.ts';
import { unwrapPrompt, type ProjectInstructions } from '../../security/prompt-wrapping.ts';
import {
  describeStartFailure,
  startAgentConnection,
  type AgentConnection,
  type AgentConnectionOptions,
} from '../../transports/agent-connection.ts';
import { recordsOf, textOf } from '../agent-records.ts';
import { createPiApprovals, type PiApproval } from './pi-approvals.ts';
import { piDialect } from './pi-dialect.ts';
import { cancelDialog, createPiDialogs, isDialog } from './pi-dialogs.ts';
import { createPiTurn, readPiTurns, type PiTurn } from './pi-events.ts';
import {
  normalizePiCommands,
  normalizePiModels,
  normalizePiProviders,
  piAccountState,
  qualifiedModel,
} from './pi-models.ts';
import { buildPiTurnInput, PI_NATIVE_IMAGE_MIME_TYPES } from './pi-prompt-input.ts';

/*
 * An agent that speaks Pi's own protocol: one program for one conversation, and a short-lived one for each look at what
 * it offers. Everything that it keeps, it keeps itself.
 */

export interface PiAdapterSettings {
  readonly descriptor: AgentRuntimeDescriptor;
  readonly sourceScopeId: string;
  readonly capabilities: Partial<AgentCapabilities>;
  readonly setupMessage: string;
  loadInstructions?(workspaceRoot: string): Promise<ProjectInstructions | null>;
  /** What else each of its programs is started with. */
  launch?(): Partial<Pick<AgentConnectionOptions, 'environment' | 'privateInput' | 'sensitiveValues'>>;
  /** What a dialog asks permission for; null for any other. */
  readApproval?(dialog: Fields): PiApproval | null;
  /** Whether the application itself says yes to a dialog; null for one that is for the user. */
  confirm?(dialog: Fields): Promise<boolean> | null;
}

/** How long Pi may take to show any sign of having read a prompt. */
const FIRST_SIGN_MS = 20_000;
const GONE = /session.*(?:not found|unavailable|does not exist)|no session found/is;

export function createPiRpcAdapter(
  { readiness, workspaceRoot, onEvent, onExit, onSessionPersisted }: AgentRuntimeAdapterOptions,
  settings: PiAdapterSettings,
): AgentRuntimeAdapter {
  const { descriptor, sourceScopeId, capabilities, setupMessage } = settings;
  const { id: namespace, displayName: label } = descriptor;
  const running = new Set<AgentConnection>();
  const reply = (record: object) => connected().send(record);
  const dialogs = createPiDialogs(namespace, label, reply);
  const approvals = createPiApprovals(namespace, label, reply);
  const persistence = createNativePersistenceReporter({
    verify: findStoredSession,
    report: (session) => onSessionPersisted?.(session),
    isClosed: () => isDisposed,
  });
  const reminder = createInstructionReminder(
    async () => (await settings.loadInstructions?.(workspaceRoot)) ?? null,
  );
  let session: AgentConnection | null = null;
  let state: Fields = {};
  let turn: PiTurn | null = null;
  /** Tells what happens between two turns. */
  let idle: PiTurn | null = null;
  let firstSign: (() => void) | null = null;
  let isDisposed = false;

  const sessionId = () => textOf(state['sessionId']) || null;

  function start(
    args: readonly string[],
    onRecord: (record: Fields) => void,
    isSession: boolean,
  ): AgentConnection {
    if (isDisposed) throw new Error(`${label} RPC adapter is closed.`);
    if (!readiness.executablePath) throw new Error(`${label} executable is unavailable.`);
    const connection = startAgentConnection({
      dialect: piDialect,
      executablePath: readiness.executablePath,
      args: [...(readiness.argsPrefix ?? []), '--mode', 'rpc', '--no-approve', ...args],
      folder: workspaceRoot,
      environment: readiness.environment,
      ...settings.launch?.(),
      onRecord,
      onExit: (exit) => {
        running.delete(connection);
        if (isSession) onExit(exit);
      },
    });
    running.add(connection);
    return connection;
  }

  function connected(): AgentConnection {
    if (session?.isOpen()) return session;
    throw new Error(`${label} RPC session is not connected.`);
  }

  async function readState(connection: AgentConnection): Promise<Fields> {
    const answer = fieldsOf(await connection.request('get_state'));
    if (!textOf(answer['sessionId'])) throw new Error(`${label} RPC did not return a native session id.`);
    return answer;
  }

  async function connect(args: readonly string[]): Promise<AgentConnection> {
    if (session) return connected();
    const connection = start(args, receive, true);
    session = connection;
    try {
      state = await readState(connection);
      return connection;
    } catch (error) {
      session = null;
      connection.close(`${label} RPC startup failed.`, false);
      throw describeStartFailure(error, connection);
    }
  }

  async function choose({ model, effort }: AgentSessionChoices): Promise<void> {
    const connection = connected();
    const isOtherModel = model && model !== qualifiedModel(state['model']);
    const isOtherEffort = effort && effort !== state['thinkingLevel'];
    if (isOtherModel) {
      const slash = model.indexOf('/');
      if (slash < 1 || slash === model.length - 1) throw new Error(`${label} model selection is invalid.`);
      const [provider, modelId] = [model.slice(0, slash), model.slice(slash + 1)];
      await connection.request('set_model', { provider, modelId });
    }
    if (isOtherEffort) await connection.request('set_thinking_level', { level: effort });
    if (isOtherModel || isOtherEffort) state = await readState(connection);
  }

  function providerSession(): AgentProviderSession {
    const title = textOf(state['sessionName']).trim().slice(0, 200);
    return {
      providerSessionId: sessionId() ?? '',
      ...(title && { title }),
      model: qualifiedModel(state['model']),
      effort: textOf(state['thinkingLevel']).trim() || null,
      updatedAt: new Date().toISOString(),
    };
  }

  function receive(record: Fields): void {
    firstSign?.();
    if (record['type'] === 'extension_ui_request') return receiveRequest(record);
    if (record['type'] === 'compaction_end') reminder.forget();
    const current = turn;
    const teller = current ?? (idle ??= createPiTurn({ turnId: null, namespace, label }));
    // What Pi says of a turn that nobody started here belongs to nobody.
    if (!current && /^(?:agent|turn|message|tool|auto_retry)_/.test(textOf(record['type']))) return;
    const events = teller.receive(record);
    events.forEach(onEvent);
    if (record['type'] === 'message_end') void persistence.confirm();
    if (events.some(turnOutcomeOf)) {
      if (turn === current) turn = null;
      void persistence.confirm();
    }
  }

  function receiveDialog(dialog: Fields): void {
    const rpcId = String(dialog['id']);
    const decided = settings.confirm?.(dialog);
    if (decided) {
      const answer = (confirmed: boolean) =>
        session?.isOpen() && reply({ type: 'extension_ui_response', id: rpcId, confirmed });
      return void decided.catch(() => false).then(answer);
    }
    if (!turn?.turnId) return session?.send(cancelDialog(dialog));
    const approval = settings.readApproval?.(dialog);
    const event = approval
      ? approvals.ask(rpcId, approval, turn.turnId, turn.toolIdOf(approval.toolCallId))
      : dialogs.ask(dialog, turn.turnId);
    if (event) onEvent(event);
  }

  function receiveRequest(request: Fields): void {
    if (isDialog(request)) return receiveDialog(request);
    const { method, title, message, notifyType } = request;
    if (method === 'setTitle' && textOf(title)) {
      onEvent({ type: 'session.updated', payload: { title: textOf(title, 200) } });
    } else if (method === 'notify') {
      const said = textOf(message, 4_000) || `${label} extension notification`;
      const tell = eventsOfTurn(turn?.turnId ?? null);
      const isTrouble = notifyType === 'error' || notifyType === 'warning';
      onEvent(
        isTrouble
          ? tell('notice', { kind: 'warning', message: said })
          : tell(
              'activity.updated',
              { kind: 'tool', label: said, status: 'completed' },
              `extension:${randomUUID()}`,
            ),
      );
    }
  }

  async function inspect(): Promise<AgentRuntimeInspection> {
    const connection = start(
      ['--no-session'],
      (record) => {
        if (record['type'] === 'extension_ui_request' && isDialog(record))
          connection.send(cancelDialog(record));
      },
      false,
    );
    try {
      return await describe(connection);
    } catch (error) {
      throw describeStartFailure(error, connection);
    } finally {
      connection.close(`${label} RPC inspection complete.`);
      await connection.closed();
    }
  }

  /** What Pi offers. */
  async function describe(connection: AgentConnection): Promise<AgentRuntimeInspection> {
    const [answer, models, commands, levels] = await Promise.allSettled([
      readState(connection),
      connection.request('get_available_models'),
      connection.request('get_commands'),
      connection.request('get_available_thinking_levels'),
    ]);
    if (answer.status === 'rejected') throw answer.reason;
    if (models.status === 'rejected') throw models.reason;
    const valueOf = (result: PromiseSettledResult<unknown>) =>
      result.status === 'fulfilled' ? fieldsOf(result.value) : {};
    const known = normalizePiModels(
      fieldsOf(models.value)['models'],
      answer.value,
      valueOf(levels)['levels'],
      label,
    );
    const providers = normalizePiProviders(known, namespace);
    const version = readiness.version ?? undefined;
    return {
      runtime: { ...descriptor, ...(version && { version }) },
      readiness: null,
      account: piAccountState(providers, namespace, setupMessage),
      providers,
      models: known,
      modes: [],
      commands: normalizePiCommands(valueOf(commands)['commands'], namespace),
      capabilities: withVersion(capabilities, namespace, version),
      warnings: [commands, levels].flatMap((result) =>
        result.status === 'rejected' ? [redactSecretText(result.reason)] : [],
      ),
    };
  }

  /** All with one program: each of them takes its time to start. */
  const bootstrapSession: AgentRuntimeAdapter['bootstrapSession'] = async ({ threadId, ...choices }) => {
    const connection = threadId === null ? await connect([]) : await reopen(threadId);
    const inspection = await describe(connection);
    await choose(choices).catch(() => {}); // what is gone by now is told with the next prompt
    return { inspection, providerSession: providerSession() };
  };

  async function createSession(choices: AgentSessionChoices): Promise<AgentProviderSession> {
    await connect([]);
    await choose(choices);
    return providerSession();
  }

  async function resumeSession({
    threadId,
    ...choices
  }: AgentSessionChoices & { readonly threadId: string }): Promise<AgentProviderSession> {
    await reopen(threadId);
    await choose(choices);
    return providerSession();
  }

  async function reopen(threadId: string): Promise<AgentConnection> {
    const gone = () =>
      new AgentProviderSessionUnavailableError(`The saved ${label} session is no longer available.`);
    const connection = await connect(['--session', threadId]).catch((error: unknown) => {
      throw GONE.test(String(error)) ? gone() : error;
    });
    if (sessionId() !== threadId) throw gone();
    return connection;
  }

  const startTurn: AgentRuntimeAdapter['startTurn'] = async ({ prompt, references, ...choices }) => {
    if (turn) throw new Error(`A ${label} turn is already running.`);
    const turnId = randomUUID();
    const started = createPiTurn({ turnId, namespace, label });
    turn = started;
    try {
      await choose(choices);
      const isCommand = prompt.startsWith('/');
      const instructions = isCommand ? null : await reminder.next();
      const input = await buildPiTurnInput(prompt, references, instructions);
      const connection = connected();
      onEvent(started.event('turn.started', {}));
      await submit(connection, started, input);
      return { turnId };
    } catch (error) {
      reminder.forget();
      if (turn === started) turn = null;
      throw error;
    }
  };

  /** Completes at the first sign that Pi has read the prompt. A command of an extension answers only when it is done. */
  async function submit(connection: AgentConnection, started: PiTurn, input: object): Promise<void> {
    const seen = Promise.withResolvers<'seen'>();
    firstSign = () => seen.resolve('seen');
    const answer = connection.request('prompt', input, { timeoutMs: 0 });
    answer.then(
      (value) => void endHandledPrompt(connection, started, value),
      () => {}, // told below, or by the end of the connection
    );
    const patience = new AbortController();
    const late = delay(FIRST_SIGN_MS, 'late' as const, { signal: patience.signal, ref: false });
    late.catch(() => {});
    const sign = await Promise.race([answer, seen.promise, late]).finally(() => {
      firstSign = null;
      patience.abort();
    });
    if (sign === 'late') {
      connection.close(`Pi RPC request timed out: prompt`, false);
      await answer;
    }
  }

  /** A prompt that an extension has dealt with starts no turn of the model, and so nothing would end it. */
  async function endHandledPrompt(
    connection: AgentConnection,
    started: PiTurn,
    value: unknown,
  ): Promise<void> {
    if (fieldsOf(value)['disposition'] !== 'handled' || turn !== started) return;
    const now = await readState(connection).catch(() => ({ isStreaming: true }));
    if (now['isStreaming'] === true || turn !== started) return;
    turn = null;
    started.settle().forEach(onEvent);
  }

  function turnThatRuns(turnId: string): PiTurn {
    if (turn?.turnId === turnId) return turn;
    throw new Error(`That ${label} turn is no longer running.`);
  }

  const steerTurn: AgentRuntimeAdapter['steerTurn'] = async ({ turnId, message, references }) => {
    turnThatRuns(turnId);
    await connected().request('steer', await buildPiTurnInput(message, references));
  };

  async function interruptTurn({ turnId }: { readonly turnId: string }): Promise<void> {
    const connection = connected();
    turnThatRuns(turnId).interrupt();
    approvals.cancelAll();
    dialogs.cancelAll();
    // What was said during the turn would else be done in the next one.
    await connection.request('clear_queue').catch(() => {});
    await connection.request('abort');
  }

  async function compactSession(): Promise<void> {
    if (turn) throw new Error(`Stop the active ${label} turn before compacting the session.`);
    await connected().request('compact', {}, { timeoutMs: 0 });
  }

  async function hydrate(): Promise<AgentHistoryRead> {
    const connection = connected();
    const entries = await connection.request('get_entries').then(activeBranch, () => null);
    const messages = entries ?? recordsOf(fieldsOf(await connection.request('get_messages'))['messages']);
    const read = joinTurns(readPiTurns(messages.map(withOwnWords), { namespace, label }));
    return { ...read, isPartial: read.isPartial || entries === null };
  }

  async function findStoredSession(): Promise<AgentPersistedSession | null> {
    const providerSessionId = sessionId();
    if (!providerSessionId) return null;
    const now = await readState(connected());
    const file = textOf(now['sessionFile']);
    if (now['sessionId'] !== providerSessionId || !isAbsolute(file)) return null;
    const details = await stat(file);
    return details.isFile() && details.size > 0 ? { providerSessionId, sourceScopeId } : null;
  }

  async function dispose(reason = `${label} RPC adapter closed.`): Promise<void> {
    if (session?.isOpen()) dialogs.cancelAll();
    isDisposed = true;
    turn = null;
    const closings = [...running].map((connection) => {
      connection.close(reason);
      return connection.closed();
    });
    const failures = (await Promise.allSettled(closings)).filter(({ status }) => status === 'rejected');
    if (failures.length > 0) throw new AggregateError(failures, `${label} processes have not all exited.`);
  }

  return {
    inspect,
    bootstrapSession,
    createSession,
    resumeSession,
    startTurn,
    steerTurn,
    interruptTurn,
    compactSession,
    dispose,
    resolveApproval: ({ requestId, turnId, decision }) => approvals.decide(requestId, turnId, decision),
    resolveQuestion: ({ requestId, answers, rejected }) => dialogs.answer(requestId, answers, rejected),
    getSessionHistoryPort: () => ({ sourceScopeId, hydrate }),
    referenceMentionDelivery: ({ mime }) => (PI_NATIVE_IMAGE_MIME_TYPES.includes(mime) ? 'resource' : 'path'),
    forceTerminate: async (reason) => {
      for (const connection of running) connection.close(reason, false);
    },
  };
}

/** The messages from the first to the current one; those of branches that were left stay out. */
function activeBranch(answer: unknown): Fields[] | null {
  const { entries, leafId } = fieldsOf(answer);
  if (!Array.isArray(entries)) return null;
  const byId = new Map(entries.filter(isFields).map((entry) => [entry['id'], entry]));
  const branch: Fields[] = [];
  for (
    let entry = byId.get(leafId);
    entry && branch.length <= entries.length;
    entry = byId.get(entry['parentId'])
  ) {
    branch.push(entry);
  }
  return branch
    .toReversed()
    .filter(({ type }) => type === 'message')
    .map(({ message }) => fieldsOf(message))
    .filter(({ role }) => role !== 'system');
}

/** Without what the application had added to the user's words. */
function withOwnWords(message: Fields): Fields {
  const { role, content } = message;
  if (role !== 'user') return message;
  if (typeof content === 'string') return { ...message, content: unwrapPrompt(content) };
  const parts = recordsOf(content).map((part) =>
    typeof part['text'] === 'string' ? { ...part, text: unwrapPrompt(part['text']) } : part,
  );
  return { ...message, content: parts };
}

function withVersion(
  capabilities: Partial<AgentCapabilities>,
  namespace: string,
  version: string | undefined,
): AgentCapabilities {
  const { revision = '1', protocol } = capabilities;
  return {
    ...capabilities,
    revision: `${revision}:${namespace}:${version ?? 'unknown'}`,
    ...(protocol && { protocol: { ...protocol, ...(version && { agentVersion: version }) } }),
  } as AgentCapabilities;
}
