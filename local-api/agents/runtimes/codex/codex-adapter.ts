/*
 * Drives one Codex conversation over JSON-RPC. Opening starts the program, greets it, and starts
 * or resumes a thread; from then on each incoming record passes through receive, which answers
 * requests and turns notifications into events. The connection, the thread id and the active turn
 * are shared by nearly all functions here, so opening must come before any turn. A turn may also
 * be made here, with a "codex:" id, to hold a question while Codex itself runs none.
 */
import { randomUUID } from 'node:crypto';
import { codedError } from '#shared/coded-error.ts';
import { isPicture } from '#shared/agents/contract/reference-input.ts';
import { agentContractLimits } from '#shared/agents/contract/constants.ts';
import type { AgentOffer } from '#shared/agents/contract/runtime.ts';
import { fieldsOf, type Fields } from '#shared/fields.ts';
import { eventsOfTurn, turnOutcomeOf } from '../../agent-events/agent-event.ts';
import { textOf } from '../../protocols/agent-records.ts';
import { sortFiles } from '../../protocols/prompt-files.ts';
import { wrapPrompt } from '../../security/prompt-wrapping.ts';
import { expectGreeting, type AgentConnection } from '../../transports/agent-connection.ts';
import { createAgentPrograms, endProgram } from '../../transports/agent-programs.ts';
import { jsonRpcDialect, METHOD_NOT_FOUND } from '../../transports/json-rpc-dialect.ts';
import {
  conversationGone,
  type AgentAdapter,
  type AgentAdapterOptions,
  type AgentPreparedReference,
  type AgentTurnInput,
} from '../agent-adapter.ts';
import { createStoredCheck, nativeId } from '../agent-history.ts';
import { createGitProgramsQuestion } from '../git-programs-question.ts';
import { createCodexEvents } from './codex-events.ts';
import { listCodexThreads, readCodexThread, type CodexRequest } from './codex-history.ts';
import { codexModels } from './codex-models.ts';
import { createCodexRequests, isCodexQuestion } from './codex-requests.ts';
import { createCodexWork } from './codex-work.ts';

/*
 * The user's own Codex, spoken to through its server for applications: one program for one conversation, and a short-lived
 * one for each look at what it keeps.
 */

/** By itself, Codex may have a model answer what it would ask the user. */
const PERMISSIONS = {
  approvalPolicy: 'on-request',
  approvalsReviewer: 'user',
  sandbox: 'workspace-write',
};
/**
 * By these words open tells a thread that is gone from any other failure, which it passes on as it
 * came.
 */
const GONE = /no rollout found for thread id/iu;
const CAPABILITIES = {
  fork: true,
  forkBeforePrompt: true,
  compaction: true,
  steer: true,
  steerWithFiles: false,
  maxPictureBytes: agentContractLimits.maxReferenceBytes, // it reads them itself
};

/**
 * The raw connection is for messages that await no answer; request waits for one and returns its
 * fields.
 */
interface Started {
  readonly connection: AgentConnection;
  readonly request: CodexRequest;
}

/**
 * Keeps the state of one conversation in this closure. The helpers get the thread id and the
 * session through functions, because both are set only when the conversation opens; passed as
 * values, they would stay empty.
 */
