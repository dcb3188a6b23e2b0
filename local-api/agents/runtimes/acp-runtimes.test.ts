import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { makeTestFolder } from '../../test-folder.ts';
import type { AgentReportedEvent } from '../domain/session-actor.ts';
import { findAgentRuntime } from './agent-runtimes.ts';

test.each([
  ['cursor', 'cursor_login'],
  ['hermes', 'anything'],
  ['workbuddy-china', 'internal'],
  ['workbuddy-international', 'external'],
])('%s signs in for a conversation, and not for a look at its history', async (runtimeId, method) => {
  const home = makeTestFolder();
  const events: AgentReportedEvent[] = [];
  const adapter = findAgentRuntime(runtimeId)!.createAdapter({
    workspaceRoot: makeTestFolder(),
    readiness: {
      provider: runtimeId,
      status: 'ready',
      code: 'READY',
      version: '1.0.0',
      minimumVersion: null,
      message: '',
      executablePath: process.execPath,
      argsPrefix: [fileURLToPath(new URL('../protocols/acp/test-protocol-agent.ts', import.meta.url))],
      environment: { PATH: process.env['PATH'], HOME: home, TEST_SIGN_IN: method },
    },
    onEvent: (event) => events.push(event),
    onExit: () => {},
  });
  onTestFinished(() => adapter.dispose());
  const signedIn = path.join(home, 'signed-in');
  const signal = new AbortController().signal;
  await adapter.getSessionHistoryPort?.()?.discover?.({ cursor: null, limit: 9, signal });
  expect(existsSync(signedIn)).toBe(false);

  await adapter.createSession?.({ model: null });
  expect(readFileSync(signedIn, 'utf8')).toBe(`${method}\n`);
  const cancelled = 'Error: [canceled] http/2 stream closed with error code CANCEL (0x8)';
  await adapter.startTurn({ prompt: cancelled, clientUserMessageId: 'm', references: [], model: null });
  await expect.poll(() => events.at(-1)?.type, { timeout: 9_000 }).toBe('turn.completed');
  expect(events.at(-1)!.payload).toMatchObject(
    runtimeId === 'cursor' ? { sideEffects: 'none' } : { status: 'completed' },
  );
});
