import type { AgentDisplay } from './display.ts';
import type { AgentDisplayPatch } from './display-patch.ts';
import type { AgentDescriptor, AgentOffer } from './runtime.ts';

/*
 * How a page follows a conversation: it takes one snapshot and then applies frames, one revision after the other. When it
 * has missed one, it takes a new snapshot.
 */

export interface AgentSessionSnapshot extends AgentOffer {
  readonly revision: number;
  readonly session: AgentSessionMetadata;
  readonly display: AgentDisplay;
  readonly runtime: AgentDescriptor;
}

export interface AgentSessionMetadata {
  readonly id: string;
  /** One life of the conversation; it is never stored. */
  readonly instanceId: string;
  readonly title: string;
  readonly selectedModel: string | null;
  readonly selectedEffort: string | null;
  readonly selectedMode: string | null;
}

export type AgentSessionFrame =
  | AgentDeltaFrame
  /** The page is too far behind, and starts over. */
  | { readonly type: 'resync-required'; readonly subscriptionId: string };

export interface AgentDeltaFrame {
  readonly type: 'delta';
  readonly subscriptionId: string;
  /** The one after the revision that the patch starts from. */
  readonly revision: number;
  readonly displayPatch: AgentDisplayPatch;
  readonly session: AgentSessionMetadata;
}
