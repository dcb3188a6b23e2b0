import { randomUUID } from 'node:crypto';
import type {
  AgentCapabilities,
  AgentRuntimeDescriptor,
  AgentRuntimeInspection,
} from '#shared/agents/contract/runtime.ts';
import { fieldsOf, type Fields } from '#shared/fields.ts';
import { isSameOrInsidePath } from '../../../files/path-policy.ts';
import { textOf } from '../../protocols/agent-records.ts';
import { loadProjectInstructions } from '../../security/project-instructions.ts';
import { formatAuthorizedProjectInstructions } from '../../security/prompt-wrapping.ts';
import {
  describeStartFailure,
  startAgentConnection,
  type AgentConnection,
} from '../../transports/agent-connection.ts';
import { createNativePersistenceReporter } from '../history-port.ts';
import {
  AgentProviderSessionUnavailableError,
  type AgentPreparedReference,
  type AgentRuntimeAdapter,
  type AgentRuntimeAdapterOptions,
  type AgentSessionChoices,
} from '../runtime-port.ts';
import { claudeDialect, claudeRefusal } from './claude-dialect.ts';
import { readClaudeHistory } from './claude-history.ts';
import { CLAUDE_MODES, claudeAccount, claudeCommands, claudeModels } from './claude-models.ts';
import { buildClaudePrompt, CLAUDE_IMAGE_MIME_TYPES } from './claude-prompt.ts';
import { createClaudeRequests } from './claude-requests.ts';
import { copyClaudeTranscript, findClaudeTranscript, listClaudeSessions } from './claude-sessions.ts';
import type { ClaudeTool } from './claude-tools.ts';
import { createClaudeTurn, type ClaudeTurn } from './claude-turn.ts';

/*
 * The user's own Claude Code: one program for one conversation, and a short-lived one for each look at what it offers.
 * Everything that it keeps, it keeps itself.
 */

export interface ClaudeAdapterSettings {
  readonly descriptor: AgentRuntimeDescriptor;
  readonly sourceScopeId: string;
  /** Where it keeps its conversations. */
  readonly historyRoot: string;
  readonly capabilities: AgentCapabilities;
}

interface Turn {
  readonly told: ClaudeTurn;
  /** Null when Claude Code has begun it by itself. */
  readonly promptId: string | null;
  readonly references: readonly AgentPreparedReference[];
  /** A helper in the background needs an answer, and nothing else happens: with the answer it is over. */
  isOnlyQuestion: boolean;
}

interface Started {
  readonly connection: AgentConnection;
  /** What it says of itself. */
  readonly about: Fields;
  /** What the user has configured. */
  readonly applied: Fields;
}

const ARGUMENTS = [
  '--input-format=stream-json',
  '--output-format=stream-json',
  '--include-partial-messages',
  '--verbose',
  '--permission-prompt-tool=stdio',
  // The settings of a project can name programs to run, and whoever opens it has not read them.
  '--setting-sources=user',
];
const INSTRUCTIONS = ['CLAUDE.md', 'AGENTS.md', 'CONTEXT.md'];
const START_MS = 30_000;
/** It takes more than two seconds to end its commands in the background. Without that they would go on. */
const MERCY_MS = 5_000;
const GONE = /no conversation found/iu;

