/*
 * Shows the user's prompts and matches them with what the agent reports. A submission is shown
 * without a turn, numbered with the last sequence seen. When turn.started or user.message comes,
 * the message is looked up by its ids and confirmed in place, or made if there is none.
 * associateAgentUserMessage serves that lookup: it copies the ids and words of the recorded
 * command into the event.
 */
import type { AgentEvent, AgentEventEnvelope } from '#shared/agents/contract/agent-event.ts';
import { agentContractLimits } from '#shared/agents/contract/constants.ts';
import type { AgentProjection, AgentTranscriptMessage } from '#shared/agents/contract/display.ts';
import type {
  AgentPromptReferenceMention,
  AgentReferenceDisplay,
} from '#shared/agents/contract/references.ts';
import type { AgentCommandRecord, AgentSessionControl } from '#shared/agents/contract/session-control.ts';
import { compact } from '#shared/agents/contract/validation.ts';
import { messageStep, placePart, type TranscriptStep } from './timeline.ts';

/*
 * A prompt shows at once, before the agent has seen it. What the agent then says of it is known by the ids that went with
 * it, so that it shows once and keeps the user's words.
 */

const { maxMessageLength, maxReferenceCount } = agentContractLimits;

type ReportedEvent = Pick<AgentEvent, 'type'> & { readonly payload?: unknown };

/** The event with the ids and the words of the prompt that it repeats. */
export function associateAgentUserMessage<Event extends ReportedEvent>(
  event: Event,
  control: AgentSessionControl,
): Event {
  if (event.type !== 'turn.started' && event.type !== 'user.message') return event;
  const payload = { ...(event.payload as AgentEventEnvelope<'turn.started' | 'user.message'>['payload']) };
  // A restored event keeps what it carries and is not tied to a command.
  if (payload.restored === true) return event;
  const clientId =
    ('clientUserMessageId' in payload ? payload.clientUserMessageId : undefined) ?? payload.userMessageId;
  const command = findStart(control, event.type, clientId);
  if (!command) return event;
  const { intent } = command;
  // Later keys win, so the recorded prompt replaces the agent's wording, as prompt on turn.started
  // and as text on user.message. A command without an intent adds ids alone.
  return {
    ...event,
    payload: compact({
      ...payload,
      userMessageId: command.userMessageId ?? undefined,
      submissionId: command.commandId,
      ...(intent && {
        [event.type === 'turn.started' ? 'prompt' : 'text']: intent.prompt,
        referenceDisplays: intent.referenceDisplays,
        promptMentions: intent.promptMentions,
      }),
      ...(event.type === 'turn.started' &&
        intent?.recoveryOfTurnId && { recoveryOfTurnId: intent.recoveryOfTurnId }),
    }),
  };
}

function findStart(
  { commands, pendingSubmission }: AgentSessionControl,
  type: AgentEvent['type'],
  clientId: string | undefined,
): AgentCommandRecord | undefined {
  const named = clientId
    ? commands.find(({ kind, userMessageId }) => kind === 'start' && userMessageId === clientId)
    : undefined;
  // Only the start of a turn may fall back on the pending submission, for an agent that doesn't
  // repeat the id. A user.message has to name its command, or it could take the words of another
  // prompt.
  if (named || type !== 'turn.started' || !pendingSubmission) return named;
  return commands.find(({ commandId }) => commandId === pendingSubmission.commandId);
}

/** Shows a prompt that was just sent, also one that has to wait. */
export function projectAgentUserSubmission(
  display: AgentProjection,
  command: AgentCommandRecord | undefined,
): AgentProjection {
  if (!command?.intent) return display;
  const { prompt, referenceDisplays = [], promptMentions = [] } = command.intent;
  // A submission is no event and has no number of its own. It borrows the last one and leaves
  // lastSequence alone: at 8 the message gets 8, and event 9 still follows without a gap.
  const { lastSequence } = display;
  const { display: shown, part } = messageStep(display, {
    id: `user:${command.userMessageId ?? command.commandId}`,
    ...(command.userMessageId && { clientUserMessageId: command.userMessageId }),
    submissionId: command.commandId,
    role: 'user',
    turnId: null,
    itemId: null,
    ...readPrompt(prompt, referenceDisplays, promptMentions),
    streaming: false,
    terminalState: null,
    sequence: lastSequence,
    updatedSequence: lastSequence,
  });
  // No turn has begun for this prompt, so there is none to list the part with.
  return part ? placePart(shown, part, null) : shown;
}

/** The prompt of a turn that begins, unless its message shows already. */
export function startUserMessage(
  display: AgentProjection,
  event: AgentEventEnvelope<'turn.started'>,
): TranscriptStep {
  const { prompt = '', userMessageId, submissionId, restored } = event.payload;
  const message = findAgentUserMessage(display.messages, event);
  // The message that was shown on sending is confirmed under its old id, so no second one appears.
  if (message) return confirmMessage(display, message, event);
  const { turnId = null, sequence } = event;
  const read = readPrompt(prompt, event.payload.referenceDisplays, event.payload.promptMentions);
  // A user.message may have come before the start of its turn under other ids; then the shared
  // turn id is what prevents a second message.
  const isShown =
    turnId !== null && display.messages.some((each) => each.role === 'user' && each.turnId === turnId);
  // A prompt without words still shows if it has references.
  if (isShown || (read.text === '' && !read.references)) return { display };
  // The id falls back from the message to the turn to the sequence. In a restored turn
  // userMessageId becomes the itemId and not a client id, so a later event can match it by item.
  return messageStep(display, {
    id: `user:${userMessageId ?? turnId ?? sequence}`,
    ...(!restored && userMessageId && { clientUserMessageId: userMessageId }),
    ...(!restored && submissionId && { submissionId }),
    role: 'user',
    turnId,
    itemId: (restored && userMessageId) || null,
    ...read,
    streaming: false,
    terminalState: null,
    sequence,
    updatedSequence: sequence,
  });
}

