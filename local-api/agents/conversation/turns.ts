import { checkReferenceCapabilities } from '#shared/agents/contract/reference-input.ts';
import type { AgentCommandRequest, AgentCommandRequestOf } from '#shared/agents/contract/requests.ts';
import type { AgentCommandReceipt } from '#shared/agents/contract/responses.ts';
import type { AgentCommandKind, AgentControlStartIntent } from '#shared/agents/contract/session-control.ts';
import { redactSecretText } from '../agent-events/redaction.ts';
import type { AgentReceivedCommand, AgentSubmissionIdentity } from '../domain/control/control-input.ts';
import type { AgentPreparedReference } from '../runtimes/runtime-port.ts';
import { cancelRequests } from './adapter-events.ts';
import type { Choices } from './choices.ts';
import {
  commandFingerprint,
  commandIdentity,
  isDeliveryOutcomeUnknown,
  operationIdentity,
  repeatedCommand,
  requireCommandPreconditions,
} from './command-identity.ts';
import { compilePrompt } from './compile-prompt.ts';
import type { Conversation } from './conversation.ts';

/*
 * What the user tells an agent: a prompt, a word during a turn, to stop, and answers. Each is written down before the agent
 * hears of it, and settled by what the agent says. Prompts that come during a turn wait for its end.
 */

const MAX_QUEUED = 20;

interface PreparedStart {
  readonly commandId: string;
  readonly operationId: string;
  readonly intent: AgentControlStartIntent;
  readonly choices: Choices;
  readonly references: readonly AgentPreparedReference[];
  /** With the paths of what it mentions. */
  readonly prompt: string;
}

/** `references` were authorised by the main process; a page cannot name files of its own accord. */
type Given<Kind extends AgentCommandKind> = AgentCommandRequestOf<Kind> & {
  readonly preparedReferences?: readonly AgentPreparedReference[];
};

export type AgentTurns = ReturnType<typeof createAgentTurns>;

