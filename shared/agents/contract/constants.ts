/*
 * The vocabulary that the main process, every agent host and every page share for agents. The order of these lists is
 * part of it: messages name the allowed values in this order.
 */

export const AGENT_APPROVAL_DECISIONS = ['accept', 'acceptForSession', 'decline', 'cancel'] as const;
export type AgentApprovalDecision = (typeof AGENT_APPROVAL_DECISIONS)[number];

const MIB = 1024 * 1024;

/** Texts are counted in UTF-16 units, sizes in bytes. */
export const agentContractLimits = Object.freeze({
  maxPathLength: 4_096,
  /** Of a prompt or a message of the user. */
  maxMessageLength: 128 * 1024,
  /** Of one turn or draft. */
  maxReferenceCount: 32,
  maxReferenceBytes: 25 * MIB,
  maxTotalReferenceBytes: 25 * MIB,
});
