import { randomUUID } from 'node:crypto';
import type {
  AgentCapabilities,
  AgentRuntimeDescriptor,
  AgentRuntimeInspection,
} from '#shared/agents/contract/runtime.ts';
import { historyNativeId } from '#shared/agents/contract/history.ts';
import { fieldsOf, type Fields } from '#shared/fields.ts';
import { eventsOfTurn, turnOutcomeOf } from '../../agent-events/agent-event.ts';
import { redactSecretText } from '../../agent-events/redaction.ts';
import { textOf } from '../../protocols/agent-records.ts';
import { wrapPrompt } from '../../security/prompt-wrapping.ts';
import {
  describeStartFailure,
  startAgentConnection,
  type AgentConnection,
} from '../../transports/agent-connection.ts';
import { jsonRpcDialect } from '../../transports/json-rpc-dialect.ts';
import { createNativePersistenceReporter } from '../history-port.ts';
import {
  AgentProviderSessionUnavailableError,
  type AgentPreparedReference,
  type AgentRuntimeAdapter,
  type AgentRuntimeAdapterOptions,
} from '../runtime-port.ts';
import { createCodexEvents } from './codex-events.ts';
import { listCodexThreads, readCodexThread, type CodexRequest } from './codex-history.ts';
import { codexAccount, codexModels } from './codex-models.ts';
import { createCodexRequests, isCodexQuestion } from './codex-requests.ts';

/*
 * The user's own Codex, spoken to through its server for applications: one program for one conversation, and a short-lived
 * one for each look at what it offers or keeps.
 */

export interface CodexAdapterSettings {
  readonly descriptor: AgentRuntimeDescriptor;
  readonly sourceScopeId: string;
  readonly capabilities: AgentCapabilities;
}

export const CODEX_IMAGE_MIME_TYPES: readonly string[] = [
  'image/png',
  'image/jpeg',
  'image/gif',
  'image/webp',
];
const METHOD_NOT_FOUND = -32_601;
const PERMISSIONS = { approvalPolicy: 'on-request', sandbox: 'workspace-write' };
const GONE = /no rollout found for thread id/iu;

interface Started {
  readonly connection: AgentConnection;
  readonly request: CodexRequest;
}

