/*
 * Connects one conversation to one Pi program and translates between Pi's records and the
 * application's events. Opening starts the program, reads its state and settles the offer; after
 * that, requests go out through the connection while everything Pi sends arrives in receive. The
 * two sides meet in the shared turn variable, which is set when a prompt starts and cleared when
 * its outcome arrives. Because much happens across awaits, code that resumes compares the turn
 * with the one it began with before touching it. History is read back from Pi, with the
 * application's additions to the user's words taken out again.
 */
import { randomUUID } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { AgentOffer } from '#shared/agents/contract/runtime.ts';
import { fieldsOf, isFields, listOf, type Fields } from '#shared/fields.ts';
import { eventsOfTurn, turnOutcomeOf } from '../../agent-events/agent-event.ts';
import {
  conversationGone,
  setupRequired,
  type AgentAdapter,
  type AgentAdapterOptions,
  type AgentChoices,
} from '../../runtimes/agent-adapter.ts';
import { createStoredCheck, joinTurns, type AgentHistoryRead } from '../../runtimes/agent-history.ts';
import type { AgentRuntime } from '../../runtimes/agent-runtime.ts';
import { createInstructionReminder } from '../../security/project-instructions.ts';
import { unwrapPrompt, type ProjectInstructions } from '../../security/prompt-wrapping.ts';
import {
  expectGreeting,
  type AgentConnection,
  type AgentConnectionOptions,
} from '../../transports/agent-connection.ts';
import { createAgentPrograms } from '../../transports/agent-programs.ts';
import { recordsOf, textOf } from '../agent-records.ts';
import { goesAsPicture, MAX_PICTURE_BYTES } from '../prompt-files.ts';
import { createPiApprovals, type PiApproval } from './pi-approvals.ts';
import { piDialect } from './pi-dialect.ts';
import { cancelDialog, createPiDialogs, isDialog } from './pi-dialogs.ts';
import { createPiTurn, readPiTurns, type PiTurn } from './pi-events.ts';
import { normalizePiCommands, normalizePiModels, qualifiedModel } from './pi-models.ts';
import { buildPiTurnInput } from './pi-prompt-input.ts';

/* An agent that speaks Pi's own protocol: one program for one conversation. Everything that it keeps, it keeps itself. */

export interface PiAdapterSettings {
  /** What the user can do when it has no model. */
  readonly setupMessage: string;
  /** For an agent of which more is known than its program tells. */
  getOffer?(): AgentOffer | undefined;
  /**
   * Asked through the reminder before an ordinary prompt; leaving it out counts as having no
   * instructions.
   */
  loadInstructions?(workspaceRoot: string): Promise<ProjectInstructions | null>;
  /** What else its program is started with. */
  launch?(): Partial<Pick<AgentConnectionOptions, 'environment' | 'privateInput' | 'sensitiveValues'>>;
  /** What a dialog asks permission for; null for any other. */
  readApproval?(dialog: Fields): PiApproval | null;
  /** Whether the application itself says yes to a dialog; null for one that is for the user. */
  confirm?(dialog: Fields): Promise<boolean> | null;
}

export const PI_CAPABILITIES = {
  fork: false,
  compaction: true,
  steer: true,
  steerWithFiles: true,
  maxPictureBytes: MAX_PICTURE_BYTES,
};
/** How long Pi may take to show any sign of having read a prompt. */
const FIRST_SIGN_MS = 20_000;
/**
 * Matched against the error as text, for instance "Error: session abc not found". The "s" flag
 * lets the words stand on different lines.
 */
const GONE = /session.*(?:not found|unavailable|does not exist)|no session found/is;

