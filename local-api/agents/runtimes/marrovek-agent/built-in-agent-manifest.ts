/*
 * Describes the built-in agent in two constants: a manifest of how it is run and who owns its
 * parts, and its capabilities, which start from those of Pi and replace what differs.
 */
import type { AgentCapabilities } from '#shared/agents/contract/runtime.ts';
import { BUILT_IN_AGENT } from '#shared/agents/models/model-lease.ts';
import { PI_CAPABILITIES } from '../pi/pi-manifest.ts';
import type { AgentRuntimeManifest } from '../runtime-manifest.ts';
import { WORKER_PROTOCOL } from './worker-wire.ts';

export const MARROVEK_AGENT_RUNTIME_MANIFEST: AgentRuntimeManifest = {
  id: BUILT_IN_AGENT,
  displayName: 'Built-in Agent',
  description: 'Built-in Agent is MarroVek’s managed coding Agent, powered by a pinned Pi SDK kernel.',
  iconKey: 'built-in-agent',
  priority: 100,
  execution: { kind: 'sdk-mediated-process', distribution: 'bundled', controller: 'bundled-sdk' },
  protocol: { kind: 'rpc', transport: 'stdio-jsonl' },
  integration: { kind: 'managed-harness', adapter: 'custom' },
  trust: { level: 'bundled-verified', publisher: 'MarroVek' },
  ownership: {
    harness: 'marrovek',
    credentials: ['marrovek', 'user-provider'],
    models: 'marrovek',
    billing: ['marrovek', 'user-provider'],
    session: 'marrovek',
  },
  source: 'pinned-pi-sdk',
  compatibility: WORKER_PROTOCOL,
};

/**
 * The spread comes first so that the fields after it win: skills turns from true to false, and the
 * revision and protocol get names of their own. Whatever is not named here, such as steer or
 * compaction, follows a change to PI_CAPABILITIES.
 */
export const MARROVEK_AGENT_CAPABILITIES = {
  ...PI_CAPABILITIES,
  manualApprovals: true,
  skills: false,
  modelConnections: true,
  revision: 'marrovek-pi-rpc:1',
  protocol: { name: 'marrovek-pi-rpc', version: 1 },
} as AgentCapabilities;
