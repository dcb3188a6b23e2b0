import { codedError } from '#shared/coded-error.ts';
import { parseFields } from '#shared/fields.ts';
import { agentFolder } from '../agent-folder.ts';
import type { AgentRuntime } from '../agent-runtime.ts';
import { folderSource } from '../history-source.ts';
import { createClaudeAdapter } from './claude-adapter.ts';

/** The user's own Claude Code. Its settings, keys and conversations are its own. */
export const CLAUDE_RUNTIME: AgentRuntime = {
  id: 'claude',
  displayName: 'Claude Agent',
  probeEnvironment: { CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1' },
  async checkAccount(ask) {
    // Versions that do not know the command would send it to the model, as a prompt.
    const help = await ask(['--help']);
    if (!/^ *auth\b/mu.test(help.text)) return false;
    const { text } = await ask(['auth', 'status']);
    const method = parseFields(/\{[^]*\}/u.exec(text)?.[0])?.['authMethod'];
    // The first is the user's subscription, which is only for Claude Code itself.
    if (method === 'claude.ai' || method === 'none') {
      throw codedError('KEY_REQUIRED', 'Claude Code has no key that it could use here.');
    }
    // The token of a gateway, or that of a subscription.
    return typeof method === 'string' && method !== 'oauth_token';
  },
  historySource: folderSource('claude', ['CLAUDE_CONFIG_DIR'], '.claude'),
  createAdapter: (options) =>
    createClaudeAdapter(options, agentFolder(options.program.environment, ['CLAUDE_CONFIG_DIR'], '.claude')),
};
