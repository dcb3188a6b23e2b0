/*
 * Holds the fixed description of the Pi runtime: a manifest of how it is run and who owns its
 * parts, and the capabilities that it offers. The built-in agent spreads these capabilities into
 * its own, so a change here reaches that agent too, unless it replaces the field.
 */
import type { AgentCapabilities } from '#shared/agents/contract/runtime.ts';
import {
  PI_NATIVE_IMAGE_MAX_BYTES,
  PI_NATIVE_IMAGE_MIME_TYPES,
} from '../../protocols/pi-rpc/pi-prompt-input.ts';
import type { AgentRuntimeManifest } from '../runtime-manifest.ts';

/**
 * Harness, models and session belong to the runtime, credentials and billing to the user's
 * provider. The built-in agent's manifest names "marrovek" in each of these places.
 */
export const PI_RUNTIME_MANIFEST: AgentRuntimeManifest = {
  id: 'pi',
  displayName: 'Pi',
  description: 'The user’s Pi coding-agent installation, providers, models, tools and native sessions.',
  iconKey: 'pi',
  priority: 20,
  execution: { kind: 'local-process', distribution: 'user-installed', controller: 'bundled-adapter' },
  protocol: { kind: 'rpc', transport: 'stdio-jsonl' },
  integration: { kind: 'specialized-native', adapter: 'specialized' },
  trust: { level: 'first-party', publisher: 'Pi' },
  ownership: {
    harness: 'runtime',
    credentials: ['user-provider'],
    models: 'runtime',
    billing: ['user-provider'],
    session: 'runtime',
  },
  source: 'official-pi-rpc',
  compatibility: 'pi-rpc-v1',
};

const MIB = 1024 * 1024;

/**
 * Partial, so a reader must expect missing fields: manualApprovals, for example, is added only by
 * the built-in agent. The size limit for all references equals that for one, 25 MiB. Two files of
 * 13 MiB each pass alone but come to 26 together, well before the count of 32 matters.
 */
export const PI_CAPABILITIES: Partial<AgentCapabilities> = {
  streamingText: true,
  structuredToolEvents: true,
  commandOutputStreaming: true,
  fileChangeEvents: true,
  structuredQuestions: true,
  resume: true,
  steer: true,
  queue: true,
  attachments: true,
  contextReferences: true,
  modelSelection: true,
  slashCommands: true,
  sessionHistory: true,
  usage: true,
  accountState: true,
  skills: true,
  compaction: true,
  revision: 'pi-rpc:1',
  protocol: { name: 'pi-rpc', version: 1 },
  constraints: {
    modelSwitch: 'turn-boundary',
    modeSwitch: 'unsupported',
    forkRequiresIdle: true,
    compactionRequiresIdle: true,
  },
  history: { discovery: 'unsupported', exactOpen: 'supported', hydration: 'snapshot' },
  recovery: { strategy: 'snapshot-reload', activeExecution: 'outcome-unknown', atomicHandoff: false },
  referenceInputs: {
    schemaVersion: 1,
    workspace: { crossRoots: true, files: true, directories: true },
    attachments: {
      image: { accepted: true, mimeTypes: PI_NATIVE_IMAGE_MIME_TYPES, maxBytes: PI_NATIVE_IMAGE_MAX_BYTES },
      text: { accepted: true },
      audio: { accepted: false },
      video: { accepted: false },
      binary: { accepted: true },
    },
    limits: { maxCount: 32, maxBytesPerReference: 25 * MIB, maxTotalBytes: 25 * MIB },
    steer: true,
    attachmentOnly: false,
  },
};
