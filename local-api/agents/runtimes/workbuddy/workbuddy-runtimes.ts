/*
 * Defines two runtimes from one factory; both speak ACP over the same program and differ only in
 * the values of their edition. A probe first looks for the ACP flag in the help text. The history
 * scope and the adapter then work out the configuration folder by the same rule, and the adapter
 * hands that folder to the program it starts.
 */
import { createAcpAdapter } from '../../protocols/acp/acp-adapter.ts';
import { requireAuthentication } from '../../protocols/acp/acp-authentication.ts';
import type { AcpClient } from '../../protocols/acp/acp-client.ts';
import { AgentErrorResponse } from '../../transports/agent-connection.ts';
import { METHOD_NOT_FOUND } from '../../transports/json-rpc-dialect.ts';
import { agentFolder } from '../agent-folder.ts';
import { localHistorySourceScope } from '../history-source.ts';
import type { Environment } from '../../../programs/process-invocation.ts';
import type { AgentRuntime } from '../agent-runtime.ts';
import { codedError } from '#shared/coded-error.ts';

/* One program, sold in two places: they differ in their accounts, in their folders and in the way to their servers. */

interface Edition extends Pick<AgentRuntime, 'id' | 'displayName'> {
  /** As its store is told apart from the other's. */
  readonly channel: string;
  /**
   * Reaches the program as CODEBUDDY_INTERNET_ENVIRONMENT.
   */
  readonly route: string;
  readonly authenticationMethod: string;
  readonly folder: string;
  /**
   * Listed before the two variables that both editions share.
   */
  readonly folderVariable: string;
}

/** It replaces nothing of itself, and reports nothing. */
const ENVIRONMENT = { DISABLE_AUTOUPDATER: '1', DISABLE_ERROR_REPORTING: '1', DISABLE_TELEMETRY: '1' };

/**
 * The factory runs while this module loads and spreads ENVIRONMENT at once, so that constant must
 * stay above this call. The function itself is hoisted and may stand below.
 */
export const WORKBUDDY_CHINA_RUNTIME = defineWorkBuddy({
  id: 'workbuddy-china',
  displayName: 'WorkBuddy (China)',
  channel: 'china-app',
  route: 'internal',
  authenticationMethod: 'internal',
  folder: '.workbuddy',
  folderVariable: 'WORKBUDDY_CHINA_CONFIG_DIR',
});

export const WORKBUDDY_INTERNATIONAL_RUNTIME = defineWorkBuddy({
  id: 'workbuddy-international',
  displayName: 'WorkBuddy (International)',
  channel: 'international-app',
  route: 'public',
  authenticationMethod: 'external',
  folder: '.workbuddy-ai',
  folderVariable: 'WORKBUDDY_INTERNATIONAL_CONFIG_DIR',
});

function defineWorkBuddy(edition: Edition): AgentRuntime {
  const { id, displayName, channel, route, authenticationMethod } = edition;
  const folderVariables = [edition.folderVariable, 'CODEBUDDY_CONFIG_DIR', 'WORKBUDDY_CONFIG_DIR'];
  const folderOf = (environment: Environment) => agentFolder(environment, folderVariables, edition.folder);
  return {
    id,
    displayName,
    // It would keep its compiled code for a program that only says what it can do.
    probeEnvironment: { ...ENVIRONMENT, CODEBUDDY_DISABLE_COMPILE_CACHE: '1' },
    // Returns quietly when the flag is known and throws otherwise, also when the help text names
    // the flag but the program ends with a code other than 0.
    async checkProgram(ask) {
      const { code, text } = await ask(['--help']);
      // The flag must stand as a word of its own: "--acp" and "--acp, " match, "--acp-port" does
      // not.
      if (code === 0 && /(?:^|\s)--acp(?=[\s,]|$)/u.test(text)) return;
      throw codedError('RUNTIME_VERSION_UNSUPPORTED', `${displayName} does not know --acp.`);
    },
    historySource(environment) {
      const configRoot = folderOf(environment);
      // Worked out from an empty environment and no variable names, so the user's overrides cannot
      // shift this point of comparison.
      const usual = { channel: 'codebuddy-cli', configRoot: agentFolder({}, [], '.codebuddy') };
      return localHistorySourceScope('workbuddy', { channel, configRoot }, usual);
    },
    createAdapter(options) {
      // Both variables below get this one folder, so the program finds the same place whichever of
      // them it reads, and the edition's own variable takes effect through them.
      const folder = folderOf(options.program.environment);
      return createAcpAdapter(edition, options, {
        args: ['--acp'],
        environment: {
          ...ENVIRONMENT,
          WORKBUDDY_CONFIG_DIR: folder,
          CODEBUDDY_CONFIG_DIR: folder,
          CODEBUDDY_INTERNET_ENVIRONMENT: route,
        },
        chooseAuthentication: requireAuthentication(displayName, authenticationMethod),
        isSignedIn,
      });
    },
  };
}

/** Older ones cannot say it. */
async function isSignedIn(client: AcpClient): Promise<boolean> {
  try {
    const { userInfo } = await client.request('_codebuddy.ai/getUserInfo', {});
    return typeof userInfo === 'object' && userInfo !== null;
  } catch (error) {
    // Only an unknown method counts as not signed in. A lost connection or another error is passed
    // on, so that it is not mistaken for a missing account.
    if (error instanceof AgentErrorResponse && error.code === METHOD_NOT_FOUND) return false;
    throw error;
  }
}
