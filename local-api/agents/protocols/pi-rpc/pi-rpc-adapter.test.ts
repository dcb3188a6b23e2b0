import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { runtimeDescriptorFromManifest } from '../../runtimes/runtime-manifest.ts';
import { assertAgentRuntimeInspection } from '../../runtimes/runtime-port.ts';
import { createAgentSessionActor } from '../../domain/session-actor.ts';
import { PI_CAPABILITIES, PI_RUNTIME_MANIFEST } from '../../runtimes/pi/pi-manifest.ts';
import type { ModelAnswer, ModelRequest } from '../../test-model-server.ts';
import { preparePi } from '../../test-pi.ts';
import { createPiRpcAdapter } from './pi-rpc-adapter.ts';

/** The real Pi, with a model on this machine, and a conversation that listens to it. */
async function startPi(answer: (request: ModelRequest, index: number) => ModelAnswer) {
  const { readiness, workspaceRoot } = await preparePi(answer);
  const descriptor = runtimeDescriptorFromManifest(PI_RUNTIME_MANIFEST);

  function connect() {
    const actor = createAgentSessionActor({});
    const ended = Promise.withResolvers<void>();
    const stored = Promise.withResolvers<string>();
    const source = { sessionId: 's', runtimeId: 'pi', providerSessionId: null };
    const adapter = createPiRpcAdapter(
      {
        workspaceRoot,
        readiness,
        onEvent: (event) => {
          actor.appendEvent(source, event);
          if (/^turn\.(?!started)/.test(event.type)) ended.resolve();
        },
        onExit: () => ended.resolve(),
        onSessionPersisted: ({ providerSessionId }) => stored.resolve(providerSessionId),
      },
      { descriptor, sourceScopeId: 'default', capabilities: PI_CAPABILITIES, setupMessage: 'Set it up.' },
    );
    actor.dispatch({ type: 'adapter.attached' });
    onTestFinished(() => adapter.dispose());
    return { actor, adapter, ended: ended.promise, stored: stored.promise };
  }
  return { connect, workspaceRoot };
}

const turnInput = (prompt: string) => ({ prompt, clientUserMessageId: 'm', references: [], model: null });

test(
  'Pi changes a file, tells of it, keeps the conversation and tells it again',
  { timeout: 60_000 },
  async () => {
    const { connect, workspaceRoot } = await startPi((_, index) =>
      index === 0
        ? { text: 'I write it.', tools: [{ name: 'write', arguments: { path: 'a.md', content: 'Hello\n' } }] }
        : { text: 'It is written.' },
    );
    const { actor, adapter, ended, stored } = connect();
    const inspection = assertAgentRuntimeInspection(adapter, await adapter.inspect(), 'pi');
    expect(inspection.models.map(({ model }) => model)).toEqual(['local/small']);

    const session = await adapter.createSession({ model: 'local/small' });
    await adapter.startTurn(turnInput('Write a note'));
    await ended;
    expect(readFileSync(path.join(workspaceRoot, 'a.md'), 'utf8')).toBe('Hello\n');
    expect(actor.display()).toMatchObject({ terminalState: 'completed', runningTurnId: null });
    expect(actor.display().messages.map(({ text }) => text)).toEqual(['I write it.', 'It is written.']);
    expect(actor.display().activities).toMatchObject([
      { kind: 'file-change', status: 'completed', detail: { path: 'a.md' } },
    ]);
    expect(await stored).toBe(session.providerSessionId);
    await adapter.dispose();

    const again = connect();
    await again.adapter.resumeSession({ threadId: session.providerSessionId, model: null });
    const history = await again.adapter
      .getSessionHistoryPort?.()
      .hydrate?.({ signal: AbortSignal.timeout(20_000) });
    expect(history?.coverage).toBe('complete');
    again.actor.appendHistory(
      { sessionId: 's', runtimeId: 'pi', providerSessionId: null },
      history?.events ?? [],
    );
    expect(again.actor.display().messages.map(({ text }) => text)).toEqual([
      'Write a note',
      'I write it.',
      'It is written.',
    ]);
    await expect(connect().adapter.resumeSession({ threadId: 'gone', model: null })).rejects.toMatchObject({
      code: 'AGENT_PROVIDER_SESSION_UNAVAILABLE',
    });
  },
);

test(
  'Pi stops when it is told to, and the next prompt runs in the same program',
  { timeout: 60_000 },
  async () => {
    const { connect } = await startPi((_, index) =>
      index === 0 ? { text: 'word '.repeat(500), pauseMs: 50 } : { text: 'Here.' },
    );
    const { actor, adapter, ended } = connect();
    await adapter.createSession({ model: 'local/small' });
    const { turnId } = await adapter.startTurn(turnInput('Go on for ever'));
    await expect.poll(() => actor.display().messages.length, { timeout: 20_000 }).toBe(1);
    await adapter.interruptTurn({ turnId });
    await ended;
    expect(actor.display().terminalState).toBe('interrupted');
    await adapter.startTurn(turnInput('Are you there?'));
    await expect.poll(() => actor.display().terminalState, { timeout: 20_000 }).toBe('completed');
    expect(actor.display().messages.at(-1)?.text).toBe('Here.');
  },
);

test('an answer that has come in the end is no failure', { timeout: 60_000 }, async () => {
  const { connect } = await startPi((_, index) => (index === 0 ? { isBroken: true } : { text: 'Here.' }));
  const { actor, adapter, ended } = connect();
  await adapter.createSession({ model: 'local/small' });
  await adapter.startTurn(turnInput('Are you there?'));
  await ended;
  expect(actor.display()).toMatchObject({ terminalState: 'completed', messages: [{ text: 'Here.' }] });
});
