import { homedir } from 'node:os';
import path from 'node:path';
import { hostError } from '#shared/item-hosts/host-rpc.ts';
import { createAcpAdapter } from '../../protocols/acp/acp-adapter.ts';
import { historyStoragePath, localHistorySourceScope } from '../history-port.ts';
import {
  runtimeDescriptorFromManifest,
  type AgentRuntimeDefinition,
  type AgentRuntimeManifest,
} from '../runtime-manifest.ts';

const MANIFEST: AgentRuntimeManifest = {
  id: 'hermes',
  displayName: 'Hermes Agent',
  description:
    "The user's Hermes Agent providers, models and native sessions through its first-party ACP server.",
  iconKey: 'hermes',
  priority: 20,
  execution: { kind: 'local-process', distribution: 'user-installed', controller: 'bundled-adapter' },
  protocol: { kind: 'acp', transport: 'stdio-json-rpc' },
  integration: { kind: 'native-protocol', adapter: 'generic-acp' },
  trust: { level: 'first-party', publisher: 'Nous Research' },
  ownership: {
    harness: 'runtime',
    credentials: ['runtime'],
    models: 'runtime',
    billing: ['runtime'],
    session: 'runtime',
  },
  source: 'github.com/NousResearch/hermes-agent',
  compatibility: 'hermes-acp',
};

/** It loads all that it needs. */
const SELF_CHECK_MS = 8_000;

export const HERMES_RUNTIME: AgentRuntimeDefinition = {
  manifest: MANIFEST,
  minimumVersion: '0.16.0',
  async checkProgram(ask) {
    const { code, text } = await ask(['acp', '--check'], SELF_CHECK_MS);
    if (code === 0 && /Hermes ACP check OK/i.test(text)) return;
    const message =
      'Hermes Agent is installed, but its official ACP dependencies are unavailable. Run `hermes acp --check` in a terminal.';
    throw hostError('PROTOCOL_UNAVAILABLE', message);
  },
  createAdapter: (options) =>
    createAcpAdapter(options, {
      descriptor: runtimeDescriptorFromManifest(MANIFEST),
      sourceScopeId: historySource(options.readiness.environment),
      args: ['acp'],
      // One that wants a terminal cannot be used here.
      chooseAuthentication: (methods) => {
        const method = methods.find(
          ({ id, type }) => typeof id === 'string' && id !== '' && type !== 'terminal',
        );
        return method ? String(method['id']) : null;
      },
    }),
};

function historySource(environment: Readonly<Record<string, string | undefined>>): string {
  const home = environment['HOME'] || environment['USERPROFILE'] || homedir();
  const root = historyStoragePath(environment['HERMES_HOME'], path.join(home, '.hermes'), home);
  return localHistorySourceScope('hermes', { root }, { root: path.join(homedir(), '.hermes') });
}
