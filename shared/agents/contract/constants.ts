/*
 * The vocabulary that the main process, every agent host and every page share for agents. The order of these lists is
 * part of it: messages name the allowed values in this order.
 */

/** What a runtime says of itself, each true or false. */
export const AGENT_RUNTIME_CAPABILITIES = [
  'streamingText',
  'structuredToolEvents',
  'commandOutputStreaming',
  'fileChangeEvents',
  'manualApprovals',
  'structuredQuestions',
  'resume',
  'fork',
  'steer',
  'queue',
  'attachments',
  'contextReferences',
  'modelSelection',
  'modeSelection',
  'slashCommands',
  'sessionHistory',
  'usage',
  'accountState',
  'mcp',
  'skills',
  'compaction',
] as const;
export type AgentRuntimeCapability = (typeof AGENT_RUNTIME_CAPABILITIES)[number];

/** Every runtime adapter offers these. */
export const REQUIRED_AGENT_RUNTIME_METHODS = [
  'inspect',
  'createSession',
  'resumeSession',
  'startTurn',
  'interruptTurn',
  'dispose',
] as const;

/**
 * Why a runtime can or cannot be used, and the coarse status that goes with it. The status decides whether it runs; the
 * code decides what people are told, so that a crashed check is never shown as a sign-out.
 */
export const AGENT_READINESS_CODE_STATUS = {
  READY: 'ready',
  RUNTIME_NOT_INSTALLED: 'not-installed',
  RUNTIME_DISCOVERY_FAILED: 'error',
  RUNTIME_INSPECTION_FAILED: 'error',
  RUNTIME_VERSION_UNVERIFIED: 'unsupported-version',
  RUNTIME_VERSION_UNSUPPORTED: 'unsupported-version',
  RUNTIME_SETUP_REQUIRED: 'installed-not-authenticated',
  AUTHENTICATION_REQUIRED: 'installed-not-authenticated',
  AUTHENTICATION_EXPIRED: 'installed-not-authenticated',
  AUTHENTICATION_PROBE_FAILED: 'error',
  AUTHENTICATION_PROBE_CRASHED: 'error',
  AUTHENTICATION_PROBE_TIMED_OUT: 'error',
  AUTHENTICATION_STATUS_UNKNOWN: 'error',
  PROVIDER_CREDENTIALS_REJECTED: 'installed-not-authenticated',
  PROTOCOL_UNAVAILABLE: 'protocol-unavailable',
  PROTOCOL_PROBE_FAILED: 'protocol-unavailable',
} as const;
export type AgentReadinessCode = keyof typeof AGENT_READINESS_CODE_STATUS;
export const AGENT_READINESS_CODES = Object.keys(
  AGENT_READINESS_CODE_STATUS,
) as readonly AgentReadinessCode[];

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
