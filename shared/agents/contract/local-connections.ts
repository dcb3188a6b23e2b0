/*
 * Turns an untrusted snapshot of the machine's agent programs into a fresh, bounded record. The
 * lists in `agentLocalConnectionStates` serve twice: the exported state types are derived from
 * them, and `readConnection` checks values against them at run time, so the two cannot drift
 * apart. `sanitizeAgentLocalConnectionsSnapshot` checks the outer lists and the time first, then
 * reads each connection through `readFields` with a rule for each field.
 */
import {
  assertArray,
  assertBoolean,
  assertRecord,
  choice,
  contractError,
  readFields,
  requiredOpaqueId,
  requiredString,
  text,
  unlessMissing,
  type Rule,
} from './validation.ts';

/* Which agent programs this machine has, as the page may know it: no paths, no output, no environment. */

const agentLocalConnectionStates = {
  installation: ['not-found', 'detected', 'unsupported', 'broken'],
  authentication: ['unknown', 'signed-out', 'signed-in', 'expired', 'error'],
  integration: [
    'inventory-only',
    'setup-required',
    'protocol-unavailable',
    'ready',
    'incompatible',
    'blocked',
    /** Only in older snapshots. */
    'bridge-required',
  ],
  source: [
    'configured',
    'user-installation',
    'system-installation',
    'path-installation',
    'application-bundle',
  ],
  action: ['refresh', 'learn-more'],
} as const;

/**
 * Indexing with `[number]` turns each list into the union of its entries. That works only because
 * of `as const`; without it the types would widen to `string`.
 */
type States = typeof agentLocalConnectionStates;
export type AgentLocalInstallationState = States['installation'][number];
export type AgentLocalAuthenticationState = States['authentication'][number];
/**
 * Includes `bridge-required`, so code that tells these states apart still has to handle it.
 */
export type AgentLocalIntegrationState = States['integration'][number];
export type AgentLocalConnectionSource = States['source'][number];

export interface AgentLocalConnection {
  readonly id: string;
  readonly displayName: string;
  readonly installation: AgentLocalInstallationState;
  readonly version: string | null;
  readonly authentication: AgentLocalAuthenticationState;
  readonly integration: AgentLocalIntegrationState;
  /** What could be found out. */
  readonly capabilities: {
    readonly versionProbe: boolean;
    readonly authenticationProbe: boolean;
    readonly protocolProbe: boolean;
  };
  /**
   * Taken as it was sent. Nothing here compares it with `installation` or `integration`, so a
   * snapshot may contradict itself and still pass.
   */
  readonly selectable: boolean;
  readonly statusMessage: string;
  readonly actions: readonly { readonly id: States['action'][number]; readonly label: string }[];
  readonly source?: AgentLocalConnectionSource;
}

export interface AgentLocalConnectionsSnapshot {
  readonly connections: readonly AgentLocalConnection[];
  readonly scannedAt: string;
  readonly warnings: readonly string[];
}

/**
 * These are inclusive: 16 connections pass, and a 17th fails the snapshot instead of being cut
 * off.
 */
const MAX_CONNECTIONS = 16;
const MAX_WARNINGS = 16;
const MAX_ACTIONS = 8;

/** A new record of these fields alone. One that is wrong fails the whole snapshot. */
export function sanitizeAgentLocalConnectionsSnapshot(value: unknown): AgentLocalConnectionsSnapshot {
  const given = assertRecord(value, 'Local Agent connections snapshot');
  const connections = atMost(MAX_CONNECTIONS, given['connections'], 'connections', 'Local Agent connections');
  const scannedAt = requiredString(given['scannedAt'], 'scannedAt', 64);
  // `Date.parse` gives NaN for what it cannot read. The string itself is kept, not rewritten in
  // another form.
  if (Number.isNaN(Date.parse(scannedAt))) throw contractError('scannedAt', 'must be an ISO timestamp');
  const warnings = atMost(MAX_WARNINGS, given['warnings'], 'warnings', 'Local Agent warnings');
  return {
    connections: connections.map((each, index) => readConnection(each, `connections[${index}]`)),
    scannedAt,
    warnings: warnings.map((warning, index) => requiredString(warning, `warnings[${index}]`, 512)),
  };
}

function readConnection(value: unknown, label: string): AgentLocalConnection {
  const states = agentLocalConnectionStates;
  return readFields(value, label, {
    id: requiredOpaqueId,
    displayName: text(80),
    installation: choice(states.installation),
    // Null passes as "no version known"; anything else has to be a string that `requiredString`
    // accepts.
    version: (version, at) => (version === null ? null : requiredString(version, at, 80)),
    authentication: choice(states.authentication),
    integration: choice(states.integration),
    capabilities: (probes, at) =>
      readFields(probes, at, {
        versionProbe: isTrueOrFalse,
        authenticationProbe: isTrueOrFalse,
        protocolProbe: isTrueOrFalse,
      }),
    selectable: isTrueOrFalse,
    statusMessage: text(512),
    // The limit is checked before the actions are read, and the index goes into the label, so an
    // error names the action that is wrong.
    actions: (actions, at) =>
      atMost(MAX_ACTIONS, actions, at).map((action, index) =>
        readFields(action, `${at}[${index}]`, { id: choice(states.action), label: text(80) }),
      ),
    source: unlessMissing(choice(states.source)),
  }) as AgentLocalConnection;
}

/**
 * Passes on the value and label alone, leaving the message to `assertBoolean`.
 */
const isTrueOrFalse: Rule<boolean> = (value, label) => assertBoolean(value, label);

/**
 * `label` names the value when it is no list, `name` when it is too long. For the connections
 * these are "Local Agent connections" and "connections"; the actions use one path for both.
 */
function atMost(most: number, value: unknown, name: string, label = name): readonly unknown[] {
  const entries = assertArray(value, label);
  if (entries.length > most) throw contractError(name, 'contains too many entries');
  return entries;
}
