import path from 'node:path';
import { homedir } from 'node:os';
import { createPiRpcAdapter } from '../../protocols/pi-rpc/pi-rpc-adapter.ts';
import { historyStoragePath, localHistorySourceScope } from '../history-port.ts';
import { runtimeDescriptorFromManifest, type AgentRuntimeDefinition } from '../runtime-manifest.ts';
import { PI_CAPABILITIES, PI_RUNTIME_MANIFEST } from './pi-manifest.ts';

type Environment = Readonly<Record<string, string | undefined>>;

/** The user's own Pi. Its settings, keys and conversations are its own. */
export const PI_RUNTIME: AgentRuntimeDefinition = {
  manifest: PI_RUNTIME_MANIFEST,
  createAdapter: (options) =>
    createPiRpcAdapter(options, {
      descriptor: runtimeDescriptorFromManifest(PI_RUNTIME_MANIFEST),
      sourceScopeId: piHistorySource(options.readiness.environment),
      capabilities: PI_CAPABILITIES,
      setupMessage: 'Pi has no authenticated model providers. Configure one in Pi, then refresh.',
    }),
};

/** Another folder for Pi's conversations is another history. */
function piHistorySource(environment: Environment): string {
  const home = environment['HOME'] || homedir();
  const standard = path.join(homedir(), '.pi/agent');
  const root = historyStoragePath(environment['PI_CODING_AGENT_DIR'], path.join(home, '.pi/agent'), home);
  const sessions = historyStoragePath(
    environment['PI_CODING_AGENT_SESSION_DIR'],
    path.join(root, 'sessions'),
    home,
  );
  return localHistorySourceScope(
    'pi',
    { root, sessions },
    { root: standard, sessions: path.join(standard, 'sessions') },
  );
}
