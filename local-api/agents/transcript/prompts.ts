import { randomUUID } from 'node:crypto';
import type { AgentDeliveryStatus, AgentDisplay, AgentPrompt } from '#shared/agents/contract/display.ts';
import type { AgentEventOf, ToldPrompt } from '../agent-events/agent-event.ts';
import { changeParts, putPart } from './parts.ts';

/*
 * A prompt shows at once, before the agent has seen it, and keeps the user's words: what the agent repeats of it is not
 * shown again.
 */

export function showDelivery(
  display: AgentDisplay,
  submissionId: string,
  deliveryStatus: AgentDeliveryStatus,
): AgentDisplay {
  return changeParts(display, (part) =>
    part.kind === 'user' && part.submissionId === submissionId ? { ...part, deliveryStatus } : part,
  );
}

export function withoutPrompt(display: AgentDisplay, submissionId: string): AgentDisplay {
  const parts = display.parts.filter((part) => part.kind !== 'user' || part.submissionId !== submissionId);
  return { ...display, parts };
}

/** What the agent was not told goes back to where it was written. */
export function returnPrompt(display: AgentDisplay, turnId: string): AgentDisplay {
  return changeParts(display, (part) =>
    part.kind === 'user' && part.turnId === turnId
      ? { ...part, turnId: null, deliveryStatus: 'rejected' }
      : part,
  );
}

/** The one that is on its way to the agent. */
export function findSentPrompt({ parts }: AgentDisplay): AgentPrompt | undefined {
  return parts.find(
    (part): part is AgentPrompt => part.kind === 'user' && part.deliveryStatus === 'dispatching',
  );
}

/** The turn answers the prompt that is on its way, which takes its place now if it had to wait. */
export function placePrompt(display: AgentDisplay, event: AgentEventOf<'turn.started'>): AgentDisplay {
  const { turnId = null, payload } = event;
  const sent = findSentPrompt(display);
  if (sent) {
    const others = display.parts.filter((part) => part !== sent);
    return { ...display, parts: [...others, { ...sent, turnId, deliveryStatus: 'accepted' }] };
  }
  const { text = '', references = [] } = payload;
  if (text === '' && references.length === 0) return display;
  return putPart(display, promptPart(`user:${turnId}`, turnId, { ...payload, text }));
}

export function showUserMessage(display: AgentDisplay, event: AgentEventOf<'user.message'>): AgentDisplay {
  const { turnId = null, itemId, payload } = event;
  const { clientUserMessageId: id } = payload;
  const isKnown = id && display.parts.some((part) => part.kind === 'user' && part.submissionId === id);
  return isKnown ? display : putPart(display, promptPart(`user:${itemId ?? randomUUID()}`, turnId, payload));
}

function promptPart(
  id: string,
  turnId: string | null,
  { text, references, promptMentions }: ToldPrompt,
): AgentPrompt {
  return {
    kind: 'user',
    id,
    turnId,
    text,
    ...(references && { references }),
    ...(promptMentions && { promptMentions }),
  };
}
