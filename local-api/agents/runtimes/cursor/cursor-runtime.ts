/*
 * Describes Cursor as an agent runtime: the sign-in state is read from the text of its status
 * command, the history store is named by three environment values, and conversations run through
 * an ACP adapter that uses the completion inspector.
 */
import { homedir } from 'node:os';
import { createAcpAdapter } from '../../protocols/acp/acp-adapter.ts';
import { requireAuthentication } from '../../protocols/acp/acp-authentication.ts';
import type { AgentRuntime } from '../agent-runtime.ts';
import { localHistorySourceScope } from '../history-source.ts';
import { codedError } from '#shared/coded-error.ts';
import { createCursorCompletionInspector } from './cursor-completion.ts';

const SIGNED_OUT =
  /expired|not authenticated|not logged[ -]?in|signed[ -]?out|login required|please (?:log|sign)[ -]?in/i;
const SIGNED_IN = /authenticated|logged[ -]?in|signed[ -]?in/i;

export const CURSOR_RUNTIME: AgentRuntime = {
  id: 'cursor',
  displayName: 'Cursor Agent',
  signsInByItself: true,
  async checkAccount(ask) {
    const { code, text } = await ask(['status']);
    // Signed-out wording is tested first, because SIGNED_IN also matches inside it: 'not
    // authenticated' contains 'authenticated'. Text that matches neither pattern gives false, not
    // an error.
    if (!SIGNED_OUT.test(text)) return code === 0 && SIGNED_IN.test(text);
    throw codedError('AUTHENTICATION_REQUIRED', 'Cursor Agent is installed, but nobody is signed in.');
  },
  // With none of the three set, selectors and defaults are equal and the scope is 'default'.
  historySource({ HOME: home = homedir(), XDG_CONFIG_HOME: config = '', XDG_DATA_HOME: data = '' }) {
    return localHistorySourceScope(
      'cursor',
      { home, config, data },
      { home: homedir(), config: '', data: '' },
    );
  },
  createAdapter: (options) =>
    createAcpAdapter(CURSOR_RUNTIME, options, {
      args: ['acp'],
      chooseAuthentication: requireAuthentication(CURSOR_RUNTIME.displayName, 'cursor_login'),
      questionMethods: ['cursor/ask_question'],
      createCompletionInspector: createCursorCompletionInspector,
    }),
};
