/*
 * Takes the user's commands, shows them on the display and passes them to the agent's adapter.
 * Prompts go through `startTurn` to `deliver`, at once or by way of `waiting`, from where
 * `sendNext` takes them when nothing is under way. The display holds the running turn, and three
 * flags cover the gaps in which a start, a stop or a compaction has no answer yet. Errors fall
 * into two sorts: a plain refusal can be undone or tried again, while an unknown delivery must not
 * be repeated.
 */
import { codedError, failureOf } from '#shared/coded-error.ts';
import type { AgentDeliveryStatus, AgentPrompt } from '#shared/agents/contract/display.ts';
import { checkReferences } from '#shared/agents/contract/reference-input.ts';
import { showReference } from '#shared/agents/contract/references.ts';
import type { AgentCommandKind, AgentCommandRequest } from '#shared/agents/contract/requests.ts';
import { describeError } from '#shared/describe-error.ts';
import { fieldsOf } from '#shared/fields.ts';
import { eventsOfTurn } from '../agent-events/agent-event.ts';
import { redactSecretText } from '../agent-events/redaction.ts';
import type { AgentPreparedReference } from '../runtimes/agent-adapter.ts';
import { putPart } from '../transcript/parts.ts';
import { showDelivery, withoutPrompt } from '../transcript/prompts.ts';
import { closeRequests, findRequest, markAnswered, showAnswers } from '../transcript/requests.ts';
import type { Choices } from './choices.ts';
import { compilePrompt } from './compile-prompt.ts';
import type { Conversation } from './conversation.ts';

/*
 * What the user tells an agent: a prompt, a word during a turn, to stop, and answers. A prompt shows before the agent hears
 * of it, and one that comes during a turn waits for its end. Nothing is sent twice.
 */

const MAX_QUEUED = 20;

/**
 * What `deliver` needs to send a prompt later, fixed when the user sent it.
 */
interface PreparedStart {
  readonly commandId: string;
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
  const { display, adapter, privatePaths } = conversation;
  // First come, first sent. A prompt in here can still be withdrawn; once it is taken out it
  // cannot.
  const waiting: PreparedStart[] = [];
  /** A prompt is on its way to the agent. */
  let isStarting = false;
  // Holds the next prompt back until the agent has answered the interrupt, even if the turn ends
  // before that.
  let isStopping = false;
  let isCompacting = false;
  // Any change may mean that the turn has ended. The microtask lets the code that made the change
  // finish first, so `sendNext` sees flags that are lowered just after it.
  display.subscribe(() => queueMicrotask(() => void sendNext()));

  /** Completes when the agent has taken it, or it waits for its turn. */
  async function dispatch(request: AgentCommandRequest): Promise<void> {
    conversation.requireConnected();
    switch (request.kind) {
      case 'start':
        return startTurn(request);
      case 'steer':
        return steerTurn(request);
      case 'withdraw':
        return withdraw(request);
      case 'interrupt':
        return interruptTurn(request);
      case 'approval':
        return answer(request, async () => adapter.resolveApproval(request.requestId, request.decision));
      case 'question': {
        // Blank texts go, but an emptied row keeps its place: [[' ', 'Red'], ['']] becomes
        // [['Red'], []]. Without rows the adapter gets null and no answers are shown.
        const rows = request.answers?.map((row) => row.filter((text) => text.trim() !== '')) ?? [];
        return answer(request, async () => {
          await adapter.resolveQuestion(request.requestId, rows.length > 0 ? rows : null);
          if (rows.length > 0) display.change((shown) => showAnswers(shown, request.requestId, rows));
        });
      }
    }
  }

  const isBusy = () => display.get().runningTurnId !== null || isStarting || isStopping || isCompacting;
  const findPrompt = (commandId: string) =>
    display.get().parts.find((part) => part.kind === 'user' && part.submissionId === commandId) as
      | AgentPrompt
      | undefined;

