import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { agentFolder } from '../agent-folder.ts';
import type { AgentRuntime } from '../agent-runtime.ts';
import { codedError } from '#shared/coded-error.ts';
import { folderSource } from '../history-source.ts';
import { createCodexAdapter } from './codex-adapter.ts';

/** In its settings: another provider than OpenAI, which may need no account. */
const OTHER_PROVIDER = /^\s*(?:model_provider|profile)\s*=/mu;

/** The user's own Codex. Its login, settings and conversations are its own. */
export const CODEX_RUNTIME: AgentRuntime = {
  id: 'codex',
  displayName: 'Codex',
  minimumVersion: '0.144.1',
  async checkAccount(ask, environment) {
    const { code, text } = await ask(['login', 'status']);
    if (!/not logged in/iu.test(text)) return code === 0;
    const settings = path.join(agentFolder(environment, ['CODEX_HOME'], '.codex'), 'config.toml');
    if (OTHER_PROVIDER.test(await readFile(settings, 'utf8').catch(() => ''))) return false;
    throw codedError('AUTHENTICATION_REQUIRED', 'Nobody is signed in to Codex.');
  },
  historySource: folderSource('codex', ['CODEX_HOME'], '.codex'),
  createAdapter: createCodexAdapter,
};
