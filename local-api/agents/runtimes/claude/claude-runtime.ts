import { homedir } from 'node:os';
import path from 'node:path';
import type { AgentCapabilities } from '#shared/agents/contract/runtime.ts';
import { historyStoragePath, localHistorySourceScope } from '../history-port.ts';
import {
  runtimeDescriptorFromManifest,
  type AgentRuntimeDefinition,
  type AgentRuntimeManifest,
} from '../runtime-manifest.ts';
import { createClaudeAdapter } from './claude-adapter.ts';
import { CLAUDE_IMAGE_MAX_BYTES, CLAUDE_IMAGE_MIME_TYPES } from './claude-prompt.ts';

const MANIFEST: AgentRuntimeManifest = {
  id: 'claude',
  displayName: 'Claude Agent',
  description: 'The user’s Claude Code, with a separately configured API key or supported cloud credentials.',
  iconKey: 'claude',
  priority: 40,
  execution: { kind: 'local-process', distribution: 'user-installed', controller: 'bundled-adapter' },
  protocol: { kind: 'agent-sdk', transport: 'stdio-jsonl' },
  integration: { kind: 'specialized-native', adapter: 'specialized' },
  trust: { level: 'first-party', publisher: 'Anthropic' },
  ownership: {
    harness: 'runtime',
    credentials: ['user-provider'],
    models: 'runtime',
    billing: ['user-provider'],
    session: 'runtime',
  },
};

const MIB = 1024 * 1024;

const CAPABILITIES: AgentCapabilities = {
  streamingText: true,
  structuredToolEvents: true,
  commandOutputStreaming: true,
  fileChangeEvents: true,
  manualApprovals: true,
  structuredQuestions: true,
  resume: true,
  fork: true,
  steer: false,
  // It begins turns by itself, such as when a command in the background has ended.
  queue: true,
  attachments: true,
  contextReferences: true,
  modelSelection: true,
  modeSelection: true,
  slashCommands: true,
  sessionHistory: true,
  usage: true,
  accountState: true,
  mcp: true,
  skills: true,
  compaction: false,
  protocol: { name: 'claude-stream-json', version: 1 },
  constraints: {
    modelSwitch: 'turn-boundary',
    modeSwitch: 'turn-boundary',
    forkRequiresIdle: true,
    compactionRequiresIdle: true,
  },
  history: { discovery: 'paged', exactOpen: 'supported', hydration: 'snapshot' },
  recovery: { strategy: 'snapshot-reload', activeExecution: 'outcome-unknown', atomicHandoff: false },
  referenceInputs: {
    schemaVersion: 1,
    workspace: { crossRoots: true, files: true, directories: true },
    attachments: {
      image: { accepted: true, mimeTypes: CLAUDE_IMAGE_MIME_TYPES, maxBytes: CLAUDE_IMAGE_MAX_BYTES },
      text: { accepted: true },
      audio: { accepted: false },
      video: { accepted: false },
      binary: { accepted: true },
    },
    limits: { maxCount: 32, maxBytesPerReference: 25 * MIB, maxTotalBytes: 25 * MIB },
    steer: false,
    attachmentOnly: false,
  },
};

/** The user's own Claude Code. Its settings, keys and conversations are its own. */
export const CLAUDE_RUNTIME: AgentRuntimeDefinition = {
  manifest: MANIFEST,
  createAdapter(options) {
    const { environment, version } = options.readiness;
    const home = environment['HOME'] || homedir();
    const root = historyStoragePath(environment['CLAUDE_CONFIG_DIR'], path.join(home, '.claude'), home);
    const capabilities = { ...CAPABILITIES, revision: `claude-code:${version ?? 'unknown'}` };
    return createClaudeAdapter(options, {
      descriptor: runtimeDescriptorFromManifest(MANIFEST),
      sourceScopeId: localHistorySourceScope('claude', { root }, { root: path.join(homedir(), '.claude') }),
      historyRoot: root,
      capabilities,
    });
  },
};
