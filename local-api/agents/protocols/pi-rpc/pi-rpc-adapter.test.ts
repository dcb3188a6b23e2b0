/*
 * Runs the adapter against a real Pi whose model is scripted by each test. The script receives
 * every model request with its index, so a test decides what Pi hears and then checks the display,
 * the files and the history read back. Reconnecting with the same session id shows what Pi itself
 * has kept.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import type { AgentQuestion } from '#shared/agents/contract/display.ts';
import { PI_RUNTIME } from '../../runtimes/pi/pi-runtime.ts';
import { connectAgent } from '../../test-conversation.ts';
import type { ModelAnswer, ModelRequest } from '../../test-model-server.ts';
import { preparePi } from '../../test-pi.ts';

/** The real Pi, with a model on this machine, and a conversation that listens to it. */
async function startPi(answer: (request: ModelRequest, index: number) => ModelAnswer) {
  const { program, workspaceRoot } = await preparePi(answer);
  // Each call makes a new connection to the same program settings and workspace, which lets a test
  // leave a conversation and open it again.
  const connect = () => connectAgent(PI_RUNTIME, program, workspaceRoot);
  return { connect, workspaceRoot, home: program.environment['HOME']! };
}

test('Pi changes a file, tells of it, keeps the conversation and tells it again', async () => {
  // The first request is answered with a tool call, and the request that follows the tool's result
  // with closing words, so one prompt yields two texts.
  const { connect, workspaceRoot } = await startPi((_, index) =>
    index === 0
      ? { text: 'I write it.', tools: [{ name: 'write', arguments: { path: 'a.md', content: 'Hello\n' } }] }
      : { text: 'It is written.' },
  );
  const { adapter, open, texts, activities, say, ended, stored } = connect();
  const { models, providerSessionId } = await open();
  expect(models.map(({ model }) => model)).toEqual(['local/small']);

  await say('Write a note');
  await ended();
  expect(readFileSync(path.join(workspaceRoot, 'a.md'), 'utf8')).toBe('Hello\n');
  expect(texts()).toEqual(['I write it.', 'It is written.']);
  expect(activities()).toMatchObject([{ kind: 'file-change', status: 'completed', path: 'a.md' }]);
  await stored;
  await adapter.dispose();

  const again = connect();
  await again.open(providerSessionId);
  expect(await again.recall()).toEqual(['Write a note', 'I write it.', 'It is written.']);
  expect(again.display.get().historyGap).toBe(null);
  // An unknown session id must come out as this code, not as a plain error of the program.
  await expect(connect().open('gone')).rejects.toMatchObject({ code: 'CONVERSATION_GONE' });
});

test('Pi stops when it is told to, and the next prompt runs in the same program', async () => {
  // The long, slow answer leaves time to steer and interrupt while it is still running.
  const { connect } = await startPi((_, index) =>
    index === 0 ? { text: 'word '.repeat(500), pauseMs: 50 } : { text: 'Here.' },
  );
  const { adapter, display, open, texts, say, ended } = connect();
  const { providerSessionId } = await open();
  const { turnId } = await say('Go on for ever');
  // Waits until the answer has begun to show, so that the interruption meets a turn in progress.
  await expect.poll(() => texts().length).toBe(1);
  await adapter.steerTurn!({ turnId, message: 'In other words', references: [] });
  expect(await adapter.interruptTurn({ turnId })).toBe(1); // that it has not read
  await ended('interrupted');
  await say('Are you there?');
  await ended();
  expect(texts().at(-1)).toBe('Here.');
  expect(display.get().parts.map(({ kind }) => kind)).toEqual(['assistant', 'turn-end', 'assistant']);

  await adapter.dispose();
  const again = connect();
  await again.open(providerSessionId);
  await again.recall();
  // The reopened conversation has to tell the same three parts: the broken-off answer, its
  // interrupted end and the later answer.
  const told = again.display.get().parts.filter(({ kind }) => kind !== 'user');
  expect(told).toMatchObject([{}, { outcome: 'interrupted' }, { text: 'Here.' }]);
});

