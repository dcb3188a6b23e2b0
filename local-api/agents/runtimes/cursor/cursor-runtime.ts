import { homedir } from 'node:os';
import { hostError } from '#shared/item-hosts/host-rpc.ts';
import { createAcpAdapter } from '../../protocols/acp/acp-adapter.ts';
import { requireAuthentication } from '../../protocols/acp/acp-authentication.ts';
import { localHistorySourceScope } from '../history-port.ts';
import {
  runtimeDescriptorFromManifest,
  type AgentRuntimeDefinition,
  type AgentRuntimeManifest,
} from '../runtime-manifest.ts';
import { createCursorCompletionInspector } from './cursor-completion.ts';

const MANIFEST: AgentRuntimeManifest = {
  id: 'cursor',
  displayName: 'Cursor Agent',
  description:
    "The user's Cursor Agent harness, account, permissions and sessions through Cursor's ACP endpoint.",
  iconKey: 'cursor',
  priority: 20,
  execution: { kind: 'local-process', distribution: 'user-installed', controller: 'bundled-adapter' },
  protocol: { kind: 'acp', transport: 'stdio-json-rpc' },
  integration: { kind: 'native-protocol', adapter: 'generic-acp' },
  trust: { level: 'first-party', publisher: 'Cursor' },
  ownership: {
    harness: 'runtime',
    credentials: ['runtime'],
    models: 'runtime',
    billing: ['runtime'],
    session: 'runtime',
  },
};

const SIGNED_OUT =
  /not authenticated|not logged[ -]?in|signed[ -]?out|login required|please (?:log|sign)[ -]?in/i;

export const CURSOR_RUNTIME: AgentRuntimeDefinition = {
  manifest: MANIFEST,
  /** Without this, its start would open the sign-in page in the browser. What it cannot tell, the start shows. */
  async checkProgram(ask) {
    const { text } = await ask(['status']).catch(() => ({ text: '' }));
    if (/expired/i.test(text)) {
      throw hostError('AUTHENTICATION_EXPIRED', "Cursor Agent's local sign-in has expired. Sign in again.");
    }
    if (SIGNED_OUT.test(text)) {
      throw hostError('AUTHENTICATION_REQUIRED', 'Cursor Agent is installed, but nobody is signed in.');
    }
  },
  createAdapter: (options) =>
    createAcpAdapter(options, {
      descriptor: runtimeDescriptorFromManifest(MANIFEST),
      sourceScopeId: historySource(options.readiness.environment),
      args: ['acp'],
      chooseAuthentication: requireAuthentication(MANIFEST.displayName, 'cursor_login'),
      questionMethods: ['cursor/ask_question'],
      createCompletionInspector: createCursorCompletionInspector,
    }),
};

function historySource(environment: Readonly<Record<string, string | undefined>>): string {
  const { HOME: home, XDG_CONFIG_HOME: config = '', XDG_DATA_HOME: data = '' } = environment;
  const standard = { home: homedir(), config: '', data: '' };
  return localHistorySourceScope('cursor', { home: home || homedir(), config, data }, standard);
}
