import type { AgentSessionFrame, AgentSessionSnapshot } from './contract/session-snapshot.ts';

/*
 * How a page follows a conversation over the port of its process, which it gets from `connectAgentSession`:
 *
 *     page ── attach (a call) ──> host        answers a snapshot
 *          ── acknowledge ──>                 "it is on the screen"
 *          <── agent-frame, agent-frame, … ── each continues where the one before it ended
 *          ── acknowledge ──>                 now and then, for the newest revision
 */

/** What a page may call. Commands go by way of the main process, which knows what they may name. */
export interface AgentDisplayCalls {
  attach: [];
  acknowledge: [{ readonly subscriptionId: string; readonly revision: number }];
  detach: [{ readonly subscriptionId: string }];
}

export interface AgentDisplayAnswers {
  attach: { readonly subscriptionId: string; readonly snapshot: AgentSessionSnapshot };
  acknowledge: void;
  detach: void;
}

export interface AgentFrameNotice {
  readonly type: 'agent-frame';
  readonly connection: string;
  readonly frame: AgentSessionFrame;
}