test('Pi does not keep a word to itself that comes when its turn has just ended', async () => {
  // The model answers with the number of messages it was sent, so a steering message left in Pi's
  // queue would show as a higher second number.
  const { connect } = await startPi(({ messages }) => ({ text: `${messages.length}` }));
  const { adapter, display, open, texts, say, ended } = connect();
  await open();
  // Subscribed before the prompt, so that the steering goes out at the very moment the display
  // first shows no running turn. Unsubscribing first keeps it to one attempt, and both outcomes
  // resolve, which lets the refusal be read as text below.
  const refusal = new Promise((resolve) => {
    const stop = display.subscribe(() => {
      const { runningTurnId, turn } = display.get();
      if (runningTurnId !== null || !turn) return;
      stop();
      adapter.steerTurn!({ turnId: turn.id, message: 'Not the roses', references: [] }).then(
        resolve,
        resolve,
      );
    });
  });
  await say('One');
  await ended();
  expect(String(await refusal)).toContain('no longer running');
  await say('Two');
  await ended();
  // One, its answer, Two, and what Pi itself says to the model.
  expect(texts()).toEqual(['2', '4']);
});

test('an answer that has come in the end is no failure', async () => {
  // Only the first request breaks. The turn must still end in the ordinary way, with the later
  // answer as its only text.
  const { connect } = await startPi((_, index) => (index === 0 ? { isBroken: true } : { text: 'Here.' }));
  const { open, texts, say, ended } = connect();
  await open();
  await say('Are you there?');
  await ended();
  expect(texts()).toEqual(['Here.']);
});

test('an answer for which the model had no room left is told as such', async () => {
  // Every answer is cut. The first has some text, so its turn ends normally and is marked
  // truncated; the second is empty, and its turn fails.
  const { connect } = await startPi((_, index) => ({ text: index === 0 ? 'Half an' : '', isCut: true }));
  const { display, open, say, ended } = connect();
  await open();
  await say('Tell me');
  await ended();
  expect(display.get().parts.at(-1)).toMatchObject({ text: 'Half an', truncated: true });
  await say('And now?');
  await ended('failed');
});

/** An extension of Pi whose tool asks the user which file is meant, "late" when it has just been stopped. */
const PICKER = `export default (pi) => pi.registerTool({
  name: 'pick', label: 'Pick', description: 'Asks', parameters: { type: 'object', properties: { late: {} } },
  async execute(id, { late }, signal, onUpdate, { ui }) {
    if (late) await new Promise((resolve) => signal.addEventListener('abort', resolve));
    const files = Array.from({ length: 300 }, (_, index) => 'a folder with a long name/'.repeat(6) + index);
    return { content: [{ type: 'text', text: String(await ui.select('Which file?', files)) }], details: {} };
  },
})`;

test('Pi learns what its user has chosen from a long list of much the same, and is stopped while it asks', async () => {
  // A tool result is echoed as text, which makes the user's choice visible in the answer. Any
  // other message leads to a call of the tool, with "late" set when the prompt contains that word.
  const { connect, home } = await startPi(({ messages }) => {
    const { role, content } = messages.at(-1)!;
    const late = JSON.stringify(content).includes('late');
    return role === 'tool' ? { text: String(content) } : { tools: [{ name: 'pick', arguments: { late } }] };
  });
  // The extension has to be in Pi's home before open starts the program.
  const extensions = path.join(home, '.pi/agent/extensions');
  mkdirSync(extensions, { recursive: true });
  writeFileSync(path.join(extensions, 'pick.ts'), PICKER);
  const { adapter, activities, display, open, texts, say, ended } = connect();
  await open();
  await say('Ask me');
  await expect.poll(() => display.get().questions.length).toBe(1);
  const [{ requestId, questions }] = display.get().questions as [AgentQuestion];
  // The 300 options share the same 156 leading characters and differ only in the number at the
  // end. Choosing the last one shows that its ending survives the way to the user and back.
  await adapter.resolveQuestion(requestId, [[questions[0]!.options.at(-1)!.label]]);
  await ended();
  expect(texts().at(-1)).toMatch(/\/299$/);

  // Here the tool waits for the abort before it asks, so its dialog arrives after the
  // interruption. The turn must end nonetheless, without an answer from the user.
  const turn = await say('Ask me late');
  await expect.poll(() => activities().at(-1)?.status).toBe('running');
  await adapter.interruptTurn(turn);
  await ended('interrupted');
});
