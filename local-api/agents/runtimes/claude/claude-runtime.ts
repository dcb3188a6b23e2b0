import { agentFolder } from '../agent-folder.ts';
import type { AgentRuntime } from '../agent-runtime.ts';
import { createClaudeAdapter } from './claude-adapter.ts';

/** The user's own Claude Code. Its settings, keys and conversations are its own. */
export const CLAUDE_RUNTIME: AgentRuntime = {
  id: 'claude',
  displayName: 'Claude Agent',
  createAdapter: (options) =>
    createClaudeAdapter(options, agentFolder(options.program.environment, ['CLAUDE_CONFIG_DIR'], '.claude')),
};