export function createPiRpcAdapter(
  { id: namespace, displayName: label }: Pick<AgentRuntime, 'id' | 'displayName'>,
  { program, workspaceRoot, onEvent, onExit, onStored }: AgentAdapterOptions,
  settings: PiAdapterSettings,
): AgentAdapter {
  const programs = createAgentPrograms({ id: namespace, displayName: label }, program, workspaceRoot);
  // Looks the connection up at the time of sending, since dialogs and approvals are created before
  // any exists. It throws when the connection is closed.
  const reply = (record: object) => connected().send(record);
  const dialogs = createPiDialogs(label, reply);
  const approvals = createPiApprovals(label, reply);
  const checkStored = createStoredCheck(isStored, onStored);
  const reminder = createInstructionReminder(
    async () => (await settings.loadInstructions?.(workspaceRoot)) ?? null,
  );
  let session: AgentConnection | null = null;
  // The last answer to get_state. Choices are compared with it, and the current model and its
  // context window are taken from it, so it is read again after each change.
  let state: Fields = {};
  // Set from the start of a prompt until its outcome; while it is set, no other turn and no
  // compaction can begin.
  let turn: PiTurn | null = null;
  /** Tells what happens between two turns. */
  let idle: PiTurn | null = null;
  // Set only while submit waits for a sign of life.
  let firstSign: (() => void) | null = null;

  function connected(): AgentConnection {
    if (session?.isOpen()) return session;
    throw new Error(`${label} is not connected.`);
  }

  // An answer without a session id is refused, so a state that is kept always names its
  // conversation.
  async function readState(connection: AgentConnection): Promise<Fields> {
    const answer = fieldsOf(await connection.request('get_state'));
    if (!textOf(answer['sessionId'])) throw new Error(`${label} RPC did not return a native session id.`);
    return answer;
  }

  // The state must be read before the offer, which marks the current model by it, and before the
  // choices, which are compared with it.
  const open: AgentAdapter['open'] = async (storedId, choices) => {
    const connection = programs.start({
      dialect: piDialect,
      args: ['--mode', 'rpc', '--no-approve', ...(storedId === null ? [] : ['--session', storedId])],
      ...settings.launch?.(),
      onRecord: receive,
      onExit,
    });
    session = connection;
    // Reading the state serves as the greeting. Only an error that speaks of a missing session
    // becomes "conversation gone"; any other keeps its own words.
    state = await expectGreeting(connection, readState(connection)).catch((error: unknown) => {
      throw GONE.test(String(error)) ? conversationGone(label) : error;
    });
    const providerSessionId = textOf(state['sessionId']);
    // Going on under another id would continue a different conversation from the one that was
    // asked for.
    if (storedId !== null && providerSessionId !== storedId) throw conversationGone(label);
    const offer = settings.getOffer?.() ?? (await askForOffer(connection));
    await choose(choices).catch(() => {}); // what is gone by now is told with the next prompt
    const title = textOf(state['sessionName']).trim().slice(0, 200);
    return { ...offer, providerSessionId, ...(title && { title }) };
  };

  async function askForOffer({ request }: AgentConnection): Promise<AgentOffer> {
    const unknown = () => null; // older versions cannot tell
    // Only the models are indispensable: a failure there fails the opening, while missing commands
    // or levels merely leave those lists to their defaults.
    const [known, commands, levels] = await Promise.all([
      request('get_available_models'),
      request('get_commands').catch(unknown),
      request('get_available_thinking_levels').catch(unknown),
    ]);
    const models = normalizePiModels(fieldsOf(known)['models'], state, fieldsOf(levels)['levels']);
    if (models.length === 0) throw setupRequired(settings.setupMessage);
    return {
      models,
      modes: [],
      commands: normalizePiCommands(fieldsOf(commands)['commands']),
      capabilities: PI_CAPABILITIES,
    };
  }

  // Sends only what differs from the known state; an empty choice or an unchanged one costs no
  // request.
  async function choose({ model, effort }: AgentChoices): Promise<void> {
    const connection = connected();
    const isOtherModel = model && model !== qualifiedModel(state['model']);
    const isOtherEffort = effort && effort !== state['thinkingLevel'];
    if (isOtherModel) {
      // The first slash divides, as model ids may contain more: "local/team/small" becomes "local"
      // and "team/small". "/small" has its slash at 0 and "local/" at its last position, so both
      // are refused.
      const slash = model.indexOf('/');
      if (slash < 1 || slash === model.length - 1) throw new Error(`${label} model selection is invalid.`);
      const [provider, modelId] = [model.slice(0, slash), model.slice(slash + 1)];
      await connection.request('set_model', { provider, modelId });
    }
    // After the model, so that the level asked for is the last word whatever the change of model
    // did to it.
    if (isOtherEffort) await connection.request('set_thinking_level', { level: effort });
    if (isOtherModel || isOtherEffort) state = await readState(connection);
  }

  function describeTurn(turnId: string | null) {
    const { contextWindow } = fieldsOf(state['model']);
    return { turnId, namespace, label, contextWindow };
  }

  // Every record from Pi comes through here. Requests of extensions branch off; the rest goes to
  // the running turn, or to the idle teller, which reports things such as a compaction between
  // turns.
  function receive(record: Fields): void {
    // Comes before any branching, so that a dialog counts as a sign too. An extension's command
    // may ask the user something long before it answers the prompt.
    firstSign?.();
    if (record['type'] === 'extension_ui_request') return receiveRequest(record);
    // The project instructions travel inside earlier prompts, and compaction condenses those, so
    // the reminder starts afresh.
    if (record['type'] === 'compaction_end') reminder.forget();
    // Held on to because listeners run in between; below, only the turn that received this record
    // is cleared.
    const current = turn;
    const teller = current ?? (idle ??= createPiTurn(describeTurn(null)));
    // What Pi says of a turn that nobody started here belongs to nobody.
    if (!current && /^(?:agent|turn|message|tool|auto_retry)_/.test(textOf(record['type']))) return;
    const events = teller.receive(record);
    events.forEach(onEvent);
    if (record['type'] === 'message_end') void checkStored();
    if (events.some(turnOutcomeOf)) {
      if (turn === current) turn = null;
      void checkStored();
    }
  }

  // The application's own decision comes first and needs no turn. Everything that is left for the
  // user needs a running, uninterrupted turn and is otherwise cancelled at once, so that Pi does
  // not wait for an answer nobody will give.
  function receiveDialog(dialog: Fields): void {
    const rpcId = String(dialog['id']);
    const decided = settings.confirm?.(dialog);
    if (decided) {
      // The decision may come after the connection has closed, and then reply would throw.
      const answer = (confirmed: boolean) =>
        session?.isOpen() && reply({ type: 'extension_ui_response', id: rpcId, confirmed });
      // A decision that fails counts as a no.
      return void decided.catch(() => false).then(answer);
    }
    // It may cross the word to stop.
    if (!turn?.turnId || turn.isInterrupted()) return session?.send(cancelDialog(dialog));
    const approval = settings.readApproval?.(dialog);
    const event = approval
      ? approvals.ask(rpcId, approval, turn.turnId, turn.toolIdOf(approval.toolCallId))
      : dialogs.ask(dialog, turn.turnId);
    if (event) onEvent(event);
  }

  // Dialogs wait for an answer; titles and notifications do not, and other methods are passed
  // over.
  function receiveRequest(request: Fields): void {
    if (isDialog(request)) return receiveDialog(request);
    const { method, title, message, notifyType } = request;
    if (method === 'setTitle' && textOf(title)) {
      onEvent({ type: 'session.updated', payload: { title: textOf(title, 200) } });
    } else if (method === 'notify') {
      const said = textOf(message, 4_000) || `${label} extension notification`;
      // Outside a turn the notification is told with a null turn id.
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

  // Refuses a second prompt while a turn is set. The returned id is the one that steering and
  // interrupting must name.
  const startTurn: AgentAdapter['startTurn'] = async ({ prompt, references, ...choices }) => {
    if (turn) throw new Error(`A ${label} turn is already running.`);
    const turnId = randomUUID();
    const started = createPiTurn(describeTurn(turnId));
    // Taken before the first await, so that a second call made meanwhile is refused.
    turn = started;
    try {
      await choose(choices);
      // A command goes without instructions, and since the reminder is not asked, they stay due
      // for the next ordinary prompt.
      const isCommand = prompt.startsWith('/');
      const instructions = isCommand ? null : await reminder.next();
      const input = await buildPiTurnInput(prompt, references, instructions);
      const connection = connected();
      // Told only once the choices and the input are ready, and before the prompt is sent: a
      // failure in preparing announces no turn, and what Pi says of this prompt comes after its
      // start.
      onEvent(started.event('turn.started', {}));
      await submit(connection, started, input);
      return { turnId };
    } catch (error) {
      // The prompt that carried the instructions may never have been read, so they must not count
      // as given.
      reminder.forget();
      if (turn === started) turn = null;
      throw error;
    }
  };

  /** Completes at the first sign that Pi has read the prompt. A command of an extension answers only when it is done. */
  async function submit(connection: AgentConnection, started: PiTurn, input: object): Promise<void> {
    const seen = Promise.withResolvers<'seen'>();
    // Must be in place before the request goes out, or an early record would be missed.
    firstSign = () => seen.resolve('seen');
    const answer = connection.request('prompt', input, { timeoutMs: 0 });
    answer.then(
      (value) => void endHandledPrompt(connection, started, value),
      () => {}, // told below, or by the end of the connection
    );
    const patience = new AbortController();
    const late = delay(FIRST_SIGN_MS, 'late' as const, { signal: patience.signal, ref: false });
    late.catch(() => {});
    // Whichever comes first decides: the answer, any record, or 20 seconds of silence. A refusal
    // of the prompt rejects here and so fails startTurn. Afterwards the timer is stopped and later
    // records no longer count as a sign.
    const sign = await Promise.race([answer, seen.promise, late]).finally(() => {
      firstSign = null;
      patience.abort();
    });
    if (sign === 'late') {
      // A silent program is given up. Closing ends the pending request, and awaiting it passes
      // that error on to startTurn.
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
    // If the state cannot be read, Pi is taken to be still at work and the turn is left alone. The
    // turn is compared again afterwards, because it may have ended during the request.
    const now = await readState(connection).catch(() => ({ isStreaming: true }));
    if (now['isStreaming'] === true || turn !== started) return;
    turn = null;
    started.settle().forEach(onEvent);
  }

  // Guards against a late call that names a turn which has ended or been replaced.
  function turnThatRuns(turnId: string): PiTurn {
    if (turn?.turnId === turnId) return turn;
    throw new Error(`That ${label} turn is no longer running.`);
  }

  const steerTurn: AgentAdapter['steerTurn'] = async ({ turnId, message, references }) => {
    turnThatRuns(turnId);
    await connected().request('steer', await buildPiTurnInput(message, references));
    // Still the same turn after the request, so Pi has the message in time.
    if (turn?.turnId === turnId) return;
    // It had just ended, and Pi would keep the word to itself until the next prompt.
    if ((await clearQueue()) > 0) turnThatRuns(turnId);
  };

  async function interruptTurn({ turnId }: { readonly turnId: string }): Promise<number> {
    // Marked first, so that a dialog arriving during the requests below is cancelled instead of
    // shown. The turn itself stays set until Pi's records bring its outcome.
    turnThatRuns(turnId).interrupt();
    approvals.cancelAll();
    dialogs.cancelAll();
    // What was said during the turn would else be done in the next one.
    const unread = await clearQueue();
    await connected().request('abort');
    return unread;
  }

  /** Answers how many prompts Pi has not read. */
  async function clearQueue(): Promise<number> {
    // A failed request counts as nothing unread, so that an interruption still goes on to the
    // abort.
    const { steering } = fieldsOf(
      await connected()
        .request('clear_queue')
        .catch(() => null),
    );
    return listOf(steering).length;
  }

  // Runs between turns, so its progress is told by the idle teller. It may take long, hence no
  // time limit.
  async function compactSession(): Promise<void> {
    if (turn) throw new Error(`Stop the active ${label} turn before compacting the session.`);
    await connected().request('compact', {}, { timeoutMs: 0 });
  }

  async function readHistory(): Promise<AgentHistoryRead> {
    const connection = connected();
    // Entries are preferred because they show which branch is current. If the request fails or
    // brings no list, the plain messages serve instead, and the history is marked "unverified"
    // unless joining the turns found another gap.
    const entries = await connection.request('get_entries').then(activeBranch, () => null);
    const messages = entries ?? recordsOf(fieldsOf(await connection.request('get_messages'))['messages']);
    const read = joinTurns(readPiTurns(messages.map(withOwnWords), { namespace, label }));
    return { ...read, gap: read.gap ?? (entries === null ? 'unverified' : null) };
  }

  // Stored means that Pi names an absolute path to a regular file that is not empty.
  async function isStored(): Promise<boolean> {
    const { sessionFile } = await readState(connected());
    const file = textOf(sessionFile);
    if (!isAbsolute(file)) return false;
    const details = await stat(file);
    return details.isFile() && details.size > 0;
  }

  return {
    open,
    readHistory,
    startTurn,
    steerTurn,
    interruptTurn,
    compactSession,
    resolveApproval: approvals.decide,
    resolveQuestion: dialogs.answer,
    // What goes as a picture is sent as data, so only the other references are named by path.
    namesPath: (reference) => !goesAsPicture(reference),
    terminate: programs.terminate,
    async dispose() {
      // Cancelling has to send replies, which is possible only while the connection is open.
      if (session?.isOpen()) dialogs.cancelAll();
      turn = null;
      await programs.dispose();
    },
  };
}

/** The messages from the first to the current one; those of branches that were left stay out. */
function activeBranch(answer: unknown): Fields[] | null {
  // Walks from the leaf to the root by parent ids. With entries 2 and 3 both under 1 and the leaf
  // at 3, it collects 3 and 1, and 2 stays out. The bound on the length ends the walk if the
  // parents form a circle.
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
  // Collected from the newest back, so the order is turned round before everything but the
  // conversation's messages is dropped.
  return branch
    .toReversed()
    .filter(({ type }) => type === 'message')
    .map(({ message }) => fieldsOf(message))
    .filter(({ role }) => role !== 'system');
}

/** Without what the application had added to the user's words. */
function withOwnWords(message: Fields): Fields {
  // Content may be a plain string or a list of parts; in a list only the texts are unwrapped, and
  // pictures pass through unchanged.
  const { role, content } = message;
  if (role !== 'user') return message;
  if (typeof content === 'string') return { ...message, content: unwrapPrompt(content) };
  const parts = recordsOf(content).map((part) =>
    typeof part['text'] === 'string' ? { ...part, text: unwrapPrompt(part['text']) } : part,
  );
  return { ...message, content: parts };
}
