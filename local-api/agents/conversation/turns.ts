import { randomUUID } from 'node:crypto';
import { checkReferenceCapabilities } from '#shared/agents/contract/reference-input.ts';
import type { AgentCommandKind, AgentCommandRequest } from '#shared/agents/contract/requests.ts';
import type { AgentControlStartIntent } from '#shared/agents/contract/session-control.ts';
import { isFields } from '#shared/fields.ts';
import { redactSecretText } from '../agent-events/redaction.ts';
import type { AgentReceivedCommand, AgentSubmissionIdentity } from '../domain/control/control-input.ts';
import type { AgentPreparedReference } from '../runtimes/runtime-port.ts';
import { cancelRequests } from './adapter-events.ts';
import type { Choices } from './choices.ts';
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
type Given<Kind extends AgentCommandKind> = AgentCommandRequest<Kind> & {
  readonly preparedReferences?: readonly AgentPreparedReference[];
};

export type AgentTurns = ReturnType<typeof createAgentTurns>;

export function createAgentTurns(conversation: Conversation) {
  const { actor, adapter, journal, privatePaths } = conversation;
  const waiting = new Map<string, PreparedStart>();
  let isDraining = false;
  actor.subscribe(() => queueMicrotask(() => void sendNext()));

  /** Completes when the agent has taken it, or it waits for its turn. */
  async function dispatch(request: AgentCommandRequest): Promise<void> {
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

  async function startTurn(request: Given<'start'>): Promise<void> {
    conversation.requireConnected();
    const { commandId, preparedReferences: references = [], promptMentions = [] } = request;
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
    if (request.prompt.trim() === '' && references.length === 0) throw new Error('Write a message first.');

    const start: PreparedStart = {
      commandId,
      operationId: randomUUID(),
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
    if (isBusy) waiting.set(commandId, start);
    const status = isBusy ? 'queued' : 'dispatching';
    receive({ commandId, kind: 'start', status, operationId: start.operationId, intent });
    if (!isBusy) await deliver(start);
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

  async function deliver(start: PreparedStart): Promise<void> {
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
    } catch (error) {
      // The agent has begun the turn all the same.
      if (findRecord(commandId)?.status === 'accepted') return;
      const message = redactSecretText(error instanceof Error ? error.message : error);
      if (isDeliveryOutcomeUnknown(error)) {
        actor.dispatch({ type: 'submission.outcome-unknown', ...identity, error: message });
        return;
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
    /** Throws what keeps it from being sent at all. */
    check(): void;
    tell(): Promise<void> | void;
    onAccepted?(): void;
  }

  /** Sends what concerns the running turn. */
  async function send({ request, check, tell, onAccepted }: Command): Promise<void> {
    conversation.requireConnected();
    check();
    const { kind, commandId } = request;
    const operationId = randomUUID();
    const turnId = 'turnId' in request ? request.turnId : null;
    const requestId = 'requestId' in request ? request.requestId : null;
    receive({ commandId, kind, status: 'dispatching', operationId, targetTurnId: turnId, requestId });
    try {
      await tell();
    } catch (error) {
      const message = redactSecretText(error instanceof Error ? error.message : error);
      const status = isDeliveryOutcomeUnknown(error) ? 'outcome-unknown' : 'rejected';
      actor.dispatch({ type: `command.${status}`, commandId, operationId, error: message });
      if (status === 'rejected') throw error;
      return;
    }
    if (actor.dispatch({ type: 'command.accepted', commandId, operationId, turnId })) onAccepted?.();
  }

  function requireActiveTurn(turnId: string): void {
    if (actor.control().execution.activeTurnId === turnId) return;
    throw new Error('That Agent turn is no longer running.');
  }

  async function steerTurn(request: Given<'steer'>): Promise<void> {
    const { turnId, message, promptMentions = [], preparedReferences: references = [] } = request;
    await send({
      request,
      check() {
        requireActiveTurn(turnId);
        requireSupported(references);
        if (references.length > 0 && !conversation.capabilities()?.referenceInputs.steer) {
          throw new Error('The active Agent runtime does not support references while steering.');
        }
        if (conversation.capabilities()?.steer && adapter.steerTurn) return;
        throw new Error('The active Agent runtime does not support steering a running turn.');
      },
      async tell() {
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

  async function interruptTurn(request: AgentCommandRequest<'interrupt'>): Promise<void> {
    const { turnId } = request;
    const isUnderWay = actor
      .control()
      .commands.some(
        ({ kind, targetTurnId, status }) =>
          kind === 'interrupt' && targetTurnId === turnId && status === 'dispatching',
      );
    await send({
      request,
      check: () => requireActiveTurn(turnId),
      async tell() {
        conversation.expectInterrupt(turnId);
        if (!isUnderWay) await adapter.interruptTurn({ turnId });
      },
      onAccepted: () => cancelRequests(journal, 'turn-interrupted', turnId),
    });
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

  async function answerApproval(request: AgentCommandRequest<'approval'>): Promise<void> {
    const { requestId, turnId, decision } = request;
    await send({
      request,
      check: () => requireOpenRequest('approvals', requestId, turnId),
      async tell() {
        if (!adapter.resolveApproval) throw new Error('The active Agent runtime does not ask for approval.');
        const threadId = journal.source().providerSessionId ?? '';
        await adapter.resolveApproval({ requestId, decision, threadId, turnId });
      },
      onAccepted: () => resolve('approvals', requestId, { decision }),
    });
  }

  async function answerQuestion(request: AgentCommandRequest<'question'>): Promise<void> {
    const { requestId, turnId, answers } = request;
    const rows = (answers ?? []).map((row) => row.filter((text) => text.trim() !== ''));
    const isRejected = rows.length === 0;
    await send({
      request,
      check: () => requireOpenRequest('questions', requestId, turnId),
      async tell() {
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

/** Whether the agent may have done what it did not confirm. */
function isDeliveryOutcomeUnknown(error: unknown): boolean {
  return isFields(error) && error['deliveryOutcome'] === 'unknown';
}
