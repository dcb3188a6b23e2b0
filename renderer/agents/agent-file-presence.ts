/*
 * Keeps the latest event of each activity and derives from these who is at a given file. The first
 * valid `subscribePath` connects to the client; the activities it lists and the events that follow
 * both go through `apply`. That replaces the stored event, drops the cached snapshots of the files
 * touched before and now, and calls their listeners, which then read the new state with
 * `getPathSnapshot`. Files are told apart by the key from `keyOf`, which the listeners and the
 * snapshots share. `dispose` disconnects and empties everything.
 */
import {
  AGENT_ACTIVITY_LIMITS,
  type AgentActivityEvent,
  type AgentActivitySnapshot,
} from '#shared/agents/agent-activity.ts';
import { resolveAgentBrand } from '#ui/kit/agent-brands/agent-brand-catalog.ts';
import { canonicalizeResourcePath } from '#ui/core/resource-path.ts';

/** Where the window hears of what agents do. */
export interface AgentActivityClient {
  subscribe(): Promise<AgentActivitySnapshot>;
  onEvent(listener: (event: AgentActivityEvent) => void): () => void;
  unsubscribe(): void;
}

type AgentFilePresenceKind = 'reading' | 'writing';

interface AgentFilePresenceClaim {
  readonly activityId: string;
  readonly providerId: string;
  readonly providerLabel: string;
  readonly kind: AgentFilePresenceKind;
  readonly phase: AgentActivityEvent['phase'];
  readonly occurredAt: number;
}

/** Who is at a file. */
export interface AgentFilePresenceSnapshot {
  /** The most important one first. */
  readonly claims: readonly AgentFilePresenceClaim[];
  readonly primary: AgentFilePresenceClaim;
  readonly additionalCount: number;
}

/** The agents at the files of a window. Only those who watch a file that is touched hear of it. */
export class AgentFilePresenceStore {
  readonly #client: AgentActivityClient;
  readonly #activities = new Map<string, AgentActivityEvent>();
  /**
   * The timers that will take away activities that have completed or failed, by activity.
   */
  readonly #removals = new Map<string, ReturnType<typeof setTimeout>>();
  readonly #listeners = new Map<string, Set<() => void>>();
  /**
   * A stored null means that nobody is at the file; a key that is absent means that it has not
   * been worked out since the last change.
   */
  readonly #snapshots = new Map<string, AgentFilePresenceSnapshot | null>();
  #disconnect: (() => void) | null = null;

  constructor(client: AgentActivityClient) {
    this.#client = client;
  }

