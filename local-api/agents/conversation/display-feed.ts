import { randomUUID } from 'node:crypto';
import {
  assertAgentSessionFrame,
  type AgentDeltaFrame,
  type AgentSessionFeedReceipt,
  type AgentSessionFrame,
  type AgentSessionMetadata,
  type AgentSessionSnapshot,
} from '#shared/agents/contract/session-snapshot.ts';
import { countTextBytes } from '../agent-events/bound-value.ts';
import { projectAgentControlView } from '../domain/control/control-view.ts';
import type { AgentCommit, AgentSessionActor } from '../domain/session-actor.ts';

/*
 * How pages follow a conversation: each gets a snapshot and then every change, one after the other, and says what it has
 * applied. One that falls too far behind is told to start over.
 */

const MAX_FRAMES = 512;
const MAX_BYTES = 8 * 1024 * 1024;
const MAX_SUBSCRIPTIONS = 4;

interface Subscription {
  readonly id: string;
  readonly initialRevision: number;
  send(frame: AgentSessionFrame): void;
  acknowledged: number;
  /** It has its snapshot. Until then changes wait. */
  isReady: boolean;
  needsResync: boolean;
  /** Waiting or sent, and not acknowledged. */
  frames: AgentDeltaFrame[];
  bytes: number;
}

interface FeedSource {
  readonly actor: AgentSessionActor;
  snapshot(): AgentSessionSnapshot;
  metadata(commit: AgentCommit): AgentSessionMetadata;
  onFailure(error: unknown): void;
}

interface Acknowledgement {
  readonly subscriptionId: string;
  readonly streamId: string;
  readonly revision: number;
}

export function createAgentDisplayFeed({ actor, snapshot, metadata, onFailure }: FeedSource) {
  const subscriptions = new Map<string, Subscription>();
  const sizes = new WeakMap<AgentDeltaFrame, number>();
  const { streamId } = actor.control();
  const unsubscribe = actor.subscribe(publish);

  function attach(receive: Subscription['send']): AgentSessionFeedReceipt {
    if (subscriptions.size >= MAX_SUBSCRIPTIONS) {
      throw new Error('Agent display subscription budget is exhausted.');
    }
    const { revision } = actor.control();
    const subscription: Subscription = {
      id: `subscription-${randomUUID()}`,
      initialRevision: revision,
      send: receive,
      acknowledged: revision,
      isReady: false,
      needsResync: false,
      frames: [],
      bytes: 0,
    };
    subscriptions.set(subscription.id, subscription);
    return { subscriptionId: subscription.id, snapshot: snapshot() };
  }

  function publish(commit: AgentCommit): void {
    if (subscriptions.size === 0) return;
    const { baseRevision, revision, displayPatch } = commit;
    const control = projectAgentControlView(commit.control);
    const session = metadata(commit);
    for (const subscription of subscriptions.values()) {
      const base = { type: 'delta', subscriptionId: subscription.id, streamId } as const;
      deliver(subscription, { ...base, baseRevision, revision, control, displayPatch, session });
    }
  }

  function deliver(subscription: Subscription, frame: AgentDeltaFrame): void {
    if (subscription.needsResync) return;
    subscription.frames.push(frame);
    subscription.bytes += sizeOf(frame);
    if (subscription.frames.length <= MAX_FRAMES && subscription.bytes <= MAX_BYTES) {
      if (subscription.isReady) send(subscription, frame);
      return;
    }
    Object.assign(subscription, { frames: [], bytes: 0, needsResync: true });
    if (subscription.isReady) sendResync(subscription, frame.revision);
  }

  function send(subscription: Subscription, frame: AgentSessionFrame): void {
    try {
      subscription.send(assertAgentSessionFrame(frame));
    } catch (error) {
      subscriptions.delete(subscription.id);
      onFailure(error);
    }
  }

  function sendResync(subscription: Subscription, revision: number): void {
    send(subscription, { type: 'resync-required', subscriptionId: subscription.id, streamId, revision });
  }

  function sizeOf(frame: AgentDeltaFrame): number {
    const size = sizes.get(frame) ?? countTextBytes(frame);
    sizes.set(frame, size);
    return size;
  }

  function find(subscriptionId: string): Subscription {
    const subscription = subscriptions.get(subscriptionId);
    if (subscription) return subscription;
    throw new Error('Agent session subscription is stale or not owned by this window.');
  }

  function acknowledge(request: Acknowledgement): void {
    const subscription = find(request.subscriptionId);
    const { revision } = actor.control();
    if (request.streamId !== streamId) throw new Error('Agent session feed generation is stale.');
    if (request.revision > revision) throw new Error('Agent session feed acknowledgement is ahead of Main.');
    if (!subscription.isReady && request.revision !== subscription.initialRevision) {
      throw new Error('Agent session feed acknowledgement does not match its snapshot revision.');
    }
    const isFirst = !subscription.isReady;
    subscription.isReady = true;
    subscription.acknowledged = Math.max(subscription.acknowledged, request.revision);
    subscription.frames = subscription.frames.filter((frame) => frame.revision > subscription.acknowledged);
    subscription.bytes = subscription.frames.reduce((sum, frame) => sum + sizeOf(frame), 0);
    if (subscription.needsResync) sendResync(subscription, revision);
    else if (isFirst) for (const frame of subscription.frames) send(subscription, frame);
  }

  function detach(subscriptionId: string): void {
    subscriptions.delete(subscriptionId);
  }

  function close(): void {
    unsubscribe();
    subscriptions.clear();
  }

  return { attach, acknowledge, detach, close };
}
