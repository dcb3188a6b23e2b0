import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { makeTestFolder } from '../../../test-folder.ts';
import { createAgentSessionActor } from '../../domain/session-actor.ts';
import { startModelServer, type ModelAnswer } from '../../test-model-server.ts';
import { OPENCODE_RUNTIME } from './opencode-runtime.ts';

const folders = (process.env['PATH'] ?? '').split(path.delimiter);
const program = folders.map((folder) => path.join(folder, 'opencode')).find((file) => existsSync(file));

test.skipIf(!program)(
  'OpenCode asks for each command but those allowed for the session, and goes on after a refusal',
  { timeout: 90_000 },
  async () => {
    const call = (command: string): ModelAnswer => ({
      tools: [{ name: 'bash', arguments: { command, description: 'Makes a file' } }],
    });
    const planned = ['touch one', 'touch one', 'touch two', 'touch three'].map(call);
    await using model = await startModelServer(({ tools, messages }) => {
      // It also asks for a title, without tools.
      const isTurn = (tools ?? []).length > 0;
      const answered = messages.filter(({ role }) => role === 'tool').length;
      return (isTurn && planned[answered]) || { text: 'Two was not wanted.' };
    });
    const home = makeTestFolder();
    const workspaceRoot = makeTestFolder();
    const provider = {
      npm: '@ai-sdk/openai-compatible',
      options: { baseURL: model.baseUrl, apiKey: 'none' },
      models: { small: {} },
    };
    const settings = { model: 'local/small', provider: { local: provider }, permission: { bash: 'ask' } };
    mkdirSync(path.join(home, '.config/opencode'), { recursive: true });
    writeFileSync(path.join(home, '.config/opencode/opencode.json'), JSON.stringify(settings));

    const actor = createAgentSessionActor({});
    const source = { sessionId: 's', runtimeId: 'opencode-native', providerSessionId: null };
    const adapter = OPENCODE_RUNTIME.createAdapter({
      workspaceRoot,
      readiness: {
        provider: 'opencode-native',
        status: 'ready',
        code: 'READY',
        version: null,
        minimumVersion: null,
        message: '',
        executablePath: program!,
        environment: { PATH: process.env['PATH'], HOME: home },
      },
      onEvent: (event) => void actor.appendEvent(source, event),
      onExit: () => {},
    });
    actor.dispatch({ type: 'adapter.attached' });
    onTestFinished(() => adapter.dispose());
    const { inspection } = await adapter.bootstrapSession!({ kind: 'create', threadId: null, model: null });
    expect(inspection.models.find(({ isDefault }) => isDefault)?.model).toBe('local/small');

    const turn = await adapter.startTurn({
      prompt: 'Make files',
      clientUserMessageId: 'm',
      references: [],
      model: null,
    });
    const decide = async (decision: 'accept' | 'acceptForSession' | 'decline') => {
      await vi.waitUntil(() => actor.display().approvals.length === 1, { timeout: 40_000 });
      const { requestId, command } = actor.display().approvals[0]!;
      await adapter.resolveApproval!({ requestId, threadId: '', ...turn, decision });
      actor.appendEvent(source, { type: 'approval.resolved', ...turn, payload: { requestId } });
      return command;
    };
    expect(await decide('acceptForSession')).toBe('touch one');
    expect(await decide('decline')).toBe('touch two');
    expect(await decide('accept')).toBe('touch three');
    await vi.waitUntil(() => actor.terminalOutcome(turn.turnId) !== null, { timeout: 20_000 });

    const { activities, messages } = actor.display();
    expect(activities.map(({ status }) => status)).toEqual([
      'completed',
      'completed',
      'cancelled',
      'completed',
    ]);
    expect(messages.at(-1)?.text).toBe('Two was not wanted.');
    const made = ['one', 'two', 'three'].map((name) => existsSync(path.join(workspaceRoot, name)));
    expect(made).toEqual([true, false, true]);
  },
);