export function createClaudeAdapter(
  { readiness, workspaceRoot, onEvent, onExit, onSessionPersisted }: AgentRuntimeAdapterOptions,
  { descriptor, sourceScopeId, historyRoot, capabilities }: ClaudeAdapterSettings,
): AgentRuntimeAdapter {
  const running = new Set<AgentConnection>();
  const requests = createClaudeRequests((record) => connected().send(record), onEvent);
  const persistence = createNativePersistenceReporter({
    async verify() {
      const file = await findClaudeTranscript(historyRoot, sessionId);
      return file === null ? null : { providerSessionId: sessionId, sourceScopeId };
    },
    report: (session) => onSessionPersisted?.(session),
    isClosed: () => isDisposed,
  });
  /** Of messages: what is kept when the conversation is summarised comes once more. */
  const toldIds = new Set<string>();
  const tools = new Map<string, ClaudeTool>();
  let session: AgentConnection | null = null;
  let sessionId = '';
  let current: { readonly model: string | null; readonly effort: string | null } = {
    model: null,
    effort: null,
  };
  let turn: Turn | null = null;
  let isDisposed = false;

  async function start(args: readonly string[], isSession: boolean): Promise<Started> {
    if (isDisposed) throw new Error('Claude Code adapter is closed.');
    if (!readiness.executablePath) throw new Error('Claude Code executable is unavailable.');
    const instructions = isSession ? await loadProjectInstructions(workspaceRoot, INSTRUCTIONS) : null;
    const connection = startAgentConnection({
      dialect: claudeDialect,
      executablePath: readiness.executablePath,
      args: [...(readiness.argsPrefix ?? []), ...ARGUMENTS, ...args],
      folder: workspaceRoot,
      environment: {
        ...readiness.environment,
        CLAUDE_AGENT_SDK_CLIENT_APP: 'marrovek-desktop',
        MARROVEK_AGENT_BACKEND: 'claude',
      },
      mercyMs: MERCY_MS,
      onRecord: isSession ? receive : () => {},
      onExit(exit) {
        running.delete(connection);
        if (isSession) onExit(exit);
      },
    });
    running.add(connection);
    try {
      const append = instructions && formatAuthorizedProjectInstructions(instructions);
      const hello = append ? { appendSystemPrompt: append } : {};
      const about = fieldsOf(await connection.request('initialize', hello, { timeoutMs: START_MS }));
      // Older versions cannot tell their settings.
      const settings = await connection.request('get_settings').catch(() => ({}));
      return { connection, about, applied: fieldsOf(fieldsOf(settings)['applied']) };
    } catch (error) {
      connection.close('Claude Code startup failed.', false);
      throw describeStartFailure(error, connection);
    }
  }

  function connected(): AgentConnection {
    if (session?.isOpen()) return session;
    throw new Error('Claude Code is not connected.');
  }

  function inspection({ about, applied }: Started): AgentRuntimeInspection {
    const { version } = readiness;
    return {
      runtime: { ...descriptor, ...(version && { version }) },
      readiness: null,
      account: claudeAccount(about['account'], readiness.environment),
      providers: [],
      models: claudeModels(about['models'], applied),
      modes: CLAUDE_MODES,
      commands: claudeCommands(about['commands']),
      capabilities,
      warnings: [],
    };
  }

  async function inspect(): Promise<AgentRuntimeInspection> {
    const started = await start(['--no-session-persistence'], false);
    started.connection.close('Claude Code inspection complete.');
    await started.connection.closed();
    return inspection(started);
  }

  const bootstrapSession: NonNullable<AgentRuntimeAdapter['bootstrapSession']> = async ({
    kind,
    threadId,
    ...choices
  }) => {
    if (session) throw new Error('Claude Code already has a conversation.');
    sessionId = threadId ?? randomUUID();
    const started = await start(
      [kind === 'resume' ? `--resume=${sessionId}` : `--session-id=${sessionId}`],
      true,
    ).catch((error: unknown) => {
      if (kind !== 'resume' || !GONE.test(String(error))) throw error;
      throw new AgentProviderSessionUnavailableError('The saved Claude Code session is no longer available.');
    });
    session = started.connection;
    const seen = inspection(started);
    const configured = seen.models.find(({ isDefault }) => isDefault);
    current = { model: configured?.model ?? null, effort: textOf(started.applied['effort']) || null };
    const isOffered = seen.models.some(({ model }) => model === choices.model);
    if (isOffered) await choose(choices);
    return { inspection: seen, providerSession: { providerSessionId: sessionId, ...current } };
  };

  async function choose({ model, effort = null, mode }: AgentSessionChoices): Promise<void> {
    const connection = connected();
    if (model && model !== current.model) await connection.request('set_model', { model });
    if (effort && effort !== current.effort) {
      await connection.request('apply_flag_settings', { settings: { effortLevel: effort } });
    }
    current = { model: model ?? current.model, effort: effort ?? current.effort };
    // Claude Code leaves the mode for planning by itself.
    await connection.request('set_permission_mode', { mode: mode === 'plan' ? 'plan' : 'default' });
  }

  function receive(record: Fields): void {
    const { type, request_id: id, session_id: from } = record;
    if (type === 'control_request') return answer(id, fieldsOf(record['request']));
    if (type === 'control_cancel_request') {
      requests.withdraw(id);
      endQuestion();
      return;
    }
    if (type === 'assistant' || type === 'user') {
      const uuid = textOf(record['uuid']);
      if (toldIds.has(uuid)) return;
      if (uuid !== '') toldIds.add(uuid);
    }
    const isBeginning = type === 'assistant' || fieldsOf(record['event'])['type'] === 'message_start';
    if (isBeginning && !record['parent_tool_use_id']) (turn ??= beginOwnTurn()).isOnlyQuestion = false;
    if (!turn) return;
    const isResult = type === 'result';
    if (isResult && turn.promptId !== null && !isAnswerTo(record, turn.promptId)) return;
    const { told } = turn;
    if (isResult) turn = null;
    const providerSessionId = textOf(from) || sessionId;
    for (const event of told.receive(record)) onEvent({ ...event, providerSessionId });
    if (!isResult) return;
    void persistence.confirm();
    requests.askAgain(() => (turn ??= beginOwnTurn()).told);
  }

  /** Claude Code goes on by itself, such as when a command in the background has ended. */
  function beginOwnTurn(): Turn {
    const told = createClaudeTurn(`claude:${randomUUID()}`, tools);
    onEvent(told.event('turn.started', {}));
    return { told, promptId: null, references: [], isOnlyQuestion: true };
  }

  function answer(id: unknown, request: Fields): void {
    if (request['subtype'] !== 'can_use_tool') {
      connected().send(claudeRefusal(id, 'This client does not answer such requests.'));
      return;
    }
    const { references = [] } = turn ?? {};
    const isReadable = (path: string) =>
      references.some((reference) =>
        reference.entryType === 'directory'
          ? isSameOrInsidePath(reference.path, path)
          : reference.path === path,
      );
    requests.ask(id, request, () => (turn ??= beginOwnTurn()).told, isReadable);
  }

  function endQuestion(): void {
    if (!turn?.isOnlyQuestion || requests.isWaiting()) return;
    const { told } = turn;
    turn = null;
    told.settle().forEach(onEvent);
  }

  const startTurn: AgentRuntimeAdapter['startTurn'] = async ({ prompt, references, ...choices }) => {
    if (turn) throw new Error('A Claude Code turn is already running.');
    const turnId = `claude:${randomUUID()}`;
    const promptId = randomUUID();
    const started: Turn = {
      told: createClaudeTurn(turnId, tools),
      promptId,
      references,
      isOnlyQuestion: false,
    };
    turn = started;
    try {
      await choose(choices);
      const content = await buildClaudePrompt(prompt, references);
      connected().send({
        type: 'user',
        message: { role: 'user', content },
        parent_tool_use_id: null,
        session_id: sessionId,
        uuid: promptId,
      });
    } catch (error) {
      if (turn === started) turn = null;
      throw error;
    }
    onEvent(started.told.event('turn.started', {}));
    return { turnId };
  };

  async function interruptTurn({ turnId }: { readonly turnId: string }): Promise<void> {
    const stopped = turn;
    if (stopped?.told.turnId !== turnId) throw new Error('That Claude Code turn is no longer running.');
    stopped.told.interrupt();
    if (stopped.isOnlyQuestion) {
      requests.denyAll();
      endQuestion();
      return;
    }
    const { cancelled } = fieldsOf(await connected().request('interrupt', { cancel_queued: true }));
    // Of a prompt that it had not yet begun with, nothing more is said.
    if (turn !== stopped || !Array.isArray(cancelled) || !cancelled.includes(stopped.promptId)) return;
    turn = null;
    stopped.told.settle().forEach(onEvent);
  }

  async function findTranscript(): Promise<string> {
    const file = await findClaudeTranscript(historyRoot, sessionId);
    if (file !== null) return file;
    throw new AgentProviderSessionUnavailableError('The saved Claude Code session is no longer available.');
  }

  async function dispose(reason = 'Claude Code adapter closed.'): Promise<void> {
    isDisposed = true;
    turn = null;
    const closings = [...running].map((connection) => {
      connection.close(reason);
      return connection.closed();
    });
    const failures = (await Promise.allSettled(closings)).filter(({ status }) => status === 'rejected');
    if (failures.length > 0) throw new AggregateError(failures, 'Claude Code processes have not all exited.');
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
    forkSession: async () => ({ providerSessionId: await copyClaudeTranscript(await findTranscript()) }),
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
      hydrate: async () => readClaudeHistory(await findTranscript()),
      discover: (page) => listClaudeSessions(historyRoot, workspaceRoot, page),
    }),
    referenceMentionDelivery: ({ mime }) => (CLAUDE_IMAGE_MIME_TYPES.includes(mime) ? 'resource' : 'path'),
    forceTerminate: async (reason) => {
      for (const connection of running) connection.close(reason, false);
    },
  };
}

/** Not the end of a run that Claude Code had begun by itself, unless it has taken up the prompt on its way. */
function isAnswerTo({ origin, user_message_uuids: answered }: Fields, promptId: string): boolean {
  const { kind = 'human' } = fieldsOf(origin);
  return kind === 'human' || (Array.isArray(answered) && answered.includes(promptId));
}
