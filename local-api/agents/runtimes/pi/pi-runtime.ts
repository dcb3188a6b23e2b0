import { createPiRpcAdapter } from '../../protocols/pi-rpc/pi-rpc-adapter.ts';
import type { AgentRuntime } from '../agent-runtime.ts';

/** The user's own Pi. Its settings, keys and conversations are its own. */
export const PI_RUNTIME: AgentRuntime = {
  id: 'pi',
  displayName: 'Pi',
  createAdapter: (options) =>
    createPiRpcAdapter(PI_RUNTIME, options, {
      setupMessage: 'Pi has no authenticated model providers. Configure one in Pi, then refresh.',
    }),
};
