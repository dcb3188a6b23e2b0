/*
 * Checks how a runtime names the store that holds its conversations, and what happens when a
 * stored name no longer fits. One set of assertions runs over six runtimes, each with the variable
 * that moves its folder; the last test starts a conversation that was noted under another scope.
 */
import { homedir } from 'node:os';
import { expect, test } from 'vitest';
import { startConversation } from '../conversation/conversation.ts';
import { findAgentRuntime } from './agent-runtimes.ts';

test.each([
  ['claude', 'CLAUDE_CONFIG_DIR'],
  ['codex', 'CODEX_HOME'],
  ['opencode-native', 'XDG_DATA_HOME'],
  ['pi', 'PI_CODING_AGENT_SESSION_DIR'],
  ['cursor', 'XDG_CONFIG_HOME'],
  ['hermes', 'HERMES_HOME'],
])('%s keeps its conversations elsewhere when %s says so', (runtimeId, variable) => {
  const { historySource } = findAgentRuntime(runtimeId)!;
  expect(historySource({})).toBe('default');
  // Spelling out the usual home folder must give the same name as leaving it out.
  expect(historySource({ HOME: homedir() })).toBe('default');
  const other = historySource({ [variable]: '/elsewhere' });
  expect(other).toMatch(/^local:[\da-f]{64}$/);
  expect(historySource({ [variable]: '/elsewhere' })).toBe(other);
  expect(historySource({ [variable]: '/another' })).not.toBe(other);
});

test('a conversation that lies elsewhere is not taken for one that is gone', async () => {
  const runtime = { id: 'aster', displayName: 'Aster', historySource: () => 'default' };
  const start = {
    runtime,
    program: { environment: {} },
    stored: { providerSessionId: 'n', sourceScopeId: 'local:x' },
  };
  await expect(startConversation(start as never)).rejects.toMatchObject({ code: 'SOURCE_CHANGED' });
});
