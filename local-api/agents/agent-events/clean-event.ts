import { agentContractLimits } from '#shared/agents/contract/constants.ts';
import type { Fields } from '#shared/fields.ts';
import type { AgentApprovalRequest, AgentEvent } from './agent-event.ts';
import { boundRendererValue, MAX_BOUNDED_TEXT } from './bound-value.ts';
import { redactCommandText, redactConversationText, redactSecrets, redactSecretText } from './redaction.ts';

/** Of what a tool writes the end is kept, which says how it went. */
export const MAX_OUTPUT = 64 * 1024;

/** Of the input of a command. How long it may take harms nobody. */
const SHOWN_WITH_COMMAND = ['command', 'args', 'cwd', 'description', 'timeout'];

/** The event with its texts bounded and without secrets. */
export function cleanEvent(event: AgentEvent): AgentEvent {
  const { type, payload } = event;
  const cleaned =
    type === 'approval.requested' ? cleanApproval(payload) : cleanPayload(type, payload as Fields);
  return { ...event, payload: cleaned } as AgentEvent;
}

function cleanPayload(type: AgentEvent['type'], { text, output, ...others }: Fields): Fields {
  const redact =
    type === 'notice' || type === 'connection.updated' ? redactSecretText : redactConversationText;
  // Questions come within bounds: nobody could choose an answer that is cut off here.
  const bounded = type === 'question.requested' ? others : boundRendererValue(others);
  const payload = redactSecrets(bounded, redact) as Fields;
  if (typeof output === 'string') {
    const isCut = output.length > MAX_OUTPUT;
    return { ...payload, output: redact(output.slice(-MAX_OUTPUT)), ...(isCut && { truncated: true }) };
  }
  if (typeof text !== 'string') return payload;
  const told = redact(text);
  const kept = told.slice(0, agentContractLimits.maxMessageLength);
  const { promptMentions, ...rest } = payload;
  return {
    ...rest,
    // They count from the start of the words as they were.
    ...(promptMentions !== undefined && kept === text && { promptMentions }),
    text: kept,
    ...(kept !== told && { truncated: true }),
  };
}

/** People must see what they allow, wherever the agent has written it. */
function cleanApproval({ path, input, ...approval }: AgentApprovalRequest): AgentApprovalRequest {
  const { command, reason } = approval;
  const subject = command ? inputText(besidesCommand(input)) : path || inputText(input);
  const isSaid = subject === null || reason?.includes(subject);
  const { command: _, ...others } = approval;
  const cleaned = redactSecrets(
    boundRendererValue({
      ...others,
      ...(!isSaid && { reason: [subject, reason].filter(Boolean).join('\n\n') }),
    }),
    redactCommandText,
  ) as AgentApprovalRequest;
  if (!command) return cleaned;
  const shown = redactCommandText(command);
  const isCut = shown.length > MAX_BOUNDED_TEXT;
  return { ...cleaned, command: isCut ? `${shown.slice(0, MAX_BOUNDED_TEXT)}\n… command truncated` : shown };
}

/** Such as another folder to run in, or that it leaves the sandbox. */
function besidesCommand(input: Fields = {}): Fields {
  return Object.fromEntries(Object.entries(input).filter(([name]) => !SHOWN_WITH_COMMAND.includes(name)));
}

function inputText(input: Fields = {}): string | null {
  return Object.keys(input).length === 0
    ? null
    : JSON.stringify(redactSecrets(boundRendererValue(input), redactCommandText), null, 2);
}
