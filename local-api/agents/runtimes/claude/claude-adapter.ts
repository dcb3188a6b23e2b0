import { randomUUID } from 'node:crypto';
import { realpathSync } from 'node:fs';
import { codedError } from '#shared/coded-error.ts';
import type { AgentCommand } from '#shared/agents/contract/runtime.ts';
import { fieldsOf, type Fields } from '#shared/fields.ts';
import { canonicalPath } from '../../../files/canonical-path.ts';
import { isSameOrInsidePath } from '../../../files/path-policy.ts';
import { textOf } from '../../protocols/agent-records.ts';
import { goesAsPicture, MAX_PICTURE_BYTES } from '../../protocols/prompt-files.ts';
import { createInstructionReminder, loadProjectInstructions } from '../../security/project-instructions.ts';
import { formatAuthorizedProjectInstructions } from '../../security/prompt-wrapping.ts';
import { expectGreeting, type AgentConnection } from '../../transports/agent-connection.ts';
import { createAgentPrograms } from '../../transports/agent-programs.ts';
import {
  conversationGone,
  type AgentAdapter,
  type AgentAdapterOptions,
  type AgentChoices,
  type AgentPreparedReference,
  type AgentTurnInput,
} from '../agent-adapter.ts';
import { createStoredCheck } from '../agent-history.ts';
import { createGitProgramsQuestion } from '../git-programs-question.ts';
import { claudeDialect, claudeRefusal } from './claude-dialect.ts';
import { readClaudeHistory } from './claude-history.ts';
import { CLAUDE_MODES, claudeCommands, claudeModels, hasUsableKey } from './claude-models.ts';
import { buildClaudePrompt } from './claude-prompt.ts';
import { createClaudeRequests } from './claude-requests.ts';
import { copyClaudeTranscript, findClaudeTranscript, listClaudeSessions } from './claude-sessions.ts';
import type { ClaudeTool } from './claude-tools.ts';
import { createClaudeTurn, type ClaudeTurn } from './claude-turn.ts';

/* The user's own Claude Code: one program for one conversation. Everything that it keeps, it keeps itself. */

interface Turn {
  readonly told: ClaudeTurn;
  /** Null when Claude Code has begun it by itself. */
  readonly promptId: string | null;
  readonly references: readonly AgentPreparedReference[];
  /** A helper in the background needs an answer, and nothing else happens: with the answer it is over. */
  isOnlyQuestion: boolean;
}

const ARGUMENTS = [
  '--input-format=stream-json',
  '--output-format=stream-json',
  '--include-partial-messages',
  '--verbose',
  '--permission-prompt-tool=stdio',
  // The settings of a project can name programs to run, and whoever opens it has not read them.
  '--setting-sources=user',
  // It goes back to this one when its plan was approved. That of the user's settings may ask nothing.
  '--permission-mode=default',
];
/** Older versions know nothing of some. */
const SETTINGS = {
  // While it plans, it would otherwise decide by itself which commands may run.
  useAutoModeDuringPlan: false,
  permissions: {
    ask: [
      // It takes this for a mere look, and Git runs what the project names for talking with its server.
      'Bash(git ls-remote:*)',
      // Also to a Claude Code in another project, which would do what it says.
      'SendMessage',
    ],
  },
  crossSessionInbound: 'refuse',
};
const ENVIRONMENT = {
  CLAUDE_AGENT_SDK_CLIENT_APP: 'marrovek-desktop',
  // Each command runs in the project itself: a question about one does not tell where an earlier one has gone.
  CLAUDE_BASH_MAINTAIN_PROJECT_WORKING_DIR: '1',
};
const INSTRUCTIONS = ['CLAUDE.md', 'AGENTS.md', 'CONTEXT.md'];
const START_MS = 30_000;
/** It takes more than two seconds to end its commands in the background. Without that they would go on. */
const MERCY_MS = 5_000;
const GONE = /no conversation found/iu;
const CAPABILITIES = {
  fork: true,
  forkBeforePrompt: true,
  compaction: false,
  steer: false,
  steerWithFiles: false,
  maxPictureBytes: MAX_PICTURE_BYTES,
};

