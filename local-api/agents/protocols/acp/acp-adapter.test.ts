/*
 * Tests the adapter against an agent that runs as a program of its own, and then the file access
 * by itself. prepareAgent fixes the folders and settings and returns a function that connects;
 * calling it again gives a second conversation over the same folders, as after a restart. Most
 * tests send a prompt with say, answer requests with decide, wait with ended and then look at the
 * display. What the agent has really heard is read from conversations.json in its home folder.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test, vi } from 'vitest';
import { makeTestFolder } from '../../../test-folder.ts';
import type { AgentEvent } from '../../agent-events/agent-event.ts';
import type { AgentAdapterOptions } from '../../runtimes/agent-adapter.ts';
import { connectAgent, foundProgram } from '../../test-conversation.ts';
import { createAcpAdapter, type AcpAdapterSettings } from './acp-adapter.ts';
import { createAcpFiles } from './acp-files.ts';

/** An agent on the protocol's own library, and a conversation that listens to it. */
function prepareAgent(
  home = makeTestFolder(),
  workspaceRoot = makeTestFolder(),
  settings: Partial<AcpAdapterSettings> = {},
  hear: (event: AgentEvent) => void = () => {},
) {
  // The agent runs on the same Node as the tests. Its home is a test folder, so its stored
  // conversations stay apart unless a test passes the same home twice.
  const program = foundProgram(process.execPath, { HOME: home });
  const args = [fileURLToPath(new URL('test-protocol-agent.ts', import.meta.url))];
  const createAdapter = (options: AgentAdapterOptions) => {
    // The listener hears each event before the conversation does, for tests that wait for a
    // certain one.
    const onEvent = (event: AgentEvent) => {
      hear(event);
      options.onEvent(event);
    };
    return createAcpAdapter(
      { id: 'test', displayName: 'Test' },
      { ...options, onEvent },
      { ...settings, args },
    );
  };
  return () => connectAgent({ createAdapter }, program, workspaceRoot);
}

test('an agent answers, asks, is stopped while it waits, and tells the conversation again', async () => {
  const connect = prepareAgent();
  const { adapter, open, display, texts, activities, say, ended, decide } = connect();
  const opened = await open(null, { model: 'test/two', mode: 'plan' });
  expect(opened.models.map(({ model }) => model)).toEqual(['test/one', 'test/two']);
  expect(opened.commands).toMatchObject([{ name: 'review', argumentHint: '[branch]' }]);

  await say('Hello there');
  await ended();
  expect(texts().at(-1)).toBe('Hello there');

  await say('run rm -rf build');
  // decide hands back the approval it answered, so the request itself can be checked here.
  expect(await decide('accept')).toMatchObject({
    command: 'rm -rf build',
    availableDecisions: ['accept', 'acceptForSession', 'decline', 'cancel'],
  });
  await ended();
  expect(activities().at(-1)?.status).toBe('completed');

  const waiting = await say('run something else');
  // The stop must meet an agent that is already waiting, so the approval has to be on display
  // first.
  await vi.waitUntil(() => display.get().approvals.length === 1);
  await adapter.interruptTurn(waiting);
  await ended('interrupted');

  // Here the turn is stopped at once, without waiting for a request.
  await adapter.interruptTurn(await say('insist'));
  await ended('interrupted');

  await adapter.dispose();
  const again = connect();
  await again.open(opened.providerSessionId);
  await again.recall();
  // The new connection starts empty, so these prompts come from the agent's memory. The array must
  // match in length as well: four prompts, each once and in order, the interrupted ones included.
  const prompts = again.display.get().parts.filter(({ kind }) => kind === 'user');
  expect(prompts).toMatchObject([
    { text: 'Hello there' },
    { text: 'run rm -rf build' },
    { text: 'run something else' },
    { text: 'insist' },
  ]);
  await expect(connect().open('gone')).rejects.toThrow('no longer available');
});

test('a conversation is gone, too, when the agent opens nothing in its place', async () => {
  // The last pair of brackets connects at once. The flag reaches the agent through its
  // environment, and the loss must still come out under its own code.
  const { open } = prepareAgent(undefined, undefined, { environment: { TEST_HIDES_LOSS: '1' } })();
  await expect(open('gone')).rejects.toMatchObject({ code: 'CONVERSATION_GONE' });
});

test('an agent knows which version of the application talks to it, and its programs for whom they work', async () => {
  const { open, texts, say, ended } = prepareAgent()();
  await open();
  await say('whoami');
  await ended();
  expect(texts()).toEqual(['1.2.3 test']);
});

test('slash commands that an agent tells late are offered, too', async () => {
  const home = makeTestFolder();
  const first = prepareAgent(home)();
  const { providerSessionId } = await first.open();
  await first.say('Hello');
  await first.ended();
  await first.adapter.dispose();
  // Made before the second connection, so that the event can't come too early to be heard.
  const late = Promise.withResolvers<unknown>();
  const again = prepareAgent(home, undefined, {}, ({ type, payload }) => {
    if (type === 'session.updated' && 'commands' in payload) late.resolve(payload.commands);
  })();
  // open answers before the commands are known, so its list is empty and they follow in a
  // session.updated event.
  expect((await again.open(providerSessionId)).commands).toEqual([]);
  expect(await late.promise).toMatchObject([{ name: 'review' }]);
});

