/*
 * Builds events for tests from a type and a payload, and puts each through the contract's own
 * envelope check.
 */
import type { AgentEvent, AgentEventPayload } from './agent-event.ts';
import type { AgentEventType } from './constants.ts';
import { assertAgentEventEnvelope } from './event-schema.ts';

/** For tests: a valid event in a line. */
export function testEvent<Type extends AgentEventType>(
  type: Type,
  payload: AgentEventPayload<Type>,
  envelope: Partial<Omit<AgentEvent, 'type' | 'payload'>> = {},
): AgentEvent {
  // Defaults come first, so a caller can replace them; type and payload come last and win.
  return assertAgentEventEnvelope({
    schemaVersion: 1,
    sequence: 1,
    sessionId: 'session-1',
    runtimeId: 'test-agent',
    provider: 'test-agent',
    turnId: type.startsWith('session.') ? null : 'turn-1',
    emittedAt: '2026-01-01T00:00:00.000Z',
    ...envelope,
    type,
    payload,
  });
}
