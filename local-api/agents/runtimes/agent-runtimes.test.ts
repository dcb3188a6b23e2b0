import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { makeTestFolder } from '../../test-folder.ts';
import type { AgentReportedEvent } from '../domain/session-actor.ts';
import { findAgentRuntime } from './agent-runtimes.ts';

/** The agent of this runtime, which is the given script. */
function connect(runtimeId: string, script: string, environment: Readonly<Record<string, string>>) {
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
      argsPrefix: [script],
      environment: { PATH: process.env['PATH'], ...environment },
    },
    onEvent: (event) => events.push(event),
    onExit: () => {},
  });
  onTestFinished(() => adapter.dispose());
  return { adapter, events };
}

test.each([
  ['cursor', 'cursor_login'],
  ['hermes', 'anything'],
  ['workbuddy-china', 'internal'],
  ['workbuddy-international', 'external'],
])('%s signs in for a conversation, and not for a look at its history', async (runtimeId, method) => {
  const home = makeTestFolder();
  const script = fileURLToPath(new URL('../protocols/acp/test-protocol-agent.ts', import.meta.url));
  const { adapter, events } = connect(runtimeId, script, { HOME: home, TEST_SIGN_IN: method });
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

test.each(['claude', 'codex', 'opencode-native', 'pi'])(
  '%s that does not know how it is started counts as outdated',
  async (runtimeId) => {
    const home = makeTestFolder();
    const script = path.join(home, 'old.js');
    writeFileSync(script, `console.error("error: unknown option '--new'"); process.exitCode = 1;`);
    const { adapter } = connect(runtimeId, script, { HOME: home });
    await expect(adapter.inspect()).rejects.toMatchObject({ code: 'PROTOCOL_UNAVAILABLE' });
  },
);
