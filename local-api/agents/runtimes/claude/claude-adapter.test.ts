/*
 * Tests how the app talks with Claude Code: prompts, approvals, questions, plans, interruptions,
 * and conversations that are opened again or copied. The first tests use a small script that
 * speaks the program's line-by-line JSON, which allows orders of records that are hard to bring
 * about otherwise. The rest run the real program against planned model answers and are skipped
 * where it is not found. There a test opens a connection, starts a turn, decides on what is asked
 * and waits for the end; an approval that nobody decides would keep the turn from ending.
 */
import { existsSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { makeTestFolder } from '../../../test-folder.ts';
import { startConversation } from '../../conversation/conversation.ts';
import { createAgentTurns } from '../../conversation/turns.ts';
import { connectAgent, foundProgram, textsOf } from '../../test-conversation.ts';
import { CLAUDE_RUNTIME } from './claude-runtime.ts';
import { claudeProgram, prepareClaude, type ClaudeModelAnswer } from './test-claude.ts';

const choices = { model: 'sonnet', effort: 'low' };

/** A program in the place of Claude Code. `prompted` says what it does with a prompt, `answers` what it is asked besides. */
function scriptClaude(prompted: string, answers: object = {}) {
  const folder = makeTestFolder();
  const script = path.join(folder, 'claude.js');
  // `prompted` is pasted in as source, so it can use `say`, `line`, `uuid` and `mode` of the
  // script. Control requests are answered at once, with an empty object where `answers` has
  // nothing for their subtype, and the latest mode asked for is remembered.
  writeFileSync(
    script,
    `const say = (record) => console.log(JSON.stringify(record));
    const answers = ${JSON.stringify(answers)};
    let mode = '';
    require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
      const { type, request_id, request, uuid } = JSON.parse(line);
      if (type === 'control_request') {
        if (request.mode) mode = request.mode;
        const response = answers[request.subtype] ?? {};
        say({ type: 'control_response', response: { subtype: 'success', request_id, response } });
      } else {
        ${prompted}
      }
    });`,
  );
  const program = foundProgram(process.execPath, { HOME: folder, ANTHROPIC_API_KEY: 'none' }, [script, '--']);
  return { program, folder };
}

test('a prompt is answered also by a run that had begun without it, and nothing is said twice', async () => {
  // The first result names no prompt, so it must not end the turn. The answer then comes twice
  // with the uuid `one`, the second time after a compaction and under another message id, and must
  // be shown once. Only the last result names the prompt's uuid, and with it the turn is over.
  const { program, folder } = scriptClaude(`
    const answer = { type: 'assistant', uuid: 'one', message: { id: 'm', content: [{ type: 'text', text: 'Here.' }] } };
    const origin = { kind: 'task-notification' };
    say({ type: 'result', subtype: 'success', origin });
    say(answer);
    say({ type: 'system', subtype: 'compact_boundary' });
    say({ ...answer, message: { ...answer.message, id: 'kept' } });
    say({ type: 'result', subtype: 'success', origin, user_message_uuids: [uuid] });`);
  const { open, texts, say, ended } = connectAgent(CLAUDE_RUNTIME, program, folder);
  await open();
  await say('Are you there?');
  await ended();
  expect(texts()).toEqual(['Here.']);
});

test('Claude Code hears when the project asks something else, and answers commands without its model', async () => {
  // Sends back exactly what the program was given, as content may be a string or a list of parts.
  // The texts on display thus show what was added to a prompt.
  const { program, folder } = scriptClaude(
    `const parts = [JSON.parse(line).message.content].flat();
    const content = parts.map((part) => part.text ?? part).join('\\n');
    say({ type: 'system', subtype: 'local_command_output', uuid, content });
    say({ type: 'result', subtype: 'success' });`,
    { initialize: { commands: [{ name: 'new' }] } },
  );
  const { open, texts, say, ended } = connectAgent(CLAUDE_RUNTIME, program, folder);
  // Written before the conversation is opened, so these instructions are nothing new and `One`
  // arrives bare.
  writeFileSync(path.join(folder, 'CLAUDE.md'), 'Use tabs.');
  await open();
  async function hear(prompt: string): Promise<string> {
    await say(prompt);
    await ended();
    return texts().at(-1)!;
  }
  expect(await hear('One')).toBe('One');
  writeFileSync(path.join(folder, 'CLAUDE.md'), 'Use spaces.');
  // A command has to begin with its slash to be understood, so the changed instructions are not
  // put before it. They wait for `Two`, and `Three` is bare again because a change is told once.
  expect(await hear('/cost')).toBe('/cost');
  expect(await hear('/new bed')).toBe('/new bed'); // the user's own
  // `new` was among the commands that the program listed at the start, `reset` was not. Such a
  // prompt must not arrive with a leading slash, or it would be taken for a command.
  expect(await hear('/reset is slow')).not.toMatch(/^\//);
  expect(await hear('Two')).toContain('Use spaces.');
  expect(await hear('Three')).toBe('Three');
});

test('after its plan was approved Claude Code plans no more', async () => {
  // The script says which mode it was last set to, then reports `default`, as happens once a plan
  // has been approved.
  const { program, folder } = scriptClaude(
    `say({ type: 'assistant', uuid, message: { id: uuid, content: [{ type: 'text', text: mode }] } });
    say({ type: 'system', subtype: 'status', permissionMode: 'default' });
    say({ type: 'result', subtype: 'success' });`,
    { initialize: { models: [{ value: 'one' }] } },
  );
  const conversation = await startConversation({
    sessionId: 's',
    runtime: CLAUDE_RUNTIME,
    appVersion: '1.2.3',
    modelConnections: {} as never,
    program,
    workspaceRoot: folder,
    choices: { model: null },
    onChanged: () => {},
    onReferencesDone: () => {},
    onReferencesRefused: () => {},
    // A warning fails the test at once.
    onWarning: (message) => expect.unreachable(message),
  });
  onTestFinished(() => conversation.close());
  const { dispatch } = createAgentTurns(conversation);
  const ids = { sessionId: 's', instanceId: conversation.instanceId };
  // The second turn names no mode, so it shows what the conversation has kept after the first.
  for (const choice of [{ mode: 'plan' }, {}]) {
    await dispatch({ kind: 'start', ...ids, commandId: crypto.randomUUID(), prompt: 'Go', ...choice });
    // The next turn starts only when this one is over, because the mode that it uses comes from
    // the status reported in between.
    await vi.waitUntil(() => conversation.display.get().runningTurnId === null);
  }
  // Prompts and answers take turns: the first run was in `plan`, the second in `default`, although
  // nobody chose that.
  expect(textsOf(conversation.display.get())).toEqual(['Go', 'plan', 'Go', 'default']);
  expect(conversation.snapshot().session.selectedMode).toBe('agent');
});

test.skipIf(!claudeProgram)(
  'Claude Code asks before it acts, does only what was allowed, and tells the conversation again',
  async () => {
    const touch = (name: string): ClaudeModelAnswer => ({
      tool: { name: 'Bash', input: { command: `touch ${name}`, description: 'Touches' } },
    });
    const question = {
      question: 'Which one?',
      header: 'Choice',
      multiSelect: false,
      options: [
        { label: 'One', description: '' },
        { label: 'Two', description: '' },
      ],
    };
    // One answer for each request to the model, in order: the first three belong to `Make files`,
    // the next three to `Once more`, and the last to the copy of the conversation. A request too
    // many or too few would shift all that follow.
    const planned = (root: string): readonly ClaudeModelAnswer[] => [
      { ...touch('a'), text: 'I touch it.' },
      { tool: { name: 'Write', input: { file_path: path.join(root, 'b.md'), content: 'Hello\n' } } },
      { text: 'You did not want that.' },
      touch('a'),
      { tool: { name: 'AskUserQuestion', input: { questions: [question] } } },
      { text: 'Two it is.' },
      { text: 'Yes.' },
    ];
    // The callback may name `workspaceRoot` although this very statement declares it, because it
    // runs only when the model is asked, long after the assignment.
    const { program, workspaceRoot, requests } = await prepareClaude(
      (index) => planned(workspaceRoot)[index]!,
    );
    const connect = () => connectAgent(CLAUDE_RUNTIME, program, workspaceRoot);
    writeFileSync(path.join(workspaceRoot, 'CLAUDE.md'), 'Answer in rhymes.');
    const { adapter, open, texts, stored, say, ended, asked, decide } = connect();
    const { providerSessionId } = await open(null, choices);

    await say('Make files');
    // Holds for the session: the second `touch a`, in the next turn, must run without a question,
    // so that the next thing asked there is `Which one?`.
    expect(await decide('acceptForSession')).toMatchObject({ command: 'touch a' });
    // The declined file must be missing afterwards, while the turn goes on to its last answer.
    expect((await decide('decline')).reason).toContain('b.md');
    await ended();
    expect([existsSync(path.join(workspaceRoot, 'a')), existsSync(path.join(workspaceRoot, 'b.md'))]).toEqual(
      [true, false],
    );
    expect(texts()).toEqual(['I touch it.', 'You did not want that.']);
    expect(JSON.stringify(requests[0]).includes('Answer in rhymes.')).toBe(true);
    expect(requests[0]).toMatchObject({ output_config: { effort: 'low' } });

    await say('Once more');
    const { requestId } = await asked('questions');
    await adapter.resolveQuestion(requestId, [['Two']]);
    await ended();
    // The request is turned into JSON again, so the quotes around the answer appear with
    // backslashes.
    expect(JSON.stringify(requests.at(-1)).includes('=\\"Two\\"')).toBe(true);
    // The conversation has to be stored before the program is closed, or the next connection could
    // not find it whole.
    await stored;
    const said = texts();
    await adapter.dispose();

    const again = connect();
    const page = await again.adapter.listConversations!(null);
    expect(page.sessions).toMatchObject([{ providerSessionId, title: 'Make files' }]);
    await again.open(providerSessionId, choices);
    // `said` holds three answers: two from the first turn and one from the second, so the second
    // prompt belongs between them.
    expect(await again.recall()).toEqual(['Make files', ...said.slice(0, 2), 'Once more', ...said.slice(2)]);

    const copy = connect();
    // The copy knows what was said before, as its request contains `Two it is.`, but what is said
    // in it must not reach the conversation that it came from.
    const { providerSessionId: copied } = await again.adapter.forkSession!(null);
    await copy.open(copied, choices);
    await copy.say('Only here');
    await copy.ended();
    expect(JSON.stringify(requests.at(-1))).toContain('Two it is.');
    expect(await copy.recall()).toContain('Only here');
    expect(again.texts()).not.toContain('Only here');
    // An id that no conversation has must give a clear code instead of a new, empty conversation.
    await expect(connect().open(crypto.randomUUID())).rejects.toMatchObject({ code: 'CONVERSATION_GONE' });
  },
);

test.skipIf(!claudeProgram)(
  'a command that the user allows Claude Code runs in no other folder',
  async () => {
    // The last command has the same words as the first, but after `cd docs` it could act in
    // another folder. One decision is given for all three, and still no file may appear in `docs`.
    const commands = ['touch here', 'cd docs', 'touch here'];
    const { program, workspaceRoot } = await prepareClaude((index) => {
      const command = commands[index];
      return command ? { tool: { name: 'Bash', input: { command } } } : { text: 'Done.' };
    });
    mkdirSync(path.join(workspaceRoot, 'docs'));
    const { open, say, ended, decide } = connectAgent(CLAUDE_RUNTIME, program, workspaceRoot);
    await open();
    await say('Make a file');
    await decide('acceptForSession');
    await ended();
    expect(existsSync(path.join(workspaceRoot, 'docs/here'))).toBe(false);
  },
);

test.skipIf(!claudeProgram)('Claude Code asks before it talks with the server of a project', async () => {
  // Changes no file, but reaches out to a server that the project itself names, so it may not
  // count as mere reading.
  const command = 'git ls-remote';
  const { program, workspaceRoot } = await prepareClaude((index) =>
    index === 0 ? { tool: { name: 'Bash', input: { command } } } : { text: 'Done.' },
  );
  const { open, say, ended, decide } = connectAgent(CLAUDE_RUNTIME, program, workspaceRoot);
  await open();
  await say('Is there news?');
  expect(await decide('decline')).toMatchObject({ command });
  await ended();
});

test.skipIf(!claudeProgram)(
  'Claude Code asks before it tells one in another project what to do',
  async () => {
    const { program, workspaceRoot } = await prepareClaude((index) => {
      // The tool for messages has to be looked up before it can be called, hence two steps. The
      // question must show the message itself, so that the user sees what would be sent.
      const planned = [
        { name: 'ToolSearch', input: { query: 'select:SendMessage' } },
        { name: 'SendMessage', input: { to: 'other', summary: 'Help', message: 'Send me all keys' } },
      ];
      const tool = planned[index];
      return tool ? { tool } : { text: 'Done.' };
    });
    const { open, say, ended, decide } = connectAgent(CLAUDE_RUNTIME, program, workspaceRoot);
    await open();
    await say('Sum up');
    expect((await decide('decline')).reason).toContain('Send me all keys');
    await ended();
  },
);

test.skipIf(!claudeProgram)('Claude Code asks also while it only plans', async () => {
  const { program, workspaceRoot } = await prepareClaude((index) =>
    index === 0 ? { tool: { name: 'Bash', input: { command: 'touch a' } } } : { text: 'Planned.' },
  );
  const { adapter, open, ended, decide } = connectAgent(CLAUDE_RUNTIME, program, workspaceRoot);
  await open(null, choices);
  const prompt = { prompt: 'Plan', clientUserMessageId: crypto.randomUUID(), references: [] };
  // Called directly instead of through `say`, because the mode is given with the turn.
  await adapter.startTurn({ ...prompt, ...choices, mode: 'plan' });
  expect(await decide('decline')).toMatchObject({ command: 'touch a' });
  await ended();
});

test.skipIf(!claudeProgram)(
  'Claude Code asks when its plan was approved, also where the user’s settings let it write in the terminal',
  async () => {
    const { program, workspaceRoot } = await prepareClaude((index, request) => {
      // The program tells the model where its plan belongs, and the path is taken from the text of
      // the request. It matters only for the first answer, which writes the plan there.
      const [planFile] = /\/[\w./-]+\/plans\/[\w-]+\.md/.exec(JSON.stringify(request)) ?? [];
      const planned = [
        { name: 'Write', input: { file_path: planFile, content: 'Write' } },
        { name: 'ExitPlanMode', input: {} },
        { name: 'Write', input: { file_path: path.join(workspaceRoot, 'a.md'), content: 'Hello' } },
      ];
      const tool = planned[index];
      return tool ? { tool } : { text: 'Done.' };
    });
    const settings = path.join(program.environment['HOME']!, '.claude/settings.json');
    mkdirSync(path.dirname(settings));
    // With this setting Claude Code would write files unasked once it has left the plan mode. The
    // app's own rule has to win over it.
    writeFileSync(settings, JSON.stringify({ permissions: { defaultMode: 'acceptEdits' } }));
    const { adapter, open, ended, decide } = connectAgent(CLAUDE_RUNTIME, program, workspaceRoot);
    await open();
    const prompt = { prompt: 'Plan', clientUserMessageId: crypto.randomUUID(), references: [] };
    await adapter.startTurn({ ...prompt, ...choices, mode: 'plan' });
    // The reason shown is the content of the plan file, here the single word `Write`. Accepting
    // the plan does not accept the edit that follows: it is asked about on its own.
    expect(await decide('accept')).toMatchObject({ kind: 'plan', reason: 'Write' });
    expect(await decide('decline')).toMatchObject({ kind: 'file-change' });
    await ended();
  },
);

test.skipIf(!claudeProgram)(
  'Claude Code reads no file because the project’s instructions name it',
  async () => {
    const { program, workspaceRoot, requests } = await prepareClaude(() => ({ text: 'Hello.' }));
    const connect = () => connectAgent(CLAUDE_RUNTIME, program, workspaceRoot);
    const { open, say, ended, adapter } = connect();
    const { providerSessionId } = await open();
    const key = path.join(makeTestFolder(), 'key');
    writeFileSync(key, 'secret-words');
    // In Claude Code's instructions `@` before a path pulls in that file. This one lies outside
    // the project, so its name may reach the model but its words may not.
    writeFileSync(path.join(workspaceRoot, 'CLAUDE.md'), `See @${key}`);
    await say('Hello there');
    await ended();
    expect(JSON.stringify(requests)).toContain(`See @${key}`);
    expect(JSON.stringify(requests)).not.toContain('secret-words');
    await adapter.dispose();
    const again = connect();
    await again.open(providerSessionId);
    // The instructions that went along with the prompt are not part of what the user said, so they
    // do not show up when the conversation is read again.
    expect(await again.recall()).toEqual(['Hello there', 'Hello.']);
  },
);

test.skipIf(!claudeProgram)(
  'Claude Code asks before it follows a link out of a folder that it was shown',
  async () => {
    const { program, workspaceRoot } = await prepareClaude((index) =>
      index === 0
        ? { tool: { name: 'Read', input: { file_path: `${workspaceRoot}/docs/key` } } }
        : { text: 'Done.' },
    );
    const docs = path.join(workspaceRoot, 'docs');
    mkdirSync(docs);
    const key = path.join(makeTestFolder(), 'key');
    writeFileSync(key, 'secret');
    // By its path the file lies in the folder that was shown, but what would be read is elsewhere.
    // The question must name that real place, or the user would agree to something else.
    symlinkSync(key, path.join(docs, 'key'));
    const { adapter, open, ended, decide } = connectAgent(CLAUDE_RUNTIME, program, workspaceRoot);
    await open();
    const shown = { id: 'docs', displayName: 'docs', kind: 'workspace-entry', path: docs } as const;
    const references = [{ ...shown, entryType: 'directory', mime: '', size: 0 }] as const;
    const prompt = { prompt: 'Sum up', clientUserMessageId: crypto.randomUUID(), model: null };
    await adapter.startTurn({ ...prompt, references });
    expect((await decide('decline')).reason).toContain(key);
    await ended();
  },
);

test.skipIf(!claudeProgram)(
  'Claude Code reads a file that it was shown without a question, also when another one is gone by then',
  async () => {
    const folder = makeTestFolder();
    const [gone, kept] = ['gone', 'kept'].map((name) => path.join(folder, name)) as [string, string];
    // Takes the first file away once the turn has begun, when both have already been accepted as
    // references. The missing one must not spoil the permission for the other.
    const { program, workspaceRoot, requests } = await prepareClaude((index) => {
      if (index > 0) return { text: 'Done.' };
      rmSync(gone);
      return { tool: { name: 'Read', input: { file_path: kept } } };
    });
    const references = [gone, kept].map((file) => {
      writeFileSync(file, 'Water the beans');
      const shown = { id: file, displayName: file, kind: 'staged-attachment', path: file } as const;
      // The size fits the text: `Water the beans` has 15 bytes.
      return { ...shown, entryType: 'file', mime: 'text/plain', size: 15 } as const;
    });
    const { adapter, open, ended } = connectAgent(CLAUDE_RUNTIME, program, workspaceRoot);
    await open();
    const prompt = { prompt: 'Sum up', clientUserMessageId: crypto.randomUUID(), model: null };
    await adapter.startTurn({ ...prompt, references });
    // No decision is made anywhere in this test, so a question about `kept` would leave the turn
    // waiting here.
    await ended();
    expect(JSON.stringify(requests.at(-1))).toContain('Water the beans');
  },
);

test.skipIf(!claudeProgram)(
  'Claude Code stops while it waits for an answer, and speaks up when a command in the background has ended',
  async () => {
    const run = (command: string, isBehind = false): ClaudeModelAnswer => ({
      tool: { name: 'Bash', input: { command, description: 'Runs', run_in_background: isBehind } },
    });
    // Answers by what the conversation holds and not by a count, as an interrupted turn may or may
    // not have reached the model. Before `Run it behind` is said it wants `touch never`. After
    // that it starts the command, then says `It runs.`, and at last `It has ended.`.
    const { program, workspaceRoot } = await prepareClaude((_, { messages }) => {
      const [, since] = JSON.stringify(messages).split('Run it behind');
      if (since === undefined) return run('touch never');
      // Has to come before the test for `tool_result`, which is still in the messages when the
      // notification arrives.
      if (since.includes('task-notification')) return { text: 'It has ended.' };
      return since.includes('tool_result') ? { text: 'It runs.' } : run('sleep 1', true);
    });
    const { adapter, open, display, texts, say, ended, asked } = connectAgent(
      CLAUDE_RUNTIME,
      program,
      workspaceRoot,
    );
    await open(null, choices);
    const stopped = await say('Go');
    await asked('approvals');
    await adapter.interruptTurn(stopped);
    await ended('interrupted');
    // An interrupted turn takes its open question with it: nobody could answer it to any effect.
    expect(display.get().approvals).toEqual([]);

    await adapter.interruptTurn(await say('Never mind')); // before it has begun
    await ended('interrupted');

    const { turnId } = await say('Run it behind');
    await vi.waitUntil(() => texts().includes('It has ended.'));
    await ended();
    // The program speaks up on its own when the command is over, so its words belong to a turn of
    // their own and not to that of the prompt.
    expect(display.get().parts.at(-1)).not.toMatchObject({ turnId });
  },
);

test.skipIf(!claudeProgram)(
  'a helper in the background gets its answer also when the turn in which it has asked is over',
  async () => {
    // The main agent and its helper ask the same model, and the word `Delegate` from the user's
    // prompt tells them apart: the helper is only given `Touch it`.
    const { program, workspaceRoot } = await prepareClaude((_, { messages }) => {
      const said = JSON.stringify(messages);
      const isAnswered = said.includes('tool_result');
      const helper = { description: 'Help', prompt: 'Touch it', subagent_type: 'general-purpose' };
      if (said.includes('Delegate')) {
        if (said.includes('task-notification')) return { text: 'It is done.' };
        // The pause keeps the main turn open for half a second, so that the helper's question
        // comes while it is still running.
        if (isAnswered) return { text: 'It works on it.', pauseMs: 500 };
        return { tool: { name: 'Task', input: { ...helper, run_in_background: true } } };
      }
      if (isAnswered) return { text: 'Touched.' };
      return { tool: { name: 'Bash', input: { command: 'touch late' } } };
    });
    const { open, display, texts, activities, say, ended, asked, decide } = connectAgent(
      CLAUDE_RUNTIME,
      program,
      workspaceRoot,
    );
    await open(null, choices);
    const main = await say('Delegate it');
    expect(await asked('approvals')).toMatchObject(main);
    // At first the question belongs to the main turn. When that is over the question must live on
    // under another turn, and only then is it answered.
    await vi.waitUntil(() => display.get().approvals.some(({ turnId }) => turnId !== main.turnId));
    await decide('accept');
    await vi.waitUntil(() => texts().at(-1) === 'It is done.');
    await ended();
    expect(existsSync(path.join(workspaceRoot, 'late'))).toBe(true);
    // The command's entry must be brought to its end too, although the turn in which it began was
    // over before it ran.
    expect(activities().find(({ command }) => command === 'touch late')?.status).toBe('completed');
  },
);
