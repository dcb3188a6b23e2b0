import { randomUUID } from 'node:crypto';
import { createAcpAdapter } from '../../protocols/acp/acp-adapter.ts';
import { agentFolder } from '../agent-folder.ts';
import type { AgentRuntime } from '../agent-runtime.ts';
import { localHistorySourceScope } from '../history-source.ts';
import { findOpenCodeCommands, findOpenCodePlugIns } from './project-plug-ins.ts';

/** It shares nothing, installs nothing, and runs nothing that a project names but for plug-ins and skills. */
const ENVIRONMENT = {
  OPENCODE_CLIENT: 'marrovek-desktop-native',
  OPENCODE_AUTO_SHARE: 'false',
  OPENCODE_DISABLE_AUTOUPDATE: '1',
  OPENCODE_DISABLE_PROJECT_CONFIG: '1',
  OPENCODE_DISABLE_SHARE: '1',
  // Its questions never reach anybody, and it would wait for the answers.
  OPENCODE_ENABLE_QUESTION_TOOL: 'false',
};

/**
 * Settings besides those of the user's files. Language servers and formatters would come out of the project, or run what its
 * own settings say, as soon as a file is read or changed. Without the last one, a refused call would end the turn.
 */
const SETTINGS = {
  OPENCODE_CONFIG_CONTENT: JSON.stringify({
    lsp: false,
    formatter: false,
    experimental: { continue_loop_on_deny: true },
  }),
};

export const OPENCODE_RUNTIME: AgentRuntime = {
  id: 'opencode-native',
  displayName: 'OpenCode',
  historySource(environment) {
    const {
      OPENCODE_DB: database = '',
      OPENCODE_CONFIG_DIR: profile = '',
      OPENCODE_TEST_HOME: testHome = '',
    } = environment;
    const data = agentFolder(environment, ['XDG_DATA_HOME'], '.local/share');
    const usual = { data: agentFolder({}, [], '.local/share'), database: '', profile: '', testHome: '' };
    return localHistorySourceScope('opencode', { data, database, profile, testHome }, usual);
  },
  createAdapter: (options) =>
    createAcpAdapter(OPENCODE_RUNTIME, options, {
      args: ['acp'],
      environment: {
        ...(!options.program.environment['OPENCODE_CONFIG_CONTENT'] && SETTINGS),
        ...ENVIRONMENT,
        // It also listens at a port, where whoever comes could run commands.
        OPENCODE_SERVER_PASSWORD: randomUUID(),
      },
      writesItself: true,
      findPlugIns: findOpenCodePlugIns,
      findCommands: findOpenCodeCommands,
    }),
};