export function createCodexAdapter(
  { readiness, workspaceRoot, onEvent, onExit, onSessionPersisted }: AgentRuntimeAdapterOptions,
  { descriptor, sourceScopeId, capabilities }: CodexAdapterSettings,
): AgentRuntimeAdapter {
  const running = new Set<AgentConnection>();
  const requests = createCodexRequests(
    () => threadId,
    (id, result) => session?.connection.send({ jsonrpc: '2.0', id, result }),
    onEvent,
  );
  const persistence = createNativePersistenceReporter({
    async verify() {
      const { sessions } = await listCodexThreads(connected().request, workspaceRoot, {
        cursor: null,
        limit: 100,
      });
      const isStored = sessions.some(({ providerSessionId }) => providerSessionId === threadId);
      return isStored ? { providerSessionId: threadId, sourceScopeId } : null;
    },
    report: (stored) => onSessionPersisted?.(stored),
    isClosed: () => isDisposed,
  });
  let session: Started | null = null;
  let threadId = '';
  const tell = createCodexEvents();
  let activeTurnId: string | null = null;
  /** Made here, because a helper in the background asks while nothing else happens: with the answer it is over. */
  let questionTurnId: string | null = null;
  let isResumed = false;
  let isDisposed = false;

  async function start(isSession: boolean): Promise<Started> {
    const { executablePath, argsPrefix = [], environment } = readiness;
    if (isDisposed) throw new Error('Codex app-server adapter is closed.');
    if (!executablePath) throw new Error('Codex executable is unavailable.');
    const connection = startAgentConnection({
      dialect: jsonRpcDialect('Codex app-server'),
      executablePath,
      args: [...argsPrefix, 'app-server', '--listen', 'stdio://'],
      folder: workspaceRoot,
      environment: { ...environment, MARROVEK_AGENT_BACKEND: 'codex' },
      onRecord: isSession ? receive : () => {},
      onExit(exit) {
        running.delete(connection);
        if (isSession) onExit(exit);
      },
    });
    running.add(connection);
    const request: CodexRequest = async (method, params) =>
      fieldsOf(await connection.request(method, params));
    try {
      await request('initialize', {
        clientInfo: { name: 'marrovek_desktop', title: 'MarroVek Desktop', version: '0.0.0' },
        // Without it, versions of some time ago open no stored thread.
        capabilities: { experimentalApi: true, requestAttestation: false },
      });
      connection.send({ jsonrpc: '2.0', method: 'initialized' });
      return { connection, request };
    } catch (error) {
      connection.close('Codex startup failed.', false);
      throw describeStartFailure(error, connection);
    }
  }

  function connected(): Started {
    if (session?.connection.isOpen()) return session;
    throw new Error('Codex is not connected.');
  }

  /** Runs with a program of its own, which ends with it. */
  async function look<Result>(read: (started: Started) => Promise<Result>): Promise<Result> {
    const started = await start(false);
    try {
      return await read(started);
    } finally {
      started.connection.close('Codex inspection complete.');
      await started.connection.closed();
    }
  }

  async function inspectWith({ request }: Started): Promise<AgentRuntimeInspection> {
    const [account, models, config] = await Promise.allSettled([
      request('account/read', { refreshToken: false }),
      request('model/list', { limit: 100, includeHidden: false }),
      request('config/read', { includeLayers: false }),
    ]);
    if (account.status === 'rejected' && models.status === 'rejected') throw account.reason;
    const valueOf = (result: PromiseSettledResult<Fields>) =>
      result.status === 'fulfilled' ? result.value : {};
    const { version } = readiness;
    return {
      runtime: { ...descriptor, ...(version && { version }) },
      readiness: null,
      account: codexAccount(valueOf(account)),
      providers: [],
      models: codexModels(valueOf(models), fieldsOf(valueOf(config)['config'])),
      modes: [],
      commands: [],
      capabilities,
      warnings: [account, models].flatMap((result) =>
        result.status === 'rejected' ? [redactSecretText(result.reason)] : [],
      ),
    };
  }

  const bootstrapSession: NonNullable<AgentRuntimeAdapter['bootstrapSession']> = async (start_) => {
    const { kind, threadId: stored, model, effort = null } = start_;
    if (session) throw new Error('Codex already has a conversation.');
    isResumed = kind === 'resume';
    threadId = stored ?? '';
    session = await start(true);
    const inspection = await inspectWith(session);
    const { account } = inspection;
    // Whoever asked will tell the user to sign in.
    if (account?.requiresOpenaiAuth && !account.account) return { inspection };
    const isOffered = inspection.models.some((each) => each.model === model);
    const params = { cwd: workspaceRoot, ...PERMISSIONS, ...(isOffered && { model }) };
    const opened = await (
      kind === 'resume'
        ? session.request('thread/resume', { ...params, threadId: stored, excludeTurns: true })
        : session.request('thread/start', { ...params, ephemeral: false, threadSource: 'marrovek-desktop' })
    ).catch((error: unknown) => {
      if (!GONE.test(String(error))) throw error;
      throw new AgentProviderSessionUnavailableError('The saved Codex thread is no longer available.');
    });
    const { id, name } = fieldsOf(opened['thread']);
    threadId = textOf(id);
    if (threadId === '')
      throw new Error(`Codex thread/${kind === 'resume' ? kind : 'start'} did not return a thread id.`);
    const title = textOf(name, 200);
    return {
      inspection,
      providerSession: {
        providerSessionId: threadId,
        ...(title && { title }),
        model: textOf(opened['model']) || null,
        effort,
      },
    };
  };

  function receive(record: Fields): void {
    const { id, method: given } = record;
    const method = textOf(given);
    const params = fieldsOf(record['params']);
    if ('id' in record) {
      answer(id, method, params);
    } else if (method === 'serverRequest/resolved') {
      requests.withdraw(params['requestId']);
      endQuestion();
    } else if (method === 'configWarning' && isResumed) {
      // It was told when the conversation began.
    } else if ((params['threadId'] ?? threadId) === threadId) {
      for (const event of tell(method, params)) {
        const isEnd = turnOutcomeOf(event) !== null;
        if (event.type === 'turn.started') activeTurnId = event.turnId ?? null;
        if (isEnd && activeTurnId === event.turnId) activeTurnId = null;
        onEvent(event);
        if (!isEnd) continue;
        void persistence.confirm();
        requests.askAgain(questionTurn);
      }
    }
  }

  function questionTurn(): string {
    if (activeTurnId !== null) return activeTurnId;
    const turnId = `codex:${randomUUID()}`;
    activeTurnId = turnId;
    questionTurnId = turnId;
    onEvent(eventsOfTurn(turnId)('turn.started', {}));
    return turnId;
  }

  function endQuestion(): void {
    if (questionTurnId === null || requests.isWaiting()) return;
    const turnId = questionTurnId;
    questionTurnId = null;
    if (activeTurnId === turnId) activeTurnId = null;
    onEvent(eventsOfTurn(turnId)('turn.completed', {}));
  }

  function answer(id: unknown, method: string, params: Fields): void {
    if (isCodexQuestion(method, params)) {
      requests.ask(id, method, params, questionTurn);
      return;
    }
    const refusal = `Unsupported Codex server request: ${method}`;
    connected().connection.send({ jsonrpc: '2.0', id, error: { code: METHOD_NOT_FOUND, message: refusal } });
    const message = `Codex requested unsupported input (${method}); it was denied.`;
    onEvent(eventsOfTurn(activeTurnId)('notice', { kind: 'warning', message }));
  }

  const startTurn: AgentRuntimeAdapter['startTurn'] = async (turn) => {
    const { prompt, references, clientUserMessageId, model, effort } = turn;
    if (activeTurnId !== null) throw new Error('A Codex turn is already running.');
    const started = await connected().request('turn/start', {
      threadId,
      clientUserMessageId,
      input: inputOf(prompt, references),
      cwd: workspaceRoot,
      approvalPolicy: PERMISSIONS.approvalPolicy,
      ...(model && { model }),
      ...(effort && { effort }),
    });
    const turnId = textOf(fieldsOf(started['turn'])['id']);
    if (turnId === '') throw new Error('Codex turn/start did not return a turn id.');
    return { turnId };
  };

  async function interruptTurn({ turnId }: { readonly turnId: string }): Promise<void> {
    if (turnId !== questionTurnId) await connected().request('turn/interrupt', { threadId, turnId });
    requests.cancelAll();
    endQuestion();
  }

  async function dispose(reason = 'Codex app-server adapter closed.'): Promise<void> {
    isDisposed = true;
    const closings = [...running].map((connection) => {
      connection.close(reason);
      return connection.closed();
    });
    const failures = (await Promise.allSettled(closings)).filter(({ status }) => status === 'rejected');
    if (failures.length > 0) throw new AggregateError(failures, 'Codex processes have not all exited.');
  }

  return {
    inspect: () => look(inspectWith),
    bootstrapSession,
    async createSession(choices) {
      return (await bootstrapSession({ kind: 'create', threadId: null, ...choices })).providerSession!;
    },
    async resumeSession({ threadId: stored, ...choices }) {
      return (await bootstrapSession({ kind: 'resume', threadId: stored, ...choices })).providerSession!;
    },
    startTurn,
    async steerTurn({ turnId, message }) {
      const input = inputOf(message, []);
      await connected().request('turn/steer', { threadId, expectedTurnId: turnId, input });
    },
    interruptTurn,
    async forkSession() {
      if (activeTurnId !== null) throw new Error('Stop the active Codex turn before forking.');
      // Who makes a copy keeps it to itself for as long as it runs.
      const { thread } = await look(({ request }) =>
        request('thread/fork', { threadId, excludeTurns: true }),
      );
      const providerSessionId = historyNativeId(fieldsOf(thread)['id']);
      if (providerSessionId === null) throw new Error('Codex thread/fork did not return a thread id.');
      return { providerSessionId };
    },
    async compactSession() {
      if (activeTurnId !== null) throw new Error('Stop the active Codex turn before compacting.');
      await connected().request('thread/compact/start', { threadId });
    },
    dispose,
    resolveApproval({ requestId, turnId, decision }) {
      requests.decide(requestId, turnId, decision);
      endQuestion();
    },
    resolveQuestion({ requestId, turnId, answers, rejected }) {
      requests.answer(requestId, turnId, rejected ? null : answers);
      endQuestion();
    },
    getSessionHistoryPort: () => ({
      sourceScopeId,
      discover: (page) => look(({ request }) => listCodexThreads(request, workspaceRoot, page)),
      hydrate: () => readCodexThread(connected().request, threadId),
    }),
    referenceMentionDelivery: ({ mime }) => (CODEX_IMAGE_MIME_TYPES.includes(mime) ? 'resource' : 'path'),
    forceTerminate: async (reason) => {
      for (const connection of running) connection.close(reason, false);
    },
  };
}

/** Pictures go as they are; every other file Codex reads itself, under the path that the prompt names. */
function inputOf(prompt: string, references: readonly AgentPreparedReference[]): readonly object[] {
  const distinct = [...new Map(references.map((reference) => [reference.path, reference])).values()];
  const isImage = ({ mime }: AgentPreparedReference) => CODEX_IMAGE_MIME_TYPES.includes(mime);
  const paths = distinct
    .filter((reference) => !isImage(reference) && !prompt.includes(JSON.stringify(reference.path)))
    .map(({ path }) => path);
  const images = distinct.filter(isImage).map(({ path }) => ({ type: 'localImage', path }));
  return [{ type: 'text', text: wrapPrompt(prompt, { paths }), text_elements: [] }, ...images];
}
