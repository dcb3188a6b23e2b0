import type { AgentDisplay } from './display.ts';
import type { AgentDisplayPatch } from './display-patch.ts';
import type { AgentCommand, AgentDescriptor, AgentOffer } from './runtime.ts';

/*
 * How a page follows a conversation, over a port of its own from `connectAgentSession`:
 *
 *     page <── snapshot ──────────────── host    at first, and when the page has fallen too far behind
 *          <── change, change, … ─────           each continues where the one before it ended
 *          ── {shown: revision} ──────>          now and then: "it is on the screen"
 */

export type AgentSessionNews =
  | { readonly snapshot: AgentSessionSnapshot }
  | { readonly change: AgentSessionChange };

export interface AgentSessionChange {
  readonly revision: number;
  readonly displayPatch: AgentDisplayPatch;
  readonly session: AgentSessionMetadata;
  /** When they are no longer those that the page knows. */
  readonly commands?: readonly AgentCommand[];
}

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
  /** The agent keeps it, so that it can be opened again. */
  readonly isConfirmed: boolean;
  readonly title: string;
  readonly selectedModel: string | null;
  readonly selectedEffort: string | null;
  readonly selectedMode: string | null;
}
