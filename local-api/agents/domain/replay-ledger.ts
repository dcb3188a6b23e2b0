/*
 * Keeps a bounded list of recent events in memory and builds the timeline of a snapshot from it.
 * `append` adds without trimming, so `enforceLimits` has to run afterwards to fold the oldest
 * events into one checkpoint per turn. `timeline` then joins the list with those checkpoints and
 * the open requests. List, byte count and checkpoints must change together.
 */
import type { AgentEvent } from '#shared/agents/contract/agent-event.ts';
import type { AgentTimelineWindow } from '#shared/agents/contract/session-snapshot.ts';
import { countTextBytes } from '../agent-events/bound-value.ts';
import { foldAgentEventCheckpoint } from '../agent-events/event-checkpoint.ts';

/*
 * The newest events of a conversation, and a short form of the older ones of turns that are not over yet.
 */

const agentSessionActorLimits = Object.freeze({
  maxReplayEvents: 1_000,
  maxReplayBytes: 2 * 1024 * 1024,
});

/** Of what a snapshot carries besides the events. */
const MAX_CHECKPOINT_BYTES = 2 * 1024 * 1024;

export function createReplayLedger(restored: readonly AgentEvent[], storedSequence: number) {
  const events = [...restored];
  const checkpoints = new Map<string, readonly AgentEvent[]>();
  // Each event object is measured once, and its size goes when the event does. `sizeOf` needs this
  // map, so it must exist before the sum below.
  const sizes = new WeakMap<AgentEvent, number>();
  // The stored number may be ahead of the restored events, so the greatest one counts.
  let sequence = Math.max(0, storedSequence, ...restored.map((event) => event.sequence));
  let bytes = restored.reduce((sum, event) => sum + sizeOf(event), 0);

  function sizeOf(event: AgentEvent): number {
    const size = sizes.get(event) ?? countTextBytes(event);
    sizes.set(event, size);
    return size;
  }

  function append(event: AgentEvent): void {
    events.push(event);
    bytes += sizeOf(event);
    ({ sequence } = event);
  }

  function enforceLimits(activeTurnId: string | null): void {
    const { maxReplayEvents, maxReplayBytes } = agentSessionActorLimits;
    let removed = 0;
    // The byte limit leaves at least one event, even one that is too big by itself. With 1,002
    // small events, the first two go.
    while (
      events.length - removed > maxReplayEvents ||
      (bytes > maxReplayBytes && events.length - removed > 1)
    ) {
      const event = events[removed];
      if (!event) break;
      removed += 1;
      bytes -= sizeOf(event);
      // Events without a turn leave no checkpoint behind.
      if (!event.turnId) continue;
      checkpoints.set(event.turnId, foldAgentEventCheckpoint(checkpoints.get(event.turnId) ?? [], event));
    }
    if (removed === 0) return;
    events.splice(0, removed);
    // A checkpoint lives as long as its turn is active or still has an event in the list.
    const turns = new Set([activeTurnId, ...events.map(({ turnId }) => turnId)]);
    for (const turnId of checkpoints.keys()) if (!turns.has(turnId)) checkpoints.delete(turnId);
  }

  /** `requests` wait for the user, however old they are. */
  function timeline(requests: readonly AgentEvent[]): AgentTimelineWindow {
    // With no events left, everything up to the last sequence counts as older.
    const firstAvailableSequence = events[0]?.sequence ?? sequence + 1;
    const older = [...requests, ...[...checkpoints.values()].flat()].filter(
      (event) => event.sequence < firstAvailableSequence,
    );
    // The last entry for a sequence wins in a Map, so reversing lets the request object win over
    // its checkpoint copy; the check by identity below needs that.
    const distinct = [...new Map(older.toReversed().map((event) => [event.sequence, event])).values()];
    const newestFirst = distinct.toSorted((one, other) => other.sequence - one.sequence);
    let left = MAX_CHECKPOINT_BYTES - requests.reduce((sum, event) => sum + sizeOf(event), 0);
    // Requests are paid for first and kept regardless. The rest go newest first, and once the
    // budget is below zero it stays there: with 100 left, sizes 60, 50 and 10 keep only the 60.
    const kept = newestFirst.filter((event) => {
      if (requests.includes(event)) return true;
      left -= sizeOf(event);
      return left >= 0;
    });
    return {
      events: [...events],
      checkpointEvents: kept.toReversed(),
      partial: (events[0]?.sequence ?? 1) > 1,
      firstAvailableSequence,
      lastSequence: sequence,
    };
  }

  return {
    append,
    enforceLimits,
    timeline,
    events: () => [...events],
    sequence: () => sequence,
    bytes: () => bytes,
  };
}