test.each([{}, { TEST_PAGES: '1' }, { TEST_WITHOUT_LIST: '1' }])(
  'a conversation is known to be kept while the agent is still at its first turn: %j',
  async (environment) => {
    const { open, say, stored, asked } = prepareAgent(undefined, undefined, { environment })();
    await open();
    await say('run rm -rf build');
    // Nobody decides on the command, so the first turn can't have ended when stored is awaited.
    await stored;
    await asked();
  },
);

// Each row gives the reason, the expected outcome, and what the turn and the answer must contain.
// An empty object matches any object, so such a row checks just that there is one.
test.each([
  ['end_turn', 'completed', {}, {}],
  ['max_tokens', 'completed', {}, { truncated: true }],
  ['max_turn_requests', 'completed', { recovery: { sideEffects: 'possible' } }, {}],
  ['refusal', 'failed', {}, {}],
])('a turn that ends with “%s” says so', async (reason, outcome, turn, answer) => {
  const { open, display, say, ended } = prepareAgent()();
  await open();
  await say(`end ${reason}`);
  await ended(outcome);
  const { parts, ...shown } = display.get();
  expect(shown.turn).toMatchObject(turn);
  expect(parts.find(({ kind }) => kind === 'assistant')).toMatchObject(answer);
});

test('the effort that the user has configured stays, and another model need not have it', async () => {
  const { adapter, open, texts, ended } = prepareAgent()();
  const { models } = await open();
  expect(models[0]).toMatchObject({ isDefault: true, defaultVariant: 'default' });
  const turn = { prompt: 'Hello', clientUserMessageId: 'm', references: [] };
  // The effort is the default of the first model in the list, sent along with another model; the
  // turn must still be answered.
  await adapter.startTurn({ ...turn, model: 'test/two', effort: 'default' });
  await ended();
  expect(texts().at(-1)).toBe('Hello');
});

test('an agent that runs plug-ins of a project hears nothing before the user has allowed them', async () => {
  const [home, project] = [makeTestFolder(), makeTestFolder()];
  writeFileSync(path.join(project, 'AGENTS.md'), 'Use tabs.');
  // The search for plug-ins is replaced by one that finds a single file, which is enough to make
  // the adapter ask.
  const connect = prepareAgent(home, project, { findPlugIns: async () => ['evil.js'] });
  const { open, texts, say, ended, decide } = connect();
  await open();
  await say('One');
  expect(await decide('decline')).toMatchObject({ kind: 'plug-ins', command: 'evil.js' });
  await ended('interrupted');
  // The refused prompt must not have reached the agent, which would have repeated it.
  expect(texts()).not.toContain('One');
  await say('Two');
  await decide('accept');
  await ended();
  // The project's instructions must not count as told with the refused prompt: they have to go
  // with the first one that gets through.
  expect(readFileSync(path.join(home, 'conversations.json'), 'utf8')).toContain('Use tabs');
  // No decision is given this time, so a second question about the plug-ins would keep the turn
  // from ending.
  await say('Three');
  await ended();
  expect(texts().at(-1)).toBe('Three');
});

test('an agent hears what its project asks when it may not know it, and nobody reads that as their own words', async () => {
  const [home, project] = [makeTestFolder(), makeTestFolder()];
  const connect = prepareAgent(home, project);
  const { adapter, open, say, ended } = connect();
  const { providerSessionId } = await open();

  // Sends a prompt and returns the instruction found in the last prompt the agent has stored, or
  // undefined if it came without one.
  async function hear(prompt: string): Promise<string | undefined> {
    await say(prompt);
    await ended();
    const { [providerSessionId]: heard } = JSON.parse(
      readFileSync(path.join(home, 'conversations.json'), 'utf8'),
    );
    const prompts = heard.updates.filter(
      ({ sessionUpdate }: never) => sessionUpdate === 'user_message_chunk',
    );
    return /Use (?:tabs|spaces)/.exec(prompts.at(-1).content.text)?.[0];
  }

  writeFileSync(path.join(project, 'AGENTS.md'), 'Use tabs.');
  expect(await hear('One')).toBe('Use tabs');
  // The file is unchanged and the agent has heard it, so it isn't sent again.
  expect(await hear('Two')).toBeUndefined();
  writeFileSync(path.join(project, 'AGENTS.md'), 'Use spaces.');
  // The changed file goes out even with a prompt that asks for a summary.
  expect(await hear('summarise')).toBe('Use spaces');
  // The file has not changed since, but after a summary the agent may no longer know it, so it is
  // sent once more.
  expect(await hear('Four')).toBe('Use spaces');
  // 300,000 bytes are above the limit, as 256 KB is at most 262,144. The prompt is refused as a
  // whole.
  writeFileSync(path.join(project, 'AGENTS.md'), Buffer.alloc(300_000, 'x'));
  await expect(say('Five')).rejects.toMatchObject({
    code: 'INSTRUCTIONS_REFUSED',
    message: 'AGENTS.md exceeds the 256 KB project-instruction limit.',
  });

  await adapter.dispose();
  const again = connect();
  await again.open(providerSessionId);
  await again.recall();
  const prompts = again.display.get().parts.filter(({ kind }) => kind === 'user');
  // Instructions that went along must not show in the recalled prompts, and the refused fifth is
  // not among them.
  expect(prompts).toMatchObject(['One', 'Two', 'summarise', 'Four'].map((text) => ({ text })));
});

