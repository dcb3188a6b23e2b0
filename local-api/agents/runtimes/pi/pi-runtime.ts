/*
 * Describes the user's installed Pi as an agent runtime: an account check that runs the program,
 * the scope of its stored history, and an adapter over Pi's RPC protocol. The account check and
 * the adapter share one setup message.
 */
import { join } from 'node:path';
import type { Environment } from '../../../programs/process-invocation.ts';
import { createPiRpcAdapter } from '../../protocols/pi-rpc/pi-rpc-adapter.ts';
import { setupRequired } from '../agent-adapter.ts';
import { agentFolder } from '../agent-folder.ts';
import type { AgentRuntime } from '../agent-runtime.ts';
import { localHistorySourceScope } from '../history-source.ts';

const SETUP_MESSAGE = 'Pi has no authenticated model providers. Configure one in Pi, then refresh.';

/** The user's own Pi. Its settings, keys and conversations are its own. */
export const PI_RUNTIME: AgentRuntime = {
  id: 'pi',
  displayName: 'Pi',
  probeEnvironment: { PI_OFFLINE: '1' },
  async checkAccount(ask) {
    const { code, text } = await ask(['--list-models']);
    // Tested before the exit code, so this text leads to setup whatever code Pi ends with.
    if (/no models available/iu.test(text)) throw setupRequired(SETUP_MESSAGE);
    return code === 0 && /^provider +model\b/mu.test(text);
  },
  historySource: (environment) => localHistorySourceScope('pi', foldersOf(environment), foldersOf({})),
  createAdapter: (options) => createPiRpcAdapter(PI_RUNTIME, options, { setupMessage: SETUP_MESSAGE }),
};

function foldersOf(environment: Environment) {
  // The sessions' default is built on this root, so moving the root moves them too, unless their
  // own variable is set.
  const root = agentFolder(environment, ['PI_CODING_AGENT_DIR'], '.pi/agent');
  return {
    root,
    sessions: agentFolder(environment, ['PI_CODING_AGENT_SESSION_DIR'], join(root, 'sessions')),
  };
}