/** What the agent repeats confirms a message; its words stay the user's. */
export function upsertUserMessage(
  display: AgentProjection,
  event: AgentEventEnvelope<'user.message'>,
): TranscriptStep {
  const message = findAgentUserMessage(display.messages, event);
  if (message) return confirmMessage(display, message, event);
  const { text, userMessageId, clientUserMessageId, submissionId } = event.payload;
  const { turnId = null, itemId = null, sequence } = event;
  const clientId = userMessageId ?? clientUserMessageId;
  // The id takes the first that exists: the client's, the item's, or the event's number, as in
  // user:event:14.
  return messageStep(display, {
    id: `user:${clientId ?? itemId ?? `event:${sequence}`}`,
    ...(clientId && { clientUserMessageId: clientId }),
    ...(submissionId && { submissionId }),
    role: 'user',
    turnId,
    itemId,
    ...readPrompt(text, event.payload.referenceDisplays, event.payload.promptMentions),
    streaming: false,
    terminalState: null,
    sequence,
    updatedSequence: sequence,
  });
}

type PromptEvent = AgentEventEnvelope<'turn.started' | 'user.message'>;

function findAgentUserMessage(
  messages: readonly AgentTranscriptMessage[],
  { itemId, payload }: PromptEvent,
): AgentTranscriptMessage | undefined {
  const { submissionId } = payload;
  const clientId =
    payload.userMessageId ?? ('clientUserMessageId' in payload ? payload.clientUserMessageId : undefined);
  // One matching id is enough, and the first such message wins. Each id is tested for presence
  // first, because two absent ones would be equal and match unrelated messages. The comparison
  // with the message id also finds a restored message, which has no client id.
  return messages.find(
    (message) =>
      message.role === 'user' &&
      ((submissionId && message.submissionId === submissionId) ||
        (clientId && (message.clientUserMessageId === clientId || message.id === `user:${clientId}`)) ||
        (itemId && message.itemId === itemId)),
  );
}

function confirmMessage(
  display: AgentProjection,
  message: AgentTranscriptMessage,
  event: PromptEvent,
): TranscriptStep {
  const { payload, sequence } = event;
  const clientId =
    payload.userMessageId ?? ('clientUserMessageId' in payload ? payload.clientUserMessageId : undefined);
  // Mentions are checked against the words that are shown, not those in the event, since the shown
  // ones stay.
  const { references, promptMentions } = readPrompt(
    message.text,
    payload.referenceDisplays,
    payload.promptMentions,
  );
  // A prompt that waited while others were answered takes its place when its turn begins.
  const hasWaited =
    event.type === 'turn.started' &&
    message.turnId === null &&
    display.rows.some((row) => row.sequence > message.sequence);
  // The id is kept, so the same part is updated. What the event lacks stays as it was. A prompt
  // sent at 8, with rows up to 11 since, gets sequence 12 if its turn starts at 12; one with no
  // later rows keeps its 8.
  return messageStep(display, {
    ...message,
    itemId: event.itemId ?? message.itemId,
    turnId: event.turnId ?? message.turnId,
    ...(clientId && { clientUserMessageId: clientId }),
    ...(payload.submissionId && { submissionId: payload.submissionId }),
    ...(references && { references }),
    ...(promptMentions && { promptMentions }),
    ...(hasWaited && { sequence }),
    updatedSequence: sequence,
  });
}

/**
 * Empty lists are left out, so that spreading the result adds no empty fields and a caller can
 * test whether they are there.
 */
interface ReadPrompt {
  readonly text: string;
  readonly references?: readonly AgentReferenceDisplay[];
  readonly promptMentions?: readonly AgentPromptReferenceMention[];
}

/** Events are checked where they are made: here only what does not fit the words goes. */
function readPrompt(
  prompt: string,
  displays: readonly AgentReferenceDisplay[] = [],
  mentions: readonly AgentPromptReferenceMention[] = [],
): ReadPrompt {
  const text = prompt.slice(0, maxMessageLength);
  const references = displays.slice(0, maxReferenceCount);
  // Text and references are cut first and mentions measured against what is left. In a text of 10
  // characters a mention that ends at 10 stays and one that ends at 11 goes, as does one whose
  // reference was cut.
  const kept = mentions.filter(
    ({ referenceId, end }) => end <= text.length && references.some(({ id }) => id === referenceId),
  );
  return {
    text,
    ...(references.length > 0 && { references }),
    ...(kept.length > 0 && { promptMentions: kept }),
  };
}