  /** The path is relative to its project. */
  subscribePath(rootPath: string, path: string, listener: () => void): () => void {
    const key = keyOf(rootPath, path);
    if (key === null) return () => {};
    const listeners = this.#listeners.get(key) ?? new Set();
    this.#listeners.set(key, listeners.add(listener));
    this.#connect();
    return () => {
      listeners.delete(listener);
      // Called a second time, this may meet a newer set under the same key, made by someone who
      // subscribed later. That set has to stay.
      if (listeners.size > 0 || this.#listeners.get(key) !== listeners) return;
      this.#listeners.delete(key);
      this.#snapshots.delete(key);
    };
  }

  /** The same object until something changes. */
  getPathSnapshot(rootPath: string, path: string): AgentFilePresenceSnapshot | null {
    const key = keyOf(rootPath, path);
    if (key === null) return null;
    const known = this.#snapshots.get(key);
    if (known !== undefined) return known;
    const snapshot = buildAgentFilePresenceSnapshot([...this.#activities.values()], key);
    this.#snapshots.set(key, snapshot);
    return snapshot;
  }

  apply(event: AgentActivityEvent): void {
    const { activityId, phase } = event;
    // Read before it is replaced: an activity that goes from one file to another must also be told
    // to those who watch the one it left.
    const before = this.#activities.get(activityId);
    // Any further event of the activity calls off its removal, or an old timer would take away one
    // that has gone on.
    clearTimeout(this.#removals.get(activityId));
    this.#removals.delete(activityId);
    if (phase === 'cancelled') this.#activities.delete(activityId);
    else this.#activities.set(activityId, event);
    if (phase === 'completed' || phase === 'failed') {
      // The removal takes the way of a cancelled event, so the listeners hear of it like of any
      // other change.
      const remove = () => this.apply({ ...event, phase: 'cancelled' });
      this.#removals.set(activityId, setTimeout(remove, AGENT_ACTIVITY_LIMITS.completedLingerMs));
    }
    this.#publish([...listKeys(before), ...listKeys(event)]);
  }

  dispose(): void {
    this.#disconnect?.();
    this.#disconnect = null;
    for (const timer of this.#removals.values()) clearTimeout(timer);
    for (const map of [this.#removals, this.#activities, this.#snapshots, this.#listeners]) map.clear();
  }

  #connect(): void {
    if (this.#disconnect) return;
    const apply = (event: AgentActivityEvent) => this.apply(event);
    const ignoreEvents = this.#client.onEvent(apply); // first, so that none is missed
    const disconnect = () => {
      this.#client.unsubscribe();
      ignoreEvents();
    };
    // Set before the list is asked for: a second subscription then finds it and does not connect
    // again.
    this.#disconnect = disconnect;
    this.#client.subscribe().then(
      ({ schemaVersion, activities }) => {
        // A list that arrives after `dispose` belongs to a connection that is gone, and is
        // dropped.
        if (this.#disconnect === disconnect && schemaVersion === 1) activities.forEach(apply);
      },
      () => {}, // what happens from now on is still told
    );
  }

  #publish(keys: readonly string[]): void {
    for (const key of new Set(keys)) {
      // Dropped before the listeners run, as they may read the snapshot at once and would get the
      // old one.
      this.#snapshots.delete(key);
      for (const listener of this.#listeners.get(key) ?? []) listener();
    }
  }
}

function buildAgentFilePresenceSnapshot(
  activities: readonly AgentActivityEvent[],
  key: string,
): AgentFilePresenceSnapshot | null {
  const found = activities.flatMap((activity) =>
    listKeys(activity)
      .filter((other) => other === key)
      .map(() => createClaim(activity)),
  );
  // By weight first, and among equals the latest first. The array is frozen because the cached
  // snapshot is handed to whoever asks.
  const claims = Object.freeze(
    found.toSorted((one, other) => weigh(other) - weigh(one) || other.occurredAt - one.occurredAt),
  );
  const [primary] = claims;
  return primary ? Object.freeze({ claims, primary, additionalCount: claims.length - 1 }) : null;
}

/** The files that it is certainly at. */
function listKeys(activity: AgentActivityEvent | undefined): readonly string[] {
  if (!activity) return [];
  return activity.targets
    .filter(({ confidence }) => confidence === 'exact')
    .map(({ workspaceRelativePath }) => keyOf(activity.workspaceRoot, workspaceRelativePath))
    .filter((key) => key !== null);
}

/** Null for what names no file of a project. */
function keyOf(rootPath: string, path: string): string | null {
  try {
    // As JSON of a pair, root and path cannot run together: `/a` with `b/c` and `/a/b` with `c`
    // give different keys. Canonicalizing makes `./a.md` and `a.md` the same file.
    return JSON.stringify([rootPath, canonicalizeResourcePath(path)]);
  } catch {
    return null;
  }
}

function createClaim({
  activityId,
  providerId,
  operation,
  phase,
  occurredAt,
}: AgentActivityEvent): AgentFilePresenceClaim {
  const providerLabel = resolveAgentBrand({ id: providerId })?.displayName ?? providerId;
  // Deleting and moving a file count as writing; whatever else is done to it shows as reading.
  const isWriting = ['file.write', 'file.delete', 'file.move'].includes(operation);
  const kind = isWriting ? 'writing' : 'reading';
  return Object.freeze({ activityId, providerId, providerLabel, kind, phase, occurredAt });
}

/** Who is still there counts more than who has left, and who writes more than who reads. */
function weigh({ phase, kind }: AgentFilePresenceClaim): number {
  // A started writer weighs 3, a started reader 2, a finished writer 1 and a finished reader 0, so
  // being there outweighs having written.
  return (phase === 'started' ? 2 : 0) + (kind === 'writing' ? 1 : 0);
}
