import type { AgentActivity, AgentDisplay, AgentPart } from '#shared/agents/contract/display.ts';

/**
 * The files that other agents say they have changed during the latest turn of this one, which says no such thing. The
 * files themselves don't tell who has written in them.
 */
export function listOthersEdits(own: AgentDisplay, others: readonly AgentDisplay[]): readonly string[] {
  const { turn, parts } = own;
  if (!turn) return [];
  const activities = parts.filter(isActivity).filter(({ turnId }) => turnId === turn.id);
  const ownPaths = new Set(activities.flatMap(editedPaths));
  const since = Math.min(turn.workingSinceMs, ...activities.map(({ beganAtMs = Infinity }) => beganAtMs));
  return others
    .flatMap((other) => other.parts.filter(isActivity))
    .filter(({ beganAtMs = 0 }) => beganAtMs < (turn.endedAtMs ?? Infinity))
    .filter(
      ({ status, beganAtMs = 0, durationMs = 0 }) => status === 'running' || beganAtMs + durationMs > since,
    )
    .flatMap(editedPaths)
    .filter((path) => !ownPaths.has(path));
}

const isActivity = (part: AgentPart): part is AgentActivity => 'output' in part;

const editedPaths = ({ status, changes = [] }: AgentActivity): readonly string[] =>
  status === 'failed' ? [] : changes.map(({ path }) => path);
