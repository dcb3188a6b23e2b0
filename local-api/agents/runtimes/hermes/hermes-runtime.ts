/*
 * Describes Hermes as an agent runtime that speaks ACP, with a self-check of the program and a
 * sign-in method chosen from those it offers.
 */
import { createAcpAdapter } from '../../protocols/acp/acp-adapter.ts';
import type { AgentRuntime } from '../agent-runtime.ts';
import { folderSource } from '../history-source.ts';
import { codedError } from '#shared/coded-error.ts';

/** It loads all that it needs. */
const SELF_CHECK_MS = 8_000;
const WITHOUT_PROTOCOL =
  'Hermes Agent is installed, but its official ACP dependencies are unavailable. Run `hermes acp --check` in a terminal.';

export const HERMES_RUNTIME: AgentRuntime = {
  id: 'hermes',
  displayName: 'Hermes Agent',
  minimumVersion: '0.16.0',
  async checkProgram(ask) {
    const { code, text } = await ask(['acp', '--check'], SELF_CHECK_MS);
    // Exit code 0 alone is not enough; the confirming text must be there too. Otherwise the output
    // is appended to the error, and trim drops the line break when there was none.
    if (code === 0 && /Hermes ACP check OK/i.test(text)) return;
    throw codedError('PROTOCOL_UNAVAILABLE', `${WITHOUT_PROTOCOL}\n${text}`.trim());
  },
  historySource: folderSource('hermes', ['HERMES_HOME'], '.hermes'),
  createAdapter: (options) =>
    createAcpAdapter(HERMES_RUNTIME, options, {
      args: ['acp'],
      asksApart: true,
      // One that wants a terminal cannot be used here.
      chooseAuthentication: (methods) => {
        // The first usable method wins. Those without a non-empty string id are passed over, and
        // null is returned when none is left.
        const method = methods.find(
          ({ id, type }) => typeof id === 'string' && id !== '' && type !== 'terminal',
        );
        return method ? String(method['id']) : null;
      },
    }),
};
