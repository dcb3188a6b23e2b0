import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { runtimeDescriptorFromManifest } from '../../runtimes/runtime-manifest.ts';
import {
  assertAgentRuntimeInspection,
  type AgentRuntimeAdapterOptions,
} from '../../runtimes/runtime-port.ts';
import { PI_CAPABILITIES, PI_RUNTIME_MANIFEST } from '../../runtimes/pi/pi-manifest.ts';
import { connectAgent } from '../../test-conversation.ts';
import type { ModelAnswer, ModelRequest } from '../../test-model-server.ts';
import { preparePi } from '../../test-pi.ts';
import { createPiRpcAdapter } from './pi-rpc-adapter.ts';

/** The real Pi, with a model on this machine, and a conversation that listens to it. */
async function startPi(answer: (request: ModelRequest, index: number) => ModelAnswer) {
  const { readiness, workspaceRoot } = await preparePi(answer);
  const descriptor = runtimeDescriptorFromManifest(PI_RUNTIME_MANIFEST);

  const settings = {
    descriptor,
    sourceScopeId: 'default',
    capabilities: PI_CAPABILITIES,
    setupMessage: 'Set it up.',
  };
  const createAdapter = (options: AgentRuntimeAdapterOptions) => createPiRpcAdapter(options, settings);
  return { connect: () => connectAgent({ createAdapter }, readiness, workspaceRoot), workspaceRoot };
}

test(
  'Pi changes a file, tells of it, keeps the conversation and tells it again',
  { timeout: 60_000 },
  async () => {
    const { connect, workspaceRoot } = await startPi((_, index) =>
      index === 0
        ? { text: 'I write it.', tools: [{ name: 'write', arguments: { path: 'a.md', content: 'Hello\n' } }] }
        : { text: 'It is written.' },
    );
    const { adapter, texts, activities, say, ended, stored } = connect();
    const inspection = assertAgentRuntimeInspection(adapter, await adapter.inspect(), 'pi');
    expect(inspection.models.map(({ model }) => model)).toEqual(['local/small']);

    const session = await adapter.createSession({ model: 'local/small' });
    await say('Write a note');
    await ended();
    expect(readFileSync(path.join(workspaceRoot, 'a.md'), 'utf8')).toBe('Hello\n');
    expect(texts()).toEqual(['I write it.', 'It is written.']);
    expect(activities()).toMatchObject([{ kind: 'file-change', status: 'completed', path: 'a.md' }]);
    expect(await stored).toBe(session.providerSessionId);
    await adapter.dispose();

    const again = connect();
    await again.adapter.resumeSession({ threadId: session.providerSessionId, model: null });
    expect(await again.recall()).toEqual(['Write a note', 'I write it.', 'It is written.']);
    expect(again.display.get().isPartial).toBe(false);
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
    const { adapter, texts, say, ended } = connect();
    await adapter.createSession({ model: 'local/small' });
    const { turnId } = await say('Go on for ever');
    await expect.poll(() => texts().length, { timeout: 20_000 }).toBe(1);
    await adapter.interruptTurn({ turnId });
    await ended('interrupted');
    await say('Are you there?');
    await ended();
    expect(texts().at(-1)).toBe('Here.');
  },
);

test('an answer that has come in the end is no failure', { timeout: 60_000 }, async () => {
  const { connect } = await startPi((_, index) => (index === 0 ? { isBroken: true } : { text: 'Here.' }));
  const { adapter, texts, say, ended } = connect();
  await adapter.createSession({ model: 'local/small' });
  await say('Are you there?');
  await ended();
  expect(texts()).toEqual(['Here.']);
});
