import type { AgentDisplay, AgentPart } from './contract/display.ts';

/** What a conversation shows when its agent says nothing more: whatever was under way has an unknown end. */
export function loseAgent(display: AgentDisplay): AgentDisplay {
  return {
    ...display,
    hasExited: true,
    runningTurnId: null,
    connectionStatus: null,
    approvals: [],
    questions: [],
    parts: display.parts.map(endPart),
  };
}

function endPart(part: AgentPart): AgentPart {
  if (part.kind === 'assistant') return part.streaming ? { ...part, streaming: false } : part;
  if ('output' in part) return part.status === 'running' ? { ...part, status: 'unknown' } : part;
  if (part.kind !== 'user') return part;
  if (part.deliveryStatus === 'queued') return { ...part, deliveryStatus: 'cancelled' };
  return part.deliveryStatus === 'dispatching' ? { ...part, deliveryStatus: 'outcome-unknown' } : part;
}