export function createAgentTurns(conversation: Conversation) {
  const { actor, adapter, journal, privatePaths } = conversation;
  const waiting = new Map<string, PreparedStart>();
  let isDraining = false;
  actor.subscribe(() => queueMicrotask(() => void sendNext()));

  async function dispatch(request: AgentCommandRequest): Promise<AgentCommandReceipt> {
    requireCommandPreconditions(request, actor.control());
    switch (request.kind) {
      case 'start':
        return startTurn(request);
      case 'steer':
        return steerTurn(request);
      case 'interrupt':
        return interruptTurn(request);
      case 'approval':
        return answerApproval(request);
      case 'question':
        return answerQuestion(request);
    }
  }

  async function startTurn(request: Given<'start'>): Promise<AgentCommandReceipt> {
    conversation.requireConnected();
    const { preparedReferences: references = [], promptMentions = [] } = request;
    requireSupported(references);
    const { model = null, effort = null, mode = null } = request;
    const choices = conversation.choose({ model, effort, mode });
    const intent: AgentControlStartIntent = {
      prompt: request.prompt,
      ...(request.recoveryOfTurnId && { recoveryOfTurnId: request.recoveryOfTurnId }),
      promptMentions,
      referenceDisplays: references.map(({ display }) => display),
      model: choices.model,
      effort: choices.effort,
      mode: choices.mode,
    };
    const fingerprint = commandFingerprint('start', intent);
    const repeated = repeatedCommand(actor.control(), request.commandId, 'start', fingerprint);
    if (repeated) return repeated;
    if (request.prompt.trim() === '' && references.length === 0) throw new Error('Write a message first.');

    const start: PreparedStart = {
      commandId: commandIdentity(request.commandId),
      operationId: operationIdentity(),
      intent,
      choices,
      references,
      prompt: compilePrompt(request.prompt, promptMentions, references, adapter),
    };
    const { execution, queue, commands } = actor.control();
    const isStopping = commands.some(({ kind, status }) => kind === 'interrupt' && status === 'dispatching');
    const isBusy = execution.activeTurnId !== null || execution.status === 'starting' || isStopping;
    if (isBusy && !conversation.capabilities()?.queue) {
      throw new Error('An Agent turn is already running or stopping.');
    }
    if (isBusy && queue.length >= MAX_QUEUED) throw new Error(`Agent prompt queue is full (${MAX_QUEUED}).`);
    conversation.nameAfter(request.prompt);
    const { commandId, operationId } = start;
    if (isBusy) waiting.set(commandId, start);
    receive({
      commandId,
      kind: 'start',
      status: isBusy ? 'queued' : 'dispatching',
      operationId,
      intentFingerprint: fingerprint,
      intent,
    });
    return isBusy ? { commandId, turnId: execution.activeTurnId, status: 'queued' } : deliver(start);
  }

  function receive(command: AgentReceivedCommand): void {
    actor.dispatch({ type: 'command.received', command });
  }

  /** Sends the first that waits, when the conversation can take it. */
  async function sendNext(): Promise<void> {
    const [commandId] = actor.control().queue;
    if (isDraining || commandId === undefined) return;
    const start = waiting.get(commandId);
    if (!start) {
      actor.dispatch({ type: 'command.cancelled', commandId, error: 'queued-command-payload-unavailable' });
      return;
    }
    const { operationId } = start;
    const { adapterGeneration } = actor.control();
    const isTaken = actor.dispatch({
      type: 'queue.dispatch-reserved',
      commandId,
      operationId,
      adapterGeneration,
    });
    if (!isTaken) return;
    isDraining = true;
    waiting.delete(commandId);
    await deliver(start).catch(() => {}); // its record says what became of it
    isDraining = false;
    await sendNext();
  }

  async function deliver(start: PreparedStart): Promise<AgentCommandReceipt> {
    const { commandId, operationId, intent, choices, references, prompt } = start;
    const { adapterGeneration } = actor.control();
    const identity: AgentSubmissionIdentity = { commandId, operationId, adapterGeneration };
    const { promptMentions = [], referenceDisplays = [] } = intent;
    const submission = { ...identity, prompt: intent.prompt, promptMentions, referenceDisplays };
    if (!actor.dispatch({ type: 'submission.prepared', submission })) {
      throw new Error('The Agent start operation is no longer current.');
    }
    notePrivatePaths(references);
    const userMessageId = findRecord(commandId)?.userMessageId ?? commandId;
    try {
      const { turnId } = await adapter.startTurn({
        ...choices,
        prompt,
        clientUserMessageId: userMessageId,
        references,
      });
      const terminalOutcome = actor.terminalOutcome(turnId);
      if (!terminalOutcome && actor.control().execution.activeTurnId !== turnId) {
        const payload = { status: 'running', submissionId: commandId, userMessageId };
        actor.appendEvent(journal.source(), { type: 'turn.started', turnId, payload });
      }
      actor.dispatch({ type: 'submission.accepted', ...identity, turnId, userMessageId, terminalOutcome });
      return { commandId, turnId, status: findRecord(commandId)?.status ?? 'accepted' };
    } catch (error) {
      const record = findRecord(commandId);
      // The agent has begun the turn all the same.
      if (record?.status === 'accepted')
        return { commandId, turnId: record.targetTurnId, status: 'accepted' };
      const message = redactSecretText(error instanceof Error ? error.message : error);
      if (isDeliveryOutcomeUnknown(error)) {
        actor.dispatch({ type: 'submission.outcome-unknown', ...identity, error: message });
        return { commandId, turnId: null, status: 'outcome-unknown' };
      }
      forgetPrivatePaths(references);
      actor.dispatch({ type: 'submission.abandoned', ...identity });
      actor.dispatch({ type: 'command.rejected', commandId, operationId, error: message });
      throw new Error(message, { cause: error });
    }
  }

  function findRecord(commandId: string) {
    return actor.control().commands.find((command) => command.commandId === commandId);
  }

  function notePrivatePaths(references: readonly AgentPreparedReference[]): void {
    for (const { kind, path, displayName } of references) {
      if (kind === 'staged-attachment') privatePaths.set(path, displayName);
    }
  }

  /** What the agent has refused goes back to the draft. */
  function forgetPrivatePaths(references: readonly AgentPreparedReference[]): void {
    for (const { path } of references) privatePaths.delete(path);
  }

  function requireSupported(references: readonly AgentPreparedReference[]): void {
    if (references.length === 0) return;
    const displays = references.map(({ display, ...reference }) => ({ ...display, ...reference }));
    const [refusal] = checkReferenceCapabilities(
      displays,
      conversation.capabilities()?.referenceInputs,
    ).filter((each) => each !== null);
    if (refusal) throw Object.assign(new Error(refusal.message), { code: refusal.code });
  }

  interface Command {
    readonly request: AgentCommandRequest;
    readonly intent: unknown;
    /** Throws what keeps it from being sent at all. */
    check(): void;
    send(): Promise<void> | void;
    onAccepted?(): void;
  }

  /** Sends what concerns the running turn, once. */
  async function send({
    request,
    intent,
    check,
    send: deliverCommand,
    onAccepted,
  }: Command): Promise<AgentCommandReceipt> {
    const { kind } = request;
    const fingerprint = commandFingerprint(kind, intent);
    const repeated = repeatedCommand(actor.control(), request.commandId, kind, fingerprint);
    if (repeated) return repeated;
    conversation.requireConnected();
    check();
    const commandId = commandIdentity(request.commandId);
    const operationId = operationIdentity();
    const turnId = 'turnId' in request ? request.turnId : null;
    const requestId = 'requestId' in request ? request.requestId : null;
    receive({
      commandId,
      kind,
      status: 'dispatching',
      operationId,
      targetTurnId: turnId,
      requestId,
      intentFingerprint: fingerprint,
    });
    try {
      await deliverCommand();
    } catch (error) {
      const message = redactSecretText(error instanceof Error ? error.message : error);
      const status = isDeliveryOutcomeUnknown(error) ? 'outcome-unknown' : 'rejected';
      actor.dispatch({ type: `command.${status}`, commandId, operationId, error: message });
      if (status === 'rejected') throw error;
      return { commandId, turnId, status };
    }
    const isAccepted = actor.dispatch({ type: 'command.accepted', commandId, operationId, turnId });
    if (!isAccepted) return { commandId, turnId, status: 'outcome-unknown' };
    onAccepted?.();
    return { commandId, turnId, status: 'accepted' };
  }

  function requireActiveTurn(turnId: string): void {
    if (actor.control().execution.activeTurnId === turnId) return;
    throw new Error('That Agent turn is no longer running.');
  }

  async function steerTurn(
    request: Given<'steer'> & { readonly kind: 'steer' },
  ): Promise<AgentCommandReceipt> {
    const { turnId, message, promptMentions = [], preparedReferences: references = [] } = request;
    return send({
      request,
      intent: { turnId, message, promptMentions, references: references.map(({ id }) => id) },
      check() {
        requireActiveTurn(turnId);
        requireSupported(references);
        if (references.length > 0 && !conversation.capabilities()?.referenceInputs.steer) {
          throw new Error('The active Agent runtime does not support references while steering.');
        }
        if (conversation.capabilities()?.steer && adapter.steerTurn) return;
        throw new Error('The active Agent runtime does not support steering a running turn.');
      },
      async send() {
        notePrivatePaths(references);
        const text = compilePrompt(message, promptMentions, references, adapter);
        try {
          await adapter.steerTurn?.({ turnId, message: text, references });
        } catch (error) {
          if (!isDeliveryOutcomeUnknown(error)) forgetPrivatePaths(references);
          throw error;
        }
      },
      onAccepted() {
        actor.appendEvent(journal.source(), {
          type: 'user.message',
          turnId,
          payload: {
            text: message,
            submissionId: request.commandId,
            referenceDisplays: references.map(({ display }) => display),
            promptMentions,
          },
        });
      },
    });
  }

  async function interruptTurn(
    request: AgentCommandRequest & { readonly kind: 'interrupt' },
  ): Promise<AgentCommandReceipt> {
    const { turnId } = request;
    const isUnderWay = actor
      .control()
      .commands.some(
        ({ kind, targetTurnId, status }) =>
          kind === 'interrupt' && targetTurnId === turnId && status === 'dispatching',
      );
    const receipt = await send({
      request,
      intent: { turnId },
      check: () => requireActiveTurn(turnId),
      async send() {
        conversation.expectInterrupt(turnId);
        if (!isUnderWay) await adapter.interruptTurn({ turnId });
      },
      onAccepted: () => cancelRequests(journal, 'turn-interrupted', turnId),
    });
    return receipt;
  }

  /** One answer at a time: a second click says nothing new. */
  function requireOpenRequest(list: 'approvals' | 'questions', requestId: string, turnId: string): void {
    const { interaction, commands } = actor.control();
    const blocker = interaction[list].find((each) => each.requestId === requestId);
    if (!blocker) throw new Error('This request is stale or already resolved.');
    if (blocker.turnId !== turnId) throw new Error('The answer does not match the active request.');
    const isAnswered = commands.some(
      (command) =>
        command.requestId === requestId &&
        ['dispatching', 'accepted', 'outcome-unknown'].includes(command.status),
    );
    if (!isAnswered) return;
    throw new Error('A response to this Agent request is already being delivered or awaiting confirmation.');
  }

  async function answerApproval(
    request: AgentCommandRequest & { readonly kind: 'approval' },
  ): Promise<AgentCommandReceipt> {
    const { requestId, turnId, decision } = request;
    return send({
      request,
      intent: { requestId, turnId, decision },
      check: () => requireOpenRequest('approvals', requestId, turnId),
      async send() {
        if (!adapter.resolveApproval) throw new Error('The active Agent runtime does not ask for approval.');
        const threadId = journal.source().providerSessionId ?? '';
        await adapter.resolveApproval({ requestId, decision, threadId, turnId });
      },
      onAccepted: () => resolve('approvals', requestId, { decision }),
    });
  }

  async function answerQuestion(
    request: AgentCommandRequest & { readonly kind: 'question' },
  ): Promise<AgentCommandReceipt> {
    const { requestId, turnId, answers, answer, rejected = false } = request;
    const rows = answerRows(answers ?? answer ?? null);
    const isRejected = rejected || rows.length === 0;
    return send({
      request,
      intent: { turnId, requestId, rows, rejected },
      check: () => requireOpenRequest('questions', requestId, turnId),
      async send() {
        if (!adapter.resolveQuestion)
          throw new Error('The active Agent runtime does not support structured questions.');
        await adapter.resolveQuestion({ requestId, answers: rows, rejected: isRejected, turnId });
      },
      onAccepted: () => resolve('questions', requestId, { resolution: isRejected ? 'rejected' : 'answered' }),
    });
  }

  /** Some agents say themselves that a request was answered. */
  function resolve(list: 'approvals' | 'questions', requestId: string, result: object): void {
    const blocker = actor.control().interaction[list].find((each) => each.requestId === requestId);
    if (!blocker) return;
    const { turnId, itemId } = blocker;
    const type = list === 'approvals' ? 'approval.resolved' : 'question.resolved';
    actor.appendEvent(journal.source(), { type, turnId, itemId, payload: { requestId, ...result } });
  }

  return { dispatch };
}

type Answer = NonNullable<AgentCommandRequestOf<'question'>['answers' | 'answer']>;

/** One row for each question; a single text answers the first. */
function answerRows(answer: Answer | null): readonly (readonly string[])[] {
  if (answer === null) return [];
  if (typeof answer === 'string') return [[answer]];
  return answer
    .map((row) => (typeof row === 'string' ? [row] : row))
    .map((row) => row.filter((text) => text.trim() !== ''));
}
