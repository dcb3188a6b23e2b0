import type { AgentRuntime } from '../agent-runtime.ts';
import { createCodexAdapter } from './codex-adapter.ts';

/** The user's own Codex. Its login, settings and conversations are its own. */
export const CODEX_RUNTIME: AgentRuntime = {
  id: 'codex',
  displayName: 'Codex',
  minimumVersion: '0.144.1',
  createAdapter: createCodexAdapter,
};
