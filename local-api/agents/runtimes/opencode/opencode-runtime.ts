import { homedir } from 'node:os';
import path from 'node:path';
import { createAcpAdapter } from '../../protocols/acp/acp-adapter.ts';
import { historyStoragePath, localHistorySourceScope } from '../history-port.ts';
import {
  runtimeDescriptorFromManifest,
  type AgentRuntimeDefinition,
  type AgentRuntimeManifest,
} from '../runtime-manifest.ts';

const MANIFEST: AgentRuntimeManifest = {
  id: 'opencode-native',
  displayName: 'OpenCode',
  description: 'The user’s OpenCode installation, profile, providers and native sessions.',
  iconKey: 'opencode',
  priority: 30,
  execution: { kind: 'local-process', distribution: 'user-installed', controller: 'bundled-adapter' },
  protocol: { kind: 'acp', transport: 'stdio-json-rpc' },
  integration: { kind: 'native-protocol', adapter: 'generic-acp' },
  trust: { level: 'first-party', publisher: 'Anomaly' },
  ownership: {
    harness: 'runtime',
    credentials: ['user-provider'],
    models: 'runtime',
    billing: ['user-provider'],
    session: 'runtime',
  },
};

/** It shares nothing, installs nothing, and runs nothing that a project names. */
const ENVIRONMENT = {
  OPENCODE_CLIENT: 'marrovek-desktop-native',
  OPENCODE_AUTO_SHARE: 'false',
  OPENCODE_DISABLE_AUTOUPDATE: '1',
  OPENCODE_DISABLE_PROJECT_CONFIG: '1',
  OPENCODE_DISABLE_SHARE: '1',
  // Its questions never reach anybody, and it would wait for the answers.
  OPENCODE_ENABLE_QUESTION_TOOL: 'false',
};

/** Settings besides those of the user's files. Without them, a refused call would end the turn. */
const SETTINGS = { OPENCODE_CONFIG_CONTENT: '{"experimental":{"continue_loop_on_deny":true}}' };

export const OPENCODE_RUNTIME: AgentRuntimeDefinition = {
  manifest: MANIFEST,
  createAdapter: (options) =>
    createAcpAdapter(options, {
      descriptor: runtimeDescriptorFromManifest(MANIFEST),
      sourceScopeId: historySource(options.readiness.environment),
      args: ['acp'],
      environment: {
        ...(!options.readiness.environment['OPENCODE_CONFIG_CONTENT'] && SETTINGS),
        ...ENVIRONMENT,
      },
      writesItself: true,
    }),
};

function historySource(environment: Readonly<Record<string, string | undefined>>): string {
  const home = environment['HOME'] || homedir();
  const data = historyStoragePath(environment['XDG_DATA_HOME'], path.join(home, '.local/share'), home);
  const others = {
    database: environment['OPENCODE_DB'] ?? '',
    profile: environment['OPENCODE_CONFIG_DIR'] ?? '',
    testHome: environment['OPENCODE_TEST_HOME'] ?? '',
  };
  const standard = { data: path.join(homedir(), '.local/share'), database: '', profile: '', testHome: '' };
  return localHistorySourceScope('opencode', { data, ...others }, standard);
}
