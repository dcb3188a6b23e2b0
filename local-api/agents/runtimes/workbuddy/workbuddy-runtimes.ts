import { homedir } from 'node:os';
import path from 'node:path';
import { hostError } from '#shared/item-hosts/host-rpc.ts';
import { createAcpAdapter } from '../../protocols/acp/acp-adapter.ts';
import type { AcpClient } from '../../protocols/acp/acp-client.ts';
import { AgentErrorResponse } from '../../transports/agent-connection.ts';
import { requireAuthentication } from '../../protocols/acp/acp-authentication.ts';
import { historyStoragePath, localHistorySourceScope } from '../history-port.ts';
import {
  runtimeDescriptorFromManifest,
  type AgentRuntimeDefinition,
  type AgentRuntimeManifest,
} from '../runtime-manifest.ts';

/* One program, sold in two places: they differ in their accounts, in their folders and in the way to their servers. */

interface Channel {
  readonly id: 'workbuddy-china' | 'workbuddy-international';
  readonly displayName: string;
  readonly channel: string;
  readonly route: string;
  readonly authenticationMethodId: string;
  readonly configDirectoryName: string;
  readonly configDirectoryEnvironmentVariable: string;
}

const METHOD_NOT_FOUND = -32_601;

/** It replaces nothing of itself, and reports nothing. */
const HOST_ENVIRONMENT = { DISABLE_AUTOUPDATER: '1', DISABLE_ERROR_REPORTING: '1', DISABLE_TELEMETRY: '1' };

/** It would keep its compiled code for a program that only says what it can do. */
const PROBE_ENVIRONMENT = { ...HOST_ENVIRONMENT, CODEBUDDY_DISABLE_COMPILE_CACHE: '1' };

export const WORKBUDDY_CHINA_RUNTIME = createWorkBuddyRuntime({
  id: 'workbuddy-china',
  displayName: 'WorkBuddy (China)',
  channel: 'china-app',
  route: 'internal',
  authenticationMethodId: 'internal',
  configDirectoryName: '.workbuddy',
  configDirectoryEnvironmentVariable: 'WORKBUDDY_CHINA_CONFIG_DIR',
});

export const WORKBUDDY_INTERNATIONAL_RUNTIME = createWorkBuddyRuntime({
  id: 'workbuddy-international',
  displayName: 'WorkBuddy (International)',
  channel: 'international-app',
  route: 'public',
  authenticationMethodId: 'external',
  configDirectoryName: '.workbuddy-ai',
  configDirectoryEnvironmentVariable: 'WORKBUDDY_INTERNATIONAL_CONFIG_DIR',
});

function createWorkBuddyRuntime(channel: Channel): AgentRuntimeDefinition {
  const { id, displayName, authenticationMethodId } = channel;
  const manifest: AgentRuntimeManifest = {
    id,
    displayName,
    description: `The user's ${displayName} account, models and native sessions through CodeBuddy Code ACP.`,
    iconKey: 'workbuddy',
    priority: 20,
    execution: { kind: 'local-process', distribution: 'user-installed', controller: 'bundled-adapter' },
    protocol: { kind: 'acp', transport: 'stdio-json-rpc' },
    integration: { kind: 'native-protocol', adapter: 'generic-acp' },
    trust: { level: 'first-party', publisher: 'Tencent' },
    ownership: {
      harness: 'runtime',
      credentials: ['runtime'],
      models: 'runtime',
      billing: ['runtime'],
      session: 'runtime',
    },
  };
  return {
    manifest,
    probeEnvironment: PROBE_ENVIRONMENT,
    async checkProgram(ask) {
      const { code, text } = await ask(['--help']);
      if (code === 0 && /(?:^|\s)--acp(?=[\s,]|$)/u.test(text)) return;
      const message = `This ${displayName} installation does not expose a usable Agent Client Protocol endpoint.`;
      throw hostError('PROTOCOL_UNAVAILABLE', message);
    },
    createAdapter(options) {
      const configRoot = configDirectory(channel, options.readiness.environment);
      const standard = { channel: 'codebuddy-cli', configRoot: path.join(homedir(), '.codebuddy') };
      return createAcpAdapter(options, {
        descriptor: runtimeDescriptorFromManifest(manifest),
        sourceScopeId: localHistorySourceScope(
          'workbuddy',
          { channel: channel.channel, configRoot },
          standard,
        ),
        args: ['--acp'],
        environment: {
          ...HOST_ENVIRONMENT,
          WORKBUDDY_CONFIG_DIR: configRoot,
          CODEBUDDY_CONFIG_DIR: configRoot,
          CODEBUDDY_INTERNET_ENVIRONMENT: channel.route,
        },
        chooseAuthentication: requireAuthentication(displayName, authenticationMethodId),
        isSignedIn,
      });
    },
  };
}

function configDirectory(
  channel: Channel,
  environment: Readonly<Record<string, string | undefined>>,
): string {
  const home = environment['HOME'] || homedir();
  const configured =
    environment[channel.configDirectoryEnvironmentVariable] ||
    environment['CODEBUDDY_CONFIG_DIR'] ||
    environment['WORKBUDDY_CONFIG_DIR'];
  return historyStoragePath(configured, path.join(home, channel.configDirectoryName), home);
}

/** Older ones cannot say it. */
async function isSignedIn(client: AcpClient): Promise<boolean> {
  try {
    const { userInfo } = await client.request('_codebuddy.ai/getUserInfo', {});
    return typeof userInfo === 'object' && userInfo !== null;
  } catch (error) {
    if (error instanceof AgentErrorResponse && error.code === METHOD_NOT_FOUND) return false;
    throw error;
  }
}