export function createCodexAdapter({
  appVersion,
  program,
  workspaceRoot,
  onEvent,
  onExit,
  onStored,
}: AgentAdapterOptions): AgentAdapter {
  const programs = createAgentPrograms({ id: 'codex', displayName: 'Codex' }, program, workspaceRoot);
  const requests = createCodexRequests(
    () => threadId,
    (id, result) => session?.connection.send({ jsonrpc: '2.0', id, result }),
    onEvent,
  );
  // The conversation counts as stored once its id is in the first page of threads listed for this
  // project. This asks over the running connection and not, as listConversations does, through a
  // program of its own.
  const checkStored = createStoredCheck(async () => {
    const { connection } = connected();
    const ask: CodexRequest = async (method, params) =>
      fieldsOf(await connection.request(method, params, { timeoutMs: 0 })); // its work does not end for that
    const { sessions } = await listCodexThreads(ask, workspaceRoot, null);
    return sessions.some(({ providerSessionId }) => providerSessionId === threadId);
  }, onStored);
  const tell = createCodexEvents();
  const work = createCodexWork(() => threadId);
  const gitPrograms = createGitProgramsQuestion(workspaceRoot, 'comparing', onEvent);
  // Null until the greeting is over; use connected() wherever an open connection is required.
  let session: Started | null = null;
  // Empty until a new thread has got its id from Codex; for a stored one it is known before the
  // program starts.
  let threadId = '';
  // Names a turn of Codex or one made here. While it is set, startTurn and compactSession refuse.
  let activeTurnId: string | null = null;
  /** Made here, because a helper in the background asks while nothing else happens: with the answer it is over. */
  let questionTurnId: string | null = null;
  let isResumed = false;

  // Returns only after the handshake: initialize has to be answered, and initialized sent, before
  // any other request goes out.
  async function start(
    onRecord: (record: Fields) => void,
    onProgramExit?: AgentAdapterOptions['onExit'],
  ): Promise<Started> {
    const connection = programs.start({
      dialect: jsonRpcDialect('Codex app-server'),
      args: ['app-server', '--listen', 'stdio://'],
      onRecord,
      onExit: onProgramExit,
    });
    const request: CodexRequest = async (method, params) =>
      fieldsOf(await connection.request(method, params));
    const greeting = request('initialize', {
      clientInfo: { name: 'marrovek_desktop', title: 'MarroVek Desktop', version: appVersion },
      // Without it, versions of some time ago open no stored thread.
      capabilities: { experimentalApi: true, requestAttestation: false },
    });
    await expectGreeting(connection, greeting);
    connection.send({ jsonrpc: '2.0', method: 'initialized' });
    return { connection, request };
  }

  // Throws both before opening and after the program has gone, so callers need no check of their
  // own.
  function connected(): Started {
    if (session?.connection.isOpen()) return session;
    throw new Error('Codex is not connected.');
  }

  /** Runs with a program of its own, which ends with it. */
  async function look<Result>(read: (request: CodexRequest) => Promise<Result>): Promise<Result> {
    const { connection, request } = await start(() => {});
    // The program is ended after a failed read too, and the result or the error still reaches the
    // caller.
    return read(request).finally(() => endProgram(connection));
  }

  // Asks for three things at once. A configuration that cannot be read counts as empty, while a
  // failure of the account or the models fails the opening.
  async function askForOffer(request: CodexRequest): Promise<AgentOffer> {
    const [{ account, requiresOpenaiAuth }, models, { config }] = await Promise.all([
      request('account/read', { refreshToken: false }),
      request('model/list', { limit: 100, includeHidden: false }),
      request('config/read', { includeLayers: false }).catch((): Fields => ({})),
    ]);
    // A missing account alone is no error: where Codex needs no OpenAI sign-in, the offer is made
    // without one.
    if (!account && requiresOpenaiAuth === true) {
      throw codedError('AUTHENTICATION_REQUIRED', 'Nobody is signed in to Codex.');
    }
    return {
      models: codexModels(models, fieldsOf(config)),
      modes: [],
      commands: [],
      capabilities: CAPABILITIES,
    };
  }

  const open: AgentAdapter['open'] = async (stored, { model }) => {
    isResumed = stored !== null;
    // Set before the program starts, because receive compares the thread of each record with it.
    threadId = stored ?? '';
    session = await start(receive, onExit);
    const { request } = session;
    const offer = await askForOffer(request);
    // A model that is not in the offer is left out of the request, so the choice falls to Codex.
    const isOffered = offer.models.some((each) => each.model === model);
    // Codex runs in the project already. Were it named here, it would count as trusted from now on, in the user's terminal
    // too, and Codex would start the programs that its settings name.
    const params = { ...PERMISSIONS, ...(isOffered && { model }) };
    // A new thread is not ephemeral, so that it can be resumed later. A resumed one comes without
    // its turns, which readHistory fetches.
    const { thread } = await (
      stored === null
        ? request('thread/start', { ...params, ephemeral: false, threadSource: 'marrovek-desktop' })
        : request('thread/resume', { ...params, threadId: stored, excludeTurns: true })
    ).catch((error: unknown) => {
      throw GONE.test(String(error)) ? conversationGone('Codex') : error;
    });
    const { id, name } = fieldsOf(thread);
    threadId = requireId(id);
    const title = textOf(name, 200);
    return { ...offer, providerSessionId: threadId, ...(title && { title }) };
  };

  // work and requests note each record before it is sorted. A record with an id wants an answer;
  // the others are notifications. One that names no thread counts as this conversation's, while
  // those of other threads give no events, though work has seen them.
  function receive(record: Fields): void {
    const { id, method: given } = record;
    const method = textOf(given);
    const params = fieldsOf(record['params']);
    work.note(method, params);
    requests.note(method, params);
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
        // The active turn is brought up to date before the event goes out, so a listener that
        // starts the next turn on hearing the end is not refused. A late end of t1 leaves t2
        // active.
        if (event.type === 'turn.started') activeTurnId = event.turnId ?? null;
        if (isEnd && activeTurnId === event.turnId) activeTurnId = null;
        onEvent(event);
        // Checking after each item, too, lets a conversation count as stored before its first turn
        // is over.
        if (isEnd || method === 'item/completed') void checkStored();
        // The turn in which questions stood is over, so those still waiting need another;
        // questionTurn makes one if none is active.
        if (isEnd) requests.askAgain(questionTurn);
      }
    }
  }

  // Gives a question the active turn, or makes one and tells of its start. A second question that
  // comes while the first waits gets the same turn, since the made id is active by then.
  function questionTurn(): string {
    if (activeTurnId !== null) return activeTurnId;
    const turnId = `codex:${randomUUID()}`;
    activeTurnId = turnId;
    questionTurnId = turnId;
    onEvent(eventsOfTurn(turnId)('turn.started', {}));
    return turnId;
  }

  // Completes a made turn once its last question is settled, and does nothing for a turn of Codex.
  // The active id is cleared only if it still names the made turn, as Codex may have started one
  // of its own meanwhile.
  function endQuestion(): void {
    if (questionTurnId === null || requests.isWaiting()) return;
    const turnId = questionTurnId;
    questionTurnId = null;
    if (activeTurnId === turnId) activeTurnId = null;
    onEvent(eventsOfTurn(turnId)('turn.completed', {}));
  }

  // A request that is no known question is refused at once, so that Codex does not wait for an
  // answer that nobody will give.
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

  // If there are no git programs to ask about, the prompt goes out directly and the id is the one
  // Codex gives. Otherwise a made turn starts, its id is returned, and the prompt waits for the
  // user's decision.
  const startTurn: AgentAdapter['startTurn'] = async (turn) => {
    if (activeTurnId !== null) throw new Error('A Codex turn is already running.');
    const commands = await gitPrograms.find();
    if (commands.length === 0) return sendPrompt(turn);
    const turnId = `codex:${randomUUID()}`;
    activeTurnId = turnId;
    onEvent(eventsOfTurn(turnId)('turn.started', {}));
    // The turn of Codex takes the place of this one, in which the user is asked.
    const forget = () => void (activeTurnId = null);
    // Not awaited: the caller gets the id of the made turn while the user is still deciding.
    void gitPrograms.sendWhenAllowed(commands, turnId, () => sendPrompt(turn), forget);
    return { turnId };
  };

  // Returns the id that Codex gave the turn. The active turn is not set here but when Codex
  // reports the start, in receive.
  async function sendPrompt(turn: AgentTurnInput): Promise<{ readonly turnId: string }> {
    const { prompt, references, clientUserMessageId, model, effort } = turn;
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
  }

  // While the git question waits, no prompt has been sent, so cancelling it is enough. Codex does
  // not know a made turn, so it is not asked to interrupt one. The questions must be cancelled
  // before endQuestion, which leaves a turn open while any waits. Commands and helpers that
  // outlive the interruption are ended last.
  async function interruptTurn({ turnId }: { readonly turnId: string }): Promise<void> {
    if (gitPrograms.cancel()) return;
    if (turnId !== questionTurnId) await connected().request('turn/interrupt', { threadId, turnId });
    requests.cancelAll();
    endQuestion();
    await work.end(connected().connection);
  }

  return {
    open,
    readHistory: () => readCodexThread(connected().request, threadId),
    // Needs no open conversation, unlike readHistory, because it runs a program of its own.
    listConversations: (cursor) => look((request) => listCodexThreads(request, workspaceRoot, cursor)),
    startTurn,
    // Names the turn that the message is meant for. Files are not passed on, in keeping with the
    // capabilities above.
    async steerTurn({ turnId, message }) {
      const input = inputOf(message, []);
      await connected().request('turn/steer', { threadId, expectedTurnId: turnId, input });
    },
    interruptTurn,
    resolveApproval(requestId, decision) {
      // The git question gets the first look at a decision; one that it takes must not reach the
      // questions of Codex.
      if (gitPrograms.decide(requestId, decision)) return;
      requests.decide(requestId, decision);
      endQuestion();
    },
    resolveQuestion(requestId, rows) {
      requests.answer(requestId, rows);
      endQuestion();
    },
    // Without a place the whole thread is copied; with one, the copy ends with lastTurnId. For
    // turns A, B and C, a place between A and B gives a copy with A alone.
    async forkSession(before) {
      const params = { threadId, excludeTurns: true, ...(before && { lastTurnId: before.lastTurnId }) };
      // Who makes a copy keeps it to itself for as long as it runs.
      const { thread } = await look((request) => request('thread/fork', params));
      return { providerSessionId: requireId(fieldsOf(thread)['id']) };
    },
    async compactSession() {
      if (activeTurnId !== null) throw new Error('Stop the active Codex turn before compacting.');
      await connected().request('thread/compact/start', { threadId });
    },
    // Matches inputOf, where pictures travel as inputs of their own and other files as paths in
    // the prompt.
    namesPath: (reference) => !isPicture(reference),
    terminate: programs.terminate,
    dispose: programs.dispose,
  };
}

/**
 * Fails at once on an answer without a usable id, since such a thread could be neither addressed
 * nor resumed later.
 */
function requireId(value: unknown): string {
  const id = nativeId(value);
  if (id === null) throw new Error('Codex did not return the id of the thread.');
  return id;
}

/** Pictures go by their paths; every other file Codex reads itself, under the path that the prompt names. */
function inputOf(prompt: string, references: readonly AgentPreparedReference[]): readonly object[] {
  const { pictures, paths } = sortFiles(prompt, references, CAPABILITIES.maxPictureBytes);
  const images = pictures.map(({ path }) => ({ type: 'localImage', path }));
  // The text always comes first, and pictures follow in their sorted order; without pictures it is
  // the only input.
  return [{ type: 'text', text: wrapPrompt(prompt, { paths }), text_elements: [] }, ...images];
}
