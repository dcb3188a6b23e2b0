/*
 * Works out the display that follows from one event. Each event goes by its type to the function
 * that handles it, and for many of them the number of parts before and after is then compared. A
 * longer list means that something new stands below, which ends an answer still arriving or a
 * thought still running. Connection news and usage stand beside the parts and leave them alone.
 */
import type { AgentDisplay } from '#shared/agents/contract/display.ts';
import type { AgentEvent } from '../agent-events/agent-event.ts';
import { endActivity, growActivity, showActivity, showNotice } from './activities.ts';
import { completeAnswer, growAnswer, sealAnswers } from './answers.ts';
import { putPart } from './parts.ts';
import { showUserMessage } from './prompts.ts';
import { closeRequests, showRequest } from './requests.ts';
import { beginTurn, endTurn } from './turns.ts';

/** The display behind one more event. */
export function applyAgentEvent(display: AgentDisplay, event: AgentEvent): AgentDisplay {
  return endThoughts(display, applyOne(display, event), event);
}

/**
 * Has no default case: under strict null checks, an event type without a case here fails to
 * compile instead of returning undefined.
 */
function applyOne(display: AgentDisplay, event: AgentEvent): AgentDisplay {
  switch (event.type) {
    case 'turn.started':
      return beginTurn(display, event);
    case 'turn.completed':
      return endTurn(display, event, 'completed');
    case 'turn.failed':
      return endTurn(display, event, 'failed');
    case 'turn.interrupted':
      return endTurn(display, event, 'interrupted');
    case 'user.message':
      return showUserMessage(display, event);
    case 'assistant.delta':
      return growAnswer(display, event);
    case 'assistant.completed':
      return completeAnswer(display, event);
    case 'activity.updated':
      return endAnswers(display, showActivity(display, event));
    case 'activity.output':
      return endAnswers(display, growActivity(display, event));
    case 'notice':
      return endAnswers(display, showNotice(display, event));
    case 'approval.requested':
    case 'question.requested':
      // Requests stand beside the parts and do not lengthen the list, so endAnswers would not
      // notice them. The answer is sealed outright.
      return showRequest(sealAnswers(display), event);
    case 'request.closed':
      return closeRequests(display, ({ requestId }) => requestId === event.payload.requestId);
    case 'connection.updated':
      return showConnection(display, event.payload, event.turnId);
    case 'usage.updated':
      return { ...display, usage: event.payload };
    case 'session.updated':
      return display; // what it is about stands beside it
  }
}

/** Whatever comes to stand between two pieces of an answer ends the first. */
function endAnswers(before: AgentDisplay, display: AgentDisplay): AgentDisplay {
  // An event that only changes a part already shown keeps the count, and the answer goes on in its
  // segment.
  return display.parts.length > before.parts.length ? sealAnswers(display) : display;
}

/** Agents tell that their model thinks, and not when it has done so: what happens next says it. */
function endThoughts(before: AgentDisplay, display: AgentDisplay, event: AgentEvent): AgentDisplay {
  if (display.parts.length <= before.parts.length) return display;
  const { turnId = null, atMs } = event;
  // Looks in the display before the event, since in the new one the added part would be the last.
  // The user's own messages are passed over and do not hide a thought above them.
  const thought = before.parts.findLast((part) => part.turnId === turnId && part.kind !== 'user');
  if (thought?.kind !== 'reasoning' || thought.status !== 'running') return display;
  return putPart(display, endActivity({ ...thought, status: 'completed' }, atMs));
}

type ConnectionNews = Extract<AgentEvent, { type: 'connection.updated' }>['payload'];

/** A late word on a turn that has ended says nothing any more. */
function showConnection(
  display: AgentDisplay,
  news: ConnectionNews,
  turnId: string | null = null,
): AgentDisplay {
  // A null turn is turned away first, or it would equal the null of a display where nothing runs.
  if (turnId === null || turnId !== display.runningTurnId) return display;
  if (news.state === 'connected') return { ...display, connectionStatus: null };
  const { state, message = '', attempt = null, maxAttempts = null } = news;
  return { ...display, connectionStatus: { state, message, attempt, maxAttempts } };
}