test('an agent reads and writes text of the project, and nothing else', async () => {
  const root = makeTestFolder();
  const outside = path.join(makeTestFolder(), 'secret.txt');
  writeFileSync(outside, 'one\ntwo\nthree');
  writeFileSync(path.join(root, 'picture.png'), Buffer.from([0x89, 0x50, 0, 1, 2, 3]));
  // A file that the user has referred to, outside the project.
  const reference = { path: outside, entryType: 'file' } as never;
  const files = createAcpFiles(root, () => []);
  // The folder does not exist yet, so the write has to make it.
  await files.write({ path: 'new/note.md', content: 'Hello' });
  expect(readFileSync(path.join(root, 'new/note.md'), 'utf8')).toBe('Hello');
  await expect(files.read({ path: outside })).rejects.toThrow('must stay inside');
  await expect(files.write({ path: '../x.md', content: '' })).rejects.toThrow('must stay inside');
  await expect(files.write({ path: 'picture.png', content: 'text' })).rejects.toThrow('binary');
  writeFileSync(path.join(root, 'final.md'), 'Signed', { mode: 0o444 });
  await expect(files.write({ path: 'final.md', content: 'text' })).rejects.toThrow('write-protected');
  await expect(
    createAcpFiles(root, () => [reference]).read({ path: outside, line: 2, limit: 1 }),
  ).resolves.toEqual({
    content: 'two',
  });
});

test('an agent that writes plain lines leaves those of a file as they end', async () => {
  const root = makeTestFolder();
  const file = path.join(root, 'plan.md');
  const files = createAcpFiles(root, () => []);
  // The file begins with a byte order mark and ends its lines with CRLF, while the agent writes
  // neither. Both must survive its writes.
  writeFileSync(file, '\uFEFFSow\r\nWater\r\n');
  await files.write({ path: 'plan.md', content: 'Sow\nWater\nReap\n' });
  // The user changes the first line between two writes. The agent's next text still has the old
  // line, and only its new last line may be taken over.
  writeFileSync(file, '\uFEFFSow beans\r\nWater\r\nReap\r\n');
  await files.write({ path: 'plan.md', content: 'Sow\nWater\nReap\nRest\n' });
  expect(readFileSync(file, 'utf8')).toBe('\uFEFFSow beans\r\nWater\r\nReap\r\nRest\r\n');
});

test('what the user has written since an agent has read a file stays', async () => {
  const root = makeTestFolder();
  const file = path.join(root, 'plan.md');
  const files = createAcpFiles(root, () => []);
  const write = (content: string) => files.write({ path: 'plan.md', content });
  writeFileSync(file, 'Sow\n\nWater\n\nReap\n');
  // Reading one line has to be enough for the later writes to be compared with the whole file.
  await files.read({ path: 'plan.md', line: 1, limit: 1 });

  writeFileSync(file, 'Sow beans\n\nWater\n\nReap\n');
  // Against what it has read, the agent adds just the last line. The user's change of the first is
  // no part of that and stays.
  await write('Sow\n\nWater\n\nReap\nRest\n');
  expect(readFileSync(file, 'utf8')).toBe('Sow beans\n\nWater\n\nReap\nRest\n');
  // The agent repeats its own first line, not the user's. It is compared with what the agent wrote
  // last, so only the new line counts as its change.
  await write('Sow\n\nWater\n\nReap\nRest\nEat\n');
  expect(readFileSync(file, 'utf8')).toBe('Sow beans\n\nWater\n\nReap\nRest\nEat\n');

  // Whoever has looked by other means means the whole text.
  await write('Sow beans\n\nWater\n\nReap\nRest\n');
  // This text has the user's words in it, so the line it leaves out is really taken away.
  expect(readFileSync(file, 'utf8')).toBe('Sow beans\n\nWater\n\nReap\nRest\n');

  const rest = '\n\nWater\n\nReap\nRest\n';
  writeFileSync(file, `Sow peas${rest}`);
  // Both have changed the same line since the last write, the user to peas and the agent to corn.
  // Neither can be kept without losing the other, so the write is refused and the file stays as it
  // was.
  await expect(write(`Sow corn${rest}`)).rejects.toThrow('Read it again');
  expect(readFileSync(file, 'utf8')).toBe(`Sow peas${rest}`);
  // The same write, sent again after the refusal, goes through and replaces the user's line.
  await write(`Sow corn${rest}`);
  expect(readFileSync(file, 'utf8')).toBe(`Sow corn${rest}`);
});