/** It keeps its conversations in `historyRoot`. */
export function createClaudeAdapter(
  { program, workspaceRoot, onEvent, onExit, onStored }: AgentAdapterOptions,
  historyRoot: string,
): AgentAdapter {
  const programs = createAgentPrograms({ id: 'claude', displayName: 'Claude Code' }, program, workspaceRoot);
  const requests = createClaudeRequests((record) => connected().send(record), onEvent);
  /** It looks at changes unasked, since in a terminal it first asks whether the folder can be trusted. */
  const gitPrograms = createGitProgramsQuestion(workspaceRoot, 'looking', onEvent);
  const checkStored = createStoredCheck(
    async () => (await findClaudeTranscript(historyRoot, sessionId)) !== null,
    onStored,
  );
  const reminder = createInstructionReminder(() => loadProjectInstructions(workspaceRoot, INSTRUCTIONS));
  /** Of messages: what is kept when the conversation is summarised comes once more. */
  const toldIds = new Set<string>();
  const tools = new Map<string, ClaudeTool>();
  let session: AgentConnection | null = null;
  let sessionId = '';
  /** Its program was begun with them, and so keeps them whatever else it forgets. */
  let lastingInstructions: string | null = null;
  let current: { readonly model: string | null; readonly effort: string | null };
  let offered: readonly AgentCommand[] = [];
  let turn: Turn | null = null;
  /** What helpers in the background do between two turns belongs to the first. */
  let latest: ClaudeTurn | null = null;

  function connected(): AgentConnection {
    if (session?.isOpen()) return session;
    throw new Error('Claude Code is not connected.');
  }

  const open: AgentAdapter['open'] = async (storedId, choices) => {
    sessionId = storedId ?? randomUUID();
    const instructions = await reminder.next();
    lastingInstructions = instructions?.text ?? null;
    const connection = programs.start({
      dialect: claudeDialect,
      args: [...ARGUMENTS, `${storedId === null ? '--session-id' : '--resume'}=${sessionId}`],
      environment: ENVIRONMENT,
      mercyMs: MERCY_MS,
      onRecord: receive,
      onExit,
    });
    session = connection;
    const hello = instructions
      ? { appendSystemPrompt: formatAuthorizedProjectInstructions(instructions) }
      : {};
    const greeting = connection.request('initialize', hello, { timeoutMs: START_MS });
    const about = fieldsOf(
      await expectGreeting(connection, greeting).catch((error: unknown) => {
        throw GONE.test(String(error)) ? conversationGone('Claude Code') : error;
      }),
    );
    if (!hasUsableKey(about['account'], program.environment)) {
      throw codedError('KEY_REQUIRED', 'Claude Code has no key that it could use here.');
    }
    // No argument: it would need quotes, which can't be given to the batch file that starts it on Windows.
    await connection.request('apply_flag_settings', { settings: SETTINGS }).catch(() => {});
    // Older versions cannot tell their settings.
    const settings = await connection.request('get_settings').catch(() => ({}));
    const applied = fieldsOf(fieldsOf(settings)['applied']);
    const models = claudeModels(about['models'], applied);
    current = {
      model: models.find(({ isDefault }) => isDefault)?.model ?? null,
      effort: textOf(applied['effort']) || null,
    };
    if (models.some(({ model }) => model === choices.model)) await choose(choices);
    offered = claudeCommands(about['commands']);
    return {
      providerSessionId: sessionId,
      models,
      modes: CLAUDE_MODES,
      commands: offered,
      capabilities: CAPABILITIES,
    };
  };

  async function choose({ model, effort = null, mode }: AgentChoices): Promise<void> {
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
    if (record['subtype'] === 'compact_boundary') reminder.forget(lastingInstructions);
    if (type === 'assistant' || type === 'user') {
      const uuid = textOf(record['uuid']);
      if (toldIds.has(uuid)) return;
      if (uuid !== '') toldIds.add(uuid);
    }
    const isBeginning = type === 'assistant' || fieldsOf(record['event'])['type'] === 'message_start';
    const isOfHelper = Boolean(record['parent_tool_use_id']);
    if (isBeginning && !isOfHelper) (turn ??= beginOwnTurn()).isOnlyQuestion = false;
    const told = turn?.told ?? (isOfHelper ? latest : null);
    if (!told) return;
    latest = told;
    const isResult = type === 'result';
    if (isResult && turn?.promptId && !isAnswerTo(record, turn.promptId)) return;
    if (isResult) turn = null;
    const providerSessionId = textOf(from) || sessionId;
    for (const event of told.receive(record)) onEvent({ ...event, providerSessionId });
    if (isResult || type === 'assistant') void checkStored();
    if (!isResult) return;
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
    const isReadable = (given: string) => {
      try {
        const file = realpathSync(given);
        return references.some(({ entryType, path }) => {
          const shown = canonicalPath(path); // it may be gone by now
          return entryType === 'directory' ? isSameOrInsidePath(shown, file) : shown === file;
        });
      } catch {
        return false; // nobody has shown what is not there
      }
    };
    requests.ask(id, request, () => (turn ??= beginOwnTurn()).told, isReadable);
  }

  function endQuestion(): void {
    if (!turn?.isOnlyQuestion || requests.isWaiting()) return;
    const { told } = turn;
    turn = null;
    told.settle().forEach(onEvent);
  }

  const startTurn: AgentAdapter['startTurn'] = async (input) => {
    const commands = await gitPrograms.find();
    if (turn) throw new Error('A Claude Code turn is already running.');
    const promptId = randomUUID();
    const turnId = `claude:${promptId}`; // as it is called when the conversation is read again
    const started: Turn = {
      told: createClaudeTurn(turnId, tools),
      promptId,
      references: input.references,
      isOnlyQuestion: false,
    };
    turn = started;
    const send = () => sendPrompt(started, input);
    if (commands.length === 0) await send();
    onEvent(started.told.event('turn.started', {}));
    if (commands.length > 0) void gitPrograms.sendWhenAllowed(commands, turnId, send, () => forget(started));
    return { turnId };
  };

  function forget(ended: Turn): void {
    if (turn === ended) turn = null;
  }

  async function sendPrompt(
    started: Turn,
    { prompt, references, ...choices }: AgentTurnInput,
  ): Promise<void> {
    try {
      await choose(choices);
      const changed = prompt.startsWith('/') ? null : await reminder.next();
      const content = await buildClaudePrompt(prompt, references, changed, offered);
      connected().send({
        type: 'user',
        message: { role: 'user', content },
        parent_tool_use_id: null,
        session_id: sessionId,
        uuid: started.promptId,
      });
    } catch (error) {
      reminder.forget(lastingInstructions);
      forget(started);
      throw error;
    }
  }

  async function interruptTurn({ turnId }: { readonly turnId: string }): Promise<void> {
    const stopped = turn;
    if (stopped?.told.turnId !== turnId) throw new Error('That Claude Code turn is no longer running.');
    if (gitPrograms.cancel()) return;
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
    throw conversationGone('Claude Code');
  }

  return {
    open,
    readHistory: async () => readClaudeHistory(await findTranscript()),
    listConversations: (cursor) => listClaudeSessions(historyRoot, workspaceRoot, cursor),
    startTurn,
    interruptTurn,
    resolveApproval(requestId, decision) {
      if (gitPrograms.decide(requestId, decision)) return;
      requests.decide(requestId, decision);
      endQuestion();
    },
    resolveQuestion(requestId, rows) {
      requests.answer(requestId, rows);
      endQuestion();
    },
    async forkSession(before) {
      const promptId = before?.nextTurnId.replace(/^claude:/u, '') ?? null;
      return { providerSessionId: await copyClaudeTranscript(await findTranscript(), promptId) };
    },
    namesPath: (reference) => !goesAsPicture(reference),
    terminate: programs.terminate,
    async dispose() {
      turn = null;
      await programs.dispose();
    },
  };
}

/** Not the end of a run that Claude Code had begun by itself, unless it has taken up the prompt on its way. */
function isAnswerTo({ origin, user_message_uuids: answered }: Fields, promptId: string): boolean {
  const { kind = 'human' } = fieldsOf(origin);
  return kind === 'human' || (Array.isArray(answered) && answered.includes(promptId));
}
