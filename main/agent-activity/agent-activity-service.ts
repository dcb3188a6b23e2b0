/*
 * Turns the reports of agents into events for the page that shows their terminal. A report waits
 * in the queue of its session, gets its phase from its provider, and then opens, renews or closes
 * a claim in one shared map. A claim closes by a later report, by the end of the agent's session
 * or of the terminal, when its lease runs out, or to make room for a newer one. All these ways
 * lead through end, so the page is told of each.
 */
import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { AGENT_ACTIVITY_LIMITS, type AgentActivityEvent } from '#shared/agent-activity/agent-activity.ts';
import type { HookPayload } from '#shared/agent-activity/hook-frame.ts';
import { createKeyedQueue } from '#shared/keyed-queue.ts';
import { findHookProvider } from './hooks/hook-providers.ts';
import { resolveProjectFile } from './activity-path-policy.ts';
import { findToolOperation, listToolFiles } from './tool-operations.ts';

/** A terminal that may report. */
export interface ActivitySession {
  readonly terminalSessionId: string;
  readonly workspaceRoot: string;
  /** The page that shows the terminal. */
  readonly webContentsId: number;
}

/** Knows which files the agents in terminals are at, from the begin of a tool call to its end. */
export interface AgentActivityService {
  /** Takes what an agent reports, one after another for each terminal. */
  take(session: ActivitySession, providerId: string, payload: HookPayload): Promise<void>;
  /** Nothing runs in it any more. */
  endSession(session: ActivitySession): void;
  /** Everything that has started and not ended. */
  listForWindow(webContentsId: number): readonly AgentActivityEvent[];
}

interface Claim {
  readonly key: string;
  readonly session: ActivitySession;
  /** The agent's own session: one terminal can have several, one after another or side by side. */
  readonly sourceSession: string;
  /**
   * The event as the page got it. Its id and files are used again at the end, so the closing
   * report need not name them.
   */
  readonly started: AgentActivityEvent;
  readonly lease: NodeJS.Timeout;
}

const { activeClaimsPerWindow, activeClaimLeaseMs, targetsPerActivity } = AGENT_ACTIVITY_LIMITS;

export function createAgentActivityService(
  publish: (webContentsId: number, event: AgentActivityEvent) => void,
): AgentActivityService {
  const claims = new Map<string, Claim>();
  // Holds the session objects, not their ids: a terminal opened later under the same id is not
  // taken for an ended one, and the set keeps no session in memory.
  const ended = new WeakSet<ActivitySession>();
  const reports = createKeyedQueue<ActivitySession>();

  async function take(session: ActivitySession, providerId: string, payload: HookPayload): Promise<void> {
    // Names of events are looked up in lower case, so the keys of meanings must be written that
    // way. An unknown provider or event gives no phase, and the report does nothing.
    const phase = findHookProvider(providerId)?.meanings[payload.eventName.toLowerCase()];
    // JSON keeps the parts apart. Joined by commas, "a,b" with "c" and "a" with "b,c" would give
    // the same key.
    const sourceSession = JSON.stringify([session.terminalSessionId, providerId, payload.sessionId]);
    const key = JSON.stringify([sourceSession, payload.toolCallId]);
    if (phase === 'started') await start({ key, session, sourceSession }, providerId, payload);
    else if (phase === 'session-ended') cancel((claim) => claim.sourceSession === sourceSession);
    else if (phase) end(claims.get(key), phase);
  }

  async function start(
    identity: Pick<Claim, 'key' | 'session' | 'sourceSession'>,
    providerId: string,
    payload: HookPayload,
  ): Promise<void> {
    const { key, session } = identity;
    const operation = findToolOperation(payload);
    // A file that is read or searched must be there; other operations may be about to create
    // theirs.
    const mustExist = operation === 'file.read' || operation === 'file.search';
    // Cut before the lookup, so that a call which names very many files does not send them all to
    // the disk.
    const named = listToolFiles(operation, payload).slice(0, targetsPerActivity);
    const resolved = await Promise.all(
      named.map((file) =>
        resolveProjectFile(path.resolve(payload.cwd, file), session.workspaceRoot, mustExist),
      ),
    );
    // Duplicates are removed after the lookup, because two names, such as a file and a link to it,
    // can lead to the same path.
    const files = [...new Set(resolved.filter((file) => file !== null))];
    // The session may have ended during the lookup, as endSession does not wait in the queue. From
    // here on nothing is awaited, so it cannot end before the claim is stored.
    if (files.length === 0 || ended.has(session)) return;
    const known = claims.get(key);
    // A renewed claim takes no further place, so no other has to go for it.
    if (!known) makeRoom(session.webContentsId);
    const started: AgentActivityEvent = {
      activityId: known?.started.activityId ?? randomUUID(),
      providerId,
      workspaceRoot: session.workspaceRoot,
      phase: 'started',
      operation,
      files,
      occurredAt: Date.now(),
    };
    // The old timer finds its claim by key and would otherwise end the renewed one too early.
    clearTimeout(known?.lease);
    // Without unref, a running lease would keep the process from exiting.
    const lease = setTimeout(() => end(claims.get(key), 'cancelled'), activeClaimLeaseMs).unref();
    claims.set(key, { ...identity, started, lease });
    publish(session.webContentsId, started);
  }

  function end(claim: Claim | undefined, phase: AgentActivityEvent['phase']): void {
    if (!claim) return; // it worked on no file of the project
    clearTimeout(claim.lease);
    claims.delete(claim.key);
    const event = { ...claim.started, phase, occurredAt: Date.now() };
    publish(claim.session.webContentsId, event);
  }

  function cancel(matches: (claim: Claim) => boolean): void {
    for (const claim of [...claims.values()].filter(matches)) end(claim, 'cancelled');
  }

  function listOfWindow(webContentsId: number): Claim[] {
    return [...claims.values()].filter(({ session }) => session.webContentsId === webContentsId);
  }

  function makeRoom(webContentsId: number): void {
    const ofWindow = listOfWindow(webContentsId);
    if (ofWindow.length < activeClaimsPerWindow) return;
    console.warn('Agent activity window claim bound reached; the oldest claim was removed.');
    // A renewed claim keeps its old place in the map, so the order there is not enough. With A
    // started at 10, B at 20 and A renewed at 30, the map still lists A first, but B is the
    // oldest.
    const [oldest] = ofWindow.toSorted((one, other) => one.started.occurredAt - other.started.occurredAt);
    end(oldest, 'cancelled');
  }

  return Object.freeze({
    take: (session: ActivitySession, providerId: string, payload: HookPayload) =>
      reports.run(session, () => take(session, providerId, payload)),
    // Acts at once, ahead of waiting reports. A start that is still looking up its files has no
    // claim to cancel yet; it stops when it finds the session marked as ended.
    endSession(session: ActivitySession) {
      ended.add(session);
      cancel((claim) => claim.session === session);
    },
    listForWindow: (webContentsId: number) => listOfWindow(webContentsId).map(({ started }) => started),
  });
}
