import { createPiRpcAdapter } from '../../protocols/pi-rpc/pi-rpc-adapter.ts';
import { setupRequired } from '../agent-adapter.ts';
import type { AgentRuntime } from '../agent-runtime.ts';

const SETUP_MESSAGE = 'Pi has no authenticated model providers. Configure one in Pi, then refresh.';

/** The user's own Pi. Its settings, keys and conversations are its own. */
export const PI_RUNTIME: AgentRuntime = {
  id: 'pi',
  displayName: 'Pi',
  probeEnvironment: { PI_OFFLINE: '1' },
  async checkAccount(ask) {
    const { code, text } = await ask(['--list-models']);
    if (/no models available/iu.test(text)) throw setupRequired(SETUP_MESSAGE);
    return code === 0 && /^provider +model\b/mu.test(text);
  },
  createAdapter: (options) => createPiRpcAdapter(PI_RUNTIME, options, { setupMessage: SETUP_MESSAGE }),
};
