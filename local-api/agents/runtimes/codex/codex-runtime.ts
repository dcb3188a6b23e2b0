import { homedir } from 'node:os';
import path from 'node:path';
import type { AgentCapabilities } from '#shared/agents/contract/runtime.ts';
import { historyStoragePath, localHistorySourceScope } from '../history-port.ts';
import {
  runtimeDescriptorFromManifest,
  type AgentRuntimeDefinition,
  type AgentRuntimeManifest,
} from '../runtime-manifest.ts';
import { CODEX_IMAGE_MIME_TYPES, createCodexAdapter } from './codex-adapter.ts';

const MANIFEST: AgentRuntimeManifest = {
  id: 'codex',
  displayName: 'Codex',
  description: 'Codex’s native app-server, login, models, tools, approvals and sessions.',
  iconKey: 'codex',
  priority: 50,
  execution: { kind: 'local-process', distribution: 'user-installed', controller: 'bundled-adapter' },
  protocol: { kind: 'app-server', transport: 'stdio-json-rpc' },
  integration: { kind: 'specialized-native', adapter: 'specialized' },
  trust: { level: 'first-party', publisher: 'OpenAI' },
  ownership: {
    harness: 'runtime',
    credentials: ['runtime'],
    models: 'runtime',
    billing: ['runtime'],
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
  steer: true,
  queue: true,
  attachments: true,
  contextReferences: true,
  modelSelection: true,
  modeSelection: false,
  slashCommands: false,
  sessionHistory: true,
  usage: true,
  accountState: true,
  mcp: true,
  skills: true,
  compaction: true,
  revision: 'codex-app-server:1',
  protocol: { name: 'codex-app-server', version: 1 },
  constraints: {
    modelSwitch: 'turn-boundary',
    modeSwitch: 'unsupported',
    forkRequiresIdle: true,
    compactionRequiresIdle: true,
  },
  history: { discovery: 'paged', exactOpen: 'supported', hydration: 'paged' },
  recovery: { strategy: 'object-reconciliation', activeExecution: 'outcome-unknown', atomicHandoff: false },
  referenceInputs: {
    schemaVersion: 1,
    workspace: { crossRoots: true, files: true, directories: true },
    attachments: {
      image: { accepted: true, mimeTypes: CODEX_IMAGE_MIME_TYPES },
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

/** The user's own Codex. Its login, settings and conversations are its own. */
export const CODEX_RUNTIME: AgentRuntimeDefinition = {
  manifest: MANIFEST,
  minimumVersion: '0.144.1',
  createAdapter(options) {
    const { environment } = options.readiness;
    const home = environment['HOME'] || homedir();
    const root = historyStoragePath(environment['CODEX_HOME'], path.join(home, '.codex'), home);
    return createCodexAdapter(options, {
      descriptor: runtimeDescriptorFromManifest(MANIFEST),
      sourceScopeId: localHistorySourceScope('codex', { root }, { root: path.join(homedir(), '.codex') }),
      capabilities: CAPABILITIES,
    });
  },
};