  async function startTurn(request: Given<'start'>): Promise<void> {
    const { commandId, prompt, preparedReferences: references = [], promptMentions = [] } = request;
    // The display is the memory of what has come in, so a command that arrives again ends quietly.
    if (findPrompt(commandId)) return;
    requireSupported(references);
    const { model = null, effort = null, mode = null } = request;
    const choices = conversation.choose({ model, effort, mode });
    if (prompt.trim() === '' && references.length === 0) throw new Error('Write a message first.');
    // Twenty may wait and the next is refused. The checks stand before `showPrompt`, so a refused
    // prompt does not appear.
    if (waiting.length >= MAX_QUEUED) throw codedError('PROMPT_QUEUE_FULL', 'Too many prompts wait.');

    const compiled = compilePrompt(prompt, promptMentions, references, adapter);
    const start = { commandId, choices, references, prompt: compiled };
    conversation.nameAfter(prompt);
    const { recoveryOfTurnId } = request;
    showPrompt(request, {
      text: prompt,
      turnId: null,
      deliveryStatus: isBusy() ? 'queued' : 'dispatching',
      ...(recoveryOfTurnId !== undefined && { recoveryOfTurnId }),
    });
    // Gives the same answer as the look a few lines above: showing the prompt wakes `sendNext`
    // only in a microtask, so status and queue agree.
    if (isBusy()) waiting.push(start);
    else await deliver(start);
  }

  function showPrompt(
    { commandId, preparedReferences = [], promptMentions = [] }: Given<'start' | 'steer'>,
    prompt: Pick<AgentPrompt, 'text' | 'turnId' | 'deliveryStatus' | 'recoveryOfTurnId'>,
  ): void {
    const references = preparedReferences.map(showReference);
    const files = { references, promptMentions };
    const part = {
      kind: 'user',
      id: `user:${commandId}`,
      submissionId: commandId,
      ...prompt,
      ...files,
    } as const;
    display.change((shown) => putPart(shown, part));
  }

  async function sendNext(): Promise<void> {
    if (isBusy() || display.get().hasExited) return;
    // Between this and the raised flag in `deliver` nothing is awaited, so two calls cannot both
    // send.
    const start = waiting.shift();
    if (!start) return;
    try {
      await deliver(start);
    } catch (error) {
      // Nobody waits for the answer any more.
      conversation.returnReferences(start.references.map(({ path }) => path));
      // The notice also changes the display, which wakes `sendNext` for the prompt after this one.
      display.apply({ type: 'notice', payload: { kind: 'error', ...failureOf(error) } });
    }
  }

  /** The user wants to write it differently. */
  function withdraw({ promptId }: AgentCommandRequest<'withdraw'>): void {
    const place = waiting.findIndex(({ commandId }) => commandId === promptId);
    // A place of -1 must not reach `splice`, which would take the last prompt instead.
    const [start] = place < 0 ? [] : waiting.splice(place, 1);
    if (!start) throw codedError('PROMPT_TAKEN', 'The agent has this prompt already.');
    conversation.returnReferences(start.references.map(({ path }) => path));
    display.change((shown) => withoutPrompt(shown, promptId));
  }

  async function deliver({ commandId, choices, references, prompt }: PreparedStart): Promise<void> {
    const show = (status: AgentDeliveryStatus) =>
      display.change((shown) => showDelivery(shown, commandId, status));
    // Asked afresh each time, because events put the turn on the prompt while `startTurn` is still
    // pending.
    const turnOf = () => findPrompt(commandId)?.turnId ?? null;
    // Raised before the first await. Otherwise the `sendNext` that `show` wakes could send a
    // second prompt beside this one.
    isStarting = true;
    show('dispatching');
    // Noted before the agent hears the prompt, since it may tell of these files before it confirms
    // the start.
    notePrivatePaths(references);
    try {
      const input = { ...choices, prompt, clientUserMessageId: commandId, references };
      const { turnId } = await adapter.startTurn(input);
      // Most agents have told of the turn by now, and some have ended since.
      if (turnOf() === null && !display.get().hasExited)
        display.apply(eventsOfTurn(turnId)('turn.started', {}));
    } catch (error) {
      // The agent is gone too, and nothing else is sent.
      if (isDeliveryUnknown(error)) return show('outcome-unknown');
      const turnId = turnOf();
      // Some agents tell of a turn before they refuse it.
      if (turnId !== null) display.apply(eventsOfTurn(turnId)('turn.failed', {}));
      forgetPrivatePaths(references);
      // Follows `turn.failed`, so that the prompt ends as rejected whatever that event made of it.
      show('rejected');
      // Lowered before the microtasks from the changes above run, so they find the way free for
      // the next prompt.
      isStarting = false;
      throw new Error(redactSecretText(describeError(error)), { cause: error });
    }
    isStarting = false;
    // The turn may have ended while the flag was still up, and the calls woken by that were turned
    // away.
    void sendNext();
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
    const refusal = checkReferences(references, conversation.capabilities).find((each) => each !== null);
    if (refusal) throw codedError(refusal.code, refusal.message);
  }

