/*
 * Starts a small script in place of each agent's program and talks to it through the runtime's
 * adapter, as a real conversation would. Both tests go through one helper, which has Node run the
 * script in a fresh folder: one test looks at when signing in happens, the other at how a program
 * that refuses its arguments is reported.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { makeTestFolder } from '../../test-folder.ts';
import { connectAgent, foundProgram } from '../test-conversation.ts';
import { findAgentRuntime } from './agent-runtimes.ts';

/** The agent of this runtime, which is the given script. */
function connect(runtimeId: string, script: string, environment: Readonly<Record<string, string>>) {
  const program = foundProgram(process.execPath, environment, [script]);
  return connectAgent(findAgentRuntime(runtimeId)!, program, makeTestFolder());
}

test.each([
  ['cursor', 'cursor_login'],
  ['hermes', 'anything'],
  ['workbuddy-china', 'internal'],
  ['workbuddy-international', 'external'],
])('%s signs in for a conversation, and not for a look at its history', async (runtimeId, method) => {
  const home = makeTestFolder();
  const script = fileURLToPath(new URL('../protocols/acp/test-protocol-agent.ts', import.meta.url));
  const { adapter, open, display, say, ended } = connect(runtimeId, script, {
    HOME: home,
    TEST_SIGN_IN: method,
  });
  const signedIn = path.join(home, 'signed-in');
  // The history is asked for before anything is opened, so a sign-in file at this point could only
  // come from that request.
  await adapter.listConversations?.(null);
  expect(existsSync(signedIn)).toBe(false);

  await open();
  expect(readFileSync(signedIn, 'utf8')).toBe(`${method}\n`);
  const cancelled = 'Error: [canceled] http/2 stream closed with error code CANCEL (0x8)';
  await say(cancelled);
  await ended();
  // The same failure text is sent to all four, but only for Cursor does it count as a turn without
  // side effects.
  expect(display.get().turn?.recovery?.sideEffects).toBe(runtimeId === 'cursor' ? 'none' : undefined);
});

test.each(['claude', 'codex', 'opencode-native', 'pi'])(
  '%s that does not know how it is started counts as outdated',
  async (runtimeId) => {
    const home = makeTestFolder();
    const script = path.join(home, 'old.js');
    // The script answers any arguments with this message and code 1, as an older program does with
    // an option it has never heard of.
    writeFileSync(script, `console.error("error: unknown option '--new'"); process.exitCode = 1;`);
    const { open } = connect(runtimeId, script, { HOME: home });
    await expect(open()).rejects.toMatchObject({ code: 'PROTOCOL_UNAVAILABLE' });
  },
);
