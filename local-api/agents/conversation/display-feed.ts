import { randomUUID } from 'node:crypto';
import type { AgentDisplayAnswers, AgentDisplayCalls } from '#shared/agents/agent-display-port.ts';
import type {
  AgentDeltaFrame,
  AgentSessionFrame,
  AgentSessionMetadata,
  AgentSessionSnapshot,
} from '#shared/agents/contract/session-snapshot.ts';
import { countTextBytes } from '../agent-events/bound-value.ts';
import type { AgentDisplayChange, LiveDisplay } from '../transcript/live-display.ts';

/*
 * How pages follow a conversation: each gets a snapshot and then every change, one after the other, and says what it has
 * applied. One that falls too far behind is told to start over.
 */

const MAX_FRAMES = 512;
const MAX_BYTES = 8 * 1024 * 1024;
const MAX_SUBSCRIPTIONS = 4;

interface Subscription {
  readonly id: string;
  send(frame: AgentSessionFrame): void;
  /** It has its snapshot. Until then changes wait. */
  isReady: boolean;
  needsResync: boolean;
  /** Waiting or sent, and not acknowledged. */
  pending: readonly { readonly frame: AgentDeltaFrame; readonly bytes: number }[];
}

interface FeedSource {
  readonly display: LiveDisplay;
  snapshot(): AgentSessionSnapshot;
  metadata(): AgentSessionMetadata;
  onFailure(error: unknown): void;
}

export function createAgentDisplayFeed({ display, snapshot, metadata, onFailure }: FeedSource) {
  const subscriptions = new Map<string, Subscription>();
  const unsubscribe = display.subscribe(publish);

  function attach(send: Subscription['send']): AgentDisplayAnswers['attach'] {
    if (subscriptions.size >= MAX_SUBSCRIPTIONS) {
      throw new Error('Agent display subscription budget is exhausted.');
    }
    const id = `subscription-${randomUUID()}`;
    subscriptions.set(id, { id, send, isReady: false, needsResync: false, pending: [] });
    return { subscriptionId: id, snapshot: snapshot() };
  }

  function publish({ revision, patch: displayPatch }: AgentDisplayChange): void {
    const session = metadata();
    for (const subscription of subscriptions.values()) {
      deliver(subscription, {
        type: 'delta',
        subscriptionId: subscription.id,
        revision,
        displayPatch,
        session,
      });
    }
  }

  function deliver(subscription: Subscription, frame: AgentDeltaFrame): void {
    if (subscription.needsResync) return;
    const pending = [...subscription.pending, { frame, bytes: countTextBytes(frame) }];
    const isBehind =
      pending.length > MAX_FRAMES || pending.reduce((sum, { bytes }) => sum + bytes, 0) > MAX_BYTES;
    Object.assign(subscription, { pending: isBehind ? [] : pending, needsResync: isBehind });
    if (!subscription.isReady) return;
    if (isBehind) sendResync(subscription);
    else post(subscription, frame);
  }

  function post(subscription: Subscription, frame: AgentSessionFrame): void {
    try {
      subscription.send(frame);
    } catch (error) {
      subscriptions.delete(subscription.id);
      onFailure(error);
    }
  }

  function sendResync(subscription: Subscription): void {
    post(subscription, { type: 'resync-required', subscriptionId: subscription.id });
  }

  function acknowledge({ subscriptionId, revision }: AgentDisplayCalls['acknowledge'][0]): void {
    const subscription = subscriptions.get(subscriptionId);
    if (!subscription) throw new Error('Agent session subscription is stale or not owned by this window.');
    const isFirst = !subscription.isReady;
    subscription.isReady = true;
    subscription.pending = subscription.pending.filter(({ frame }) => frame.revision > revision);
    if (subscription.needsResync) sendResync(subscription);
    else if (isFirst) for (const { frame } of subscription.pending) post(subscription, frame);
  }

  function close(): void {
    unsubscribe();
    subscriptions.clear();
  }

  return {
    attach,
    acknowledge,
    detach: (subscriptionId: string) => void subscriptions.delete(subscriptionId),
    close,
  };
}
