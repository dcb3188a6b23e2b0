import type { agentActivityBridge } from '#shared/agent-activity/agent-activity-bridge.ts';
import { AGENT_ACTIVITY_LIMITS, type AgentActivityEvent } from '#shared/agent-activity/agent-activity.ts';
import type { MembersOf } from '#shared/bridge-member.ts';
import type { Unsubscribe } from '#shared/unsubscribe.ts';
import { resolveAgentBrand } from '#ui/kit/agent-brands/agent-brand-catalog.ts';
import { canonicalizeResourcePath } from '#ui/core/resource-path.ts';

export type AgentActivityClient = Pick<
  MembersOf<typeof agentActivityBridge>,
  'subscribeAgentActivity' | 'onAgentActivityEvent'
>;

/** The agent that is at a file, or the most important one of several. */
export interface AgentFilePresence {
  readonly agent: string;
  readonly kind: 'reading' | 'writing';
  /** It has just been there. */
  readonly isOver: boolean;
  readonly others: number;
}

export type AgentFilePresenceStore = ReturnType<typeof createFilePresence>;

/** The agents at the files of a window. Only those who watch a file that is touched hear of it. */
export function createFilePresence({ subscribeAgentActivity, onAgentActivityEvent }: AgentActivityClient) {
  const activities = new Map<string, AgentActivityEvent>();
  const removals = new Map<string, ReturnType<typeof setTimeout>>();
  const listeners = new Map<string, Set<() => void>>();
  const known = new Map<string, AgentFilePresence | null>();
  let isConnected = false;

  function connect(): void {
    if (isConnected) return;
    isConnected = true;
    onAgentActivityEvent(apply); // first, so that none is missed
    subscribeAgentActivity().then(
      (running) => running.forEach(apply),
      () => {}, // what happens from now on is still told
    );
  }

  function apply(event: AgentActivityEvent): void {
    const { activityId, phase } = event;
    const before = activities.get(activityId);
    clearTimeout(removals.get(activityId));
    removals.delete(activityId);
    if (phase === 'cancelled') activities.delete(activityId);
    else activities.set(activityId, event);
    if (phase === 'completed' || phase === 'failed') {
      const remove = () => apply({ ...event, phase: 'cancelled' });
      removals.set(activityId, setTimeout(remove, AGENT_ACTIVITY_LIMITS.completedLingerMs));
    }
    for (const key of new Set([...listKeys(before), ...listKeys(event)])) {
      known.delete(key);
      for (const listener of listeners.get(key) ?? []) listener();
    }
  }

  return {
    apply,
    /** The path is relative to its project. */
    subscribe(rootPath: string, path: string, listener: () => void): Unsubscribe {
      const key = keyOf(rootPath, path);
      if (key === null) return () => {};
      const ofFile = listeners.get(key) ?? new Set();
      listeners.set(key, ofFile.add(listener));
      connect();
      return () => {
        ofFile.delete(listener);
        if (ofFile.size > 0 || listeners.get(key) !== ofFile) return;
        listeners.delete(key);
        known.delete(key);
      };
    },
    /** The same object until something changes. */
    get(rootPath: string, path: string): AgentFilePresence | null {
      const key = keyOf(rootPath, path);
      if (key === null) return null;
      if (!known.has(key)) known.set(key, findPresence([...activities.values()], key));
      return known.get(key) ?? null;
    },
  };
}

function findPresence(activities: readonly AgentActivityEvent[], key: string): AgentFilePresence | null {
  const [first, ...others] = activities
    .filter((activity) => listKeys(activity).includes(key))
    .toSorted((one, other) => weigh(other) - weigh(one) || other.occurredAt - one.occurredAt);
  if (!first) return null;
  const { providerId, phase } = first;
  return {
    agent: resolveAgentBrand({ id: providerId })?.displayName ?? providerId,
    kind: isWriting(first) ? 'writing' : 'reading',
    isOver: phase !== 'started',
    others: others.length,
  };
}

/** Who is still there counts more than who has left, and who writes more than who reads. */
function weigh(activity: AgentActivityEvent): number {
  return (activity.phase === 'started' ? 2 : 0) + (isWriting(activity) ? 1 : 0);
}

function isWriting({ operation }: AgentActivityEvent): boolean {
  return ['file.write', 'file.delete', 'file.move'].includes(operation);
}

function listKeys(activity: AgentActivityEvent | undefined): readonly string[] {
  const { workspaceRoot = '', files = [] } = activity ?? {};
  return files.map((file) => keyOf(workspaceRoot, file)).filter((key) => key !== null);
}

/** Null for what names no file of a project. */
function keyOf(rootPath: string, path: string): string | null {
  try {
    return JSON.stringify([rootPath, canonicalizeResourcePath(path)]);
  } catch {
    return null;
  }
}
