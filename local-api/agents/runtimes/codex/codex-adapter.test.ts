import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createAgentSessionActor } from '../../domain/session-actor.ts';
import type { AgentRuntimeFinding } from '../runtime-manifest.ts';
import { assertAgentRuntimeInspection } from '../runtime-port.ts';
import { CODEX_RUNTIME } from './codex-runtime.ts';
import { codexProgram, prepareCodex, type CodexModelAnswer } from './test-codex.ts';

/** The real Codex, and a conversation that listens to it. */
function connectTo(readiness: AgentRuntimeFinding, workspaceRoot: string) {
  const actor = createAgentSessionActor({});
  const stored = Promise.withResolvers<string>();
  const adapter = CODEX_RUNTIME.createAdapter({
    workspaceRoot,
    readiness,
    onEvent: (event) => void actor.appendEvent(source, event),
    onExit: () => {},
    onSessionPersisted: ({ providerSessionId }) => stored.resolve(providerSessionId),
  });
  actor.dispatch({ type: 'adapter.attached' });
  onTestFinished(() => adapter.dispose());
  const patience = { timeout: 20_000 };
  return {
    actor,
    adapter,
    stored: stored.promise,
    say: (prompt: string) =>
      adapter.startTurn({
        prompt,
        clientUserMessageId: crypto.randomUUID(),
        references: [],
        model: 'test-model',
      }),
    async ended({ turnId }: { readonly turnId: string }) {
      await vi.waitUntil(() => actor.terminalOutcome(turnId) !== null, patience);
      return actor.terminalOutcome(turnId);
    },
    async asked() {
      await vi.waitUntil(() => actor.display().approvals.length === 1, patience);
      return actor.display().approvals[0]!;
    },
  };
}

/** Without what Codex says of this computer. */
function activitiesOf(actor: ReturnType<typeof createAgentSessionActor>) {
  const tools = actor.display().activities.filter(({ status }) => status !== 'warning');
  return tools.map(({ label, status }) => [label, status]);
}

const source = { sessionId: 's', runtimeId: 'codex', providerSessionId: null };

test.skipIf(!codexProgram)(
  'Codex asks before it acts, goes on after a refusal, stops, and tells the conversation again',
  { timeout: 90_000 },
  async () => {
    const patch = ['*** Begin Patch', '*** Add File: new.md', '+Hello', '*** End Patch'].join('\n');
    const planned: readonly CodexModelAnswer[] = [
      { text: 'I try it.', command: 'echo 1 > one.txt', isEscalated: true },
      { command: 'echo 2 > two.txt; seq 3', isEscalated: true },
      { command: `apply_patch <<'EOF'\n${patch}\nEOF` },
      { text: 'One was not wanted.' },
      { command: 'echo 3 > three.txt', isEscalated: true },
      { text: 'Here I am, as always.', pauseMs: 300 },
    ];
    const { readiness, workspaceRoot, requests } = await prepareCodex(
      (index) => planned[index] ?? { text: 'More.' },
    );
    const { actor, adapter, say, ended, asked, stored } = connectTo(readiness, workspaceRoot);
    const start = { kind: 'create', threadId: null, model: null } as const;
    const { inspection, providerSession } = await adapter.bootstrapSession!(start);
    const { models } = assertAgentRuntimeInspection(adapter, inspection, 'codex');
    expect(models.find(({ isDefault }) => isDefault)?.model).toBe('test-model');

    const turn = await say('Make files');
    const decide = async (decision: 'accept' | 'decline') => {
      const { requestId, command } = await asked();
      await adapter.resolveApproval!({ requestId, threadId: '', ...turn, decision });
      actor.appendEvent(source, { type: 'approval.resolved', ...turn, payload: { requestId } });
      return command;
    };
    expect(await decide('decline')).toContain('echo 1 > one.txt');
    expect(await decide('accept')).toContain('echo 2 > two.txt');
    expect(await ended(turn)).toBe('completed');
    expect(existsSync(path.join(workspaceRoot, 'one.txt'))).toBe(false);
    expect(readFileSync(path.join(workspaceRoot, 'new.md'), 'utf8')).toBe('Hello\n');
    expect(await stored).toBe(providerSession!.providerSessionId);

    const done = activitiesOf(actor);
    expect(done.map(([, status]) => status)).toEqual(['cancelled', 'completed', 'completed']);

    const stopped = await say('Go on');
    await asked();
    await adapter.interruptTurn(stopped);
    expect(await ended(stopped)).toBe('interrupted');
    const last = await say('Are you there?');
    await vi.waitUntil(() => actor.display().messages.at(-1)?.text.startsWith('Here'), { timeout: 20_000 });
    await adapter.steerTurn!({ ...last, message: 'Say more', references: [] });
    const payload = { text: 'Say more', submissionId: 'steer' };
    actor.appendEvent(source, { type: 'user.message', ...last, payload });
    expect(await ended(last)).toBe('completed');
    expect(JSON.stringify(requests.at(-1)).includes('Say more')).toBe(true);
    // It keeps nothing of what it was saying when somebody spoke.
    const kept = actor.display().messages.filter(({ text }) => !text.startsWith('Here'));
    await adapter.dispose();

    const again = connectTo(readiness, workspaceRoot);
    const threadId = providerSession!.providerSessionId;
    const { discover, hydrate } = again.adapter.getSessionHistoryPort!();
    const signal = AbortSignal.timeout(20_000);
    const { sessions } = await discover!({ cursor: null, limit: 10, signal });
    expect(sessions).toMatchObject([{ providerSessionId: threadId, title: 'Make files' }]);
    await again.adapter.bootstrapSession!({ kind: 'resume', threadId, model: null });
    again.actor.appendHistory(source, (await hydrate!({ signal })).events);
    expect(again.actor.display().messages.map(({ text }) => text)).toEqual(kept.map(({ text }) => text));
    expect(activitiesOf(again.actor).slice(0, 3)).toEqual(done);
    const { providerSessionId: copied } = await again.adapter.forkSession!({});
    const copy = connectTo(readiness, workspaceRoot);
    await copy.adapter.bootstrapSession!({ kind: 'resume', threadId: copied, model: null });
    const told = await copy.adapter.getSessionHistoryPort!().hydrate!({ signal });
    copy.actor.appendHistory(source, told.events);
    expect(copied).not.toBe(threadId);
    expect(copy.actor.display().messages.map(({ text }) => text)).toEqual(kept.map(({ text }) => text));
    const gone = { kind: 'resume', threadId: '0190a0a0-0000-7000-8000-000000000000', model: null } as const;
    await expect(connectTo(readiness, workspaceRoot).adapter.bootstrapSession!(gone)).rejects.toMatchObject({
      code: 'AGENT_PROVIDER_SESSION_UNAVAILABLE',
    });
  },
);