  async function steerTurn(request: Given<'steer'>): Promise<void> {
    const { turnId, message, promptMentions = [], preparedReferences: references = [] } = request;
    // Keeps the command's id. That passes the check for repeated commands, because a steered word
    // is not shown until the agent has taken it or its outcome is unknown.
    const startNext = () => dispatch({ ...request, kind: 'start', prompt: message });
    if (display.get().runningTurnId !== turnId) return startNext(); // it has just ended
    requireSupported(references);
    const { steer, steerWithFiles } = conversation.capabilities;
    // Files need their own capability. With `steer` true and `steerWithFiles` false a plain word
    // passes, and the same word with one file is refused.
    if (references.length > 0 ? !steerWithFiles : !steer) {
      throw new Error(`${conversation.label} does not hear this during a turn.`);
    }
    const text = compilePrompt(message, promptMentions, references, adapter);
    try {
      await adapter.steerTurn?.({ turnId, message: text, references });
    } catch (error) {
      // Checked before the turn is: a word that the agent may have heard is shown as such and not
      // started again.
      if (isDeliveryUnknown(error)) {
        return showPrompt(request, { text: message, turnId, deliveryStatus: 'outcome-unknown' });
      }
      if (display.get().runningTurnId !== turnId) return startNext(); // it has ended meanwhile
      throw error;
    }
    notePrivatePaths(references);
    // Shown without a status and already tied to the turn, unlike a prompt, which is shown first
    // and gets its turn later.
    showPrompt(request, { text: message, turnId });
  }

  async function interruptTurn({ turnId }: AgentCommandRequest<'interrupt'>): Promise<void> {
    // A second stop, or one for a turn that is over, ends quietly.
    if (isStopping || display.get().runningTurnId !== turnId) return;
    isStopping = true;
    // Comes before the request, because the turn's end can be told before the interrupt is
    // answered.
    conversation.expectInterrupt(turnId);
    try {
      const unread = (await adapter.interruptTurn({ turnId })) ?? 0;
      display.change((shown) => closeRequests(shown, (request) => request.turnId === turnId));
      const told = display.get().parts.filter((part) => part.kind === 'user' && part.turnId === turnId);
      // The unread ones are the last of the turn: of three told with one unread, `slice(2)` gives
      // the third. With none unread `slice(3)` is empty, where a negative zero would give them
      // all.
      for (const { submissionId = '' } of told.slice(told.length - unread) as readonly AgentPrompt[]) {
        display.change((shown) => showDelivery(shown, submissionId, 'rejected'));
      }
    } catch (error) {
      // A refusal matters only while the turn still runs. If it has ended, the user has what was
      // wanted.
      if (!isDeliveryUnknown(error) && display.get().runningTurnId === turnId) throw error;
    } finally {
      isStopping = false;
      void sendNext();
    }
  }

  /** One answer at a time: a second click says nothing new, nor does one that comes too late. */
  async function answer(
    { requestId, turnId }: AgentCommandRequest<'approval' | 'question'>,
    tell: () => Promise<void>,
  ): Promise<void> {
    const request = findRequest(display.get(), requestId);
    // A request that is no longer there has no turn id and so fails the first comparison as well.
    if (request?.turnId !== turnId || request.isAnswered) return;
    // Marked before the agent is told, so a second click during the wait stops at the check above.
    display.change((shown) => markAnswered(shown, requestId, true));
    try {
      await tell();
    } catch (error) {
      // The mark stays, as the agent may have the answer. After a plain refusal it is taken back
      // and the user can answer again.
      if (isDeliveryUnknown(error)) return;
      display.change((shown) => markAnswered(shown, requestId, false));
      throw error;
    }
    display.change((shown) => closeRequests(shown, (each) => each.requestId === requestId));
  }

  /** Has the agent summarise what was said. It takes no prompt meanwhile. */
  async function compact(): Promise<void> {
    conversation.requireConnected();
    if (isCompacting) return;
    // Prompts sent from now on count as queued. The flag falls in `finally`, so a failed
    // compaction does not hold them for ever.
    isCompacting = true;
    try {
      await adapter.compactSession?.();
    } finally {
      isCompacting = false;
      void sendNext();
    }
  }

  return { dispatch, compact };
}

/** Whether the agent may have done what it did not confirm. */
function isDeliveryUnknown(error: unknown): boolean {
  // Goes by a field and not by the error's class, so any error that carries this outcome counts.
  return fieldsOf(error)['deliveryOutcome'] === 'unknown';
}
