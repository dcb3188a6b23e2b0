/*
 * Talks with several agents through the real window, while test programs and scripted models give
 * the answers. The helpers install an agent, open a conversation and hand back its prompt field
 * and its log. The tests then follow what must outlive a reload, a closed tab, a copy or a change
 * of agent, and what may happen only with consent. Many answers carry a number or repeat the
 * prompt, so the text on the page tells which request it belongs to.
 */
import { readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { installPi, installPrograms, preparePi } from '#local-api/agents/test-pi.ts';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { connectModel } from './connect-model.ts';
import { installOpenCode, talkTo, talkToPi } from './talk-to-agent.ts';

test('somebody talks with an agent, reloads the page, closes the tab, and goes on', async () => {
  // The number counts the requests to the model, so "Answer 2." can only come from a second one.
  const { window, launcher, field, conversation } = await talkToPi((_, index) => ({
    text: `**Answer** ${index + 1}.`,
  }));
  await field.fill('Hello');
  await window.keyboard.press('Enter');
  await conversation.getByText('Answer 1.').waitFor();

  await window.evaluate(() => location.reload());
  // The answer has to come back before anything is sent, or the count below could miss a doubled
  // history.
  await conversation.getByText('Answer 1.').waitFor();
  await field.fill('Once more');
  await window.keyboard.press('Enter');
  await conversation.getByText('Answer 2.').waitFor();
  expect(await conversation.getByText('Answer 1.').count()).toBe(1);

  // Left unsent on purpose: the draft has to come back with the conversation.
  await field.fill('Half a thought');
  await window.getByRole('button', { name: 'Close Hello' }).click();
  await launcher.getByRole('button', { name: 'Past conversations' }).click();
  await window.getByRole('button', { name: /^Hello/ }).click();
  await conversation.getByText('Answer 2.').waitFor();
  await field.getByText('Half a thought').waitFor();
  await field.fill('And again');
  await window.keyboard.press('Enter');
  await conversation.getByText('Answer 3.').waitFor();
  // Opened from the list of past conversations, the history must again stand there once, not once
  // stored and once replayed.
  expect(await conversation.getByText('Answer 1.').count()).toBe(1);
});

test('a conversation goes on in a copy, and a draft with another agent', async () => {
  const { program, workspaceRoot } = await preparePi(() => ({ text: 'Hello from Pi.' }));
  // Both agents are installed in this one home folder, so the conversation can change from one to
  // the other.
  const home = program.environment['HOME']!;
  installPi(program);
  installOpenCode(home);
  const { window, field, conversation } = await talkTo('OpenCode', home, workspaceRoot);
  const menu = window.getByRole('button', { name: 'Conversation', exact: true });
  // Sends a prompt and waits until its text stands in the log twice: once as the prompt, once in
  // what the agent answers.
  const say = async (text: string) => {
    await field.fill(text);
    await window.keyboard.press('Enter');
    await conversation.getByText(text).nth(1).waitFor();
  };
  await say('One');
  await menu.click();
  await window.getByRole('menuitem', { name: 'Go on in a copy' }).click();
  await window.getByRole('tab', { name: 'One (copy)' }).waitFor();
  await say('Two');
  // The copy brings the earlier exchange along, prompt and answer, and brings it once.
  expect(await conversation.getByText('One').count()).toBe(2);

  // Typed for one agent and sent to another: after the change only Enter is pressed, so the draft
  // must have moved along.
  await field.fill('Anybody there?');
  await menu.click();
  await window.getByRole('menuitemradio', { name: 'Pi' }).click();
  await window.getByRole('textbox', { name: /^Message Pi/ }).waitFor();
  await window.keyboard.press('Enter');
  await conversation.getByText('Hello from Pi.').waitFor();

  await window.getByRole('tab', { name: 'One', exact: true }).click();
  await conversation.getByText('One').first().waitFor();
  // What was said in the copy must not reach the conversation it was made from. The wait before
  // makes sure that its log is filled when this counts.
  expect(await conversation.getByText('Two').count()).toBe(0);
});

test('what was asked earlier is asked in other words, in a copy', async () => {
  const home = makeTestFolder();
  const program = fileURLToPath(
    new URL('../local-api/agents/runtimes/claude/test-claude-program.ts', import.meta.url),
  );
  // The version is answered by the shell. Any other call becomes the test program, and `"$@"`
  // passes its arguments on unchanged.
  const script = `[ "$1" = --version ] && echo '2.1.0 (Claude Code)' || exec '${process.execPath}' '${program}' "$@"`;
  installPrograms(home, { claude: script });
  const { window, field, conversation } = await talkTo('Claude Code', home, makeTestFolder());
  for (const [index, prompt] of ['One', 'Two', 'Three'].entries()) {
    await field.fill(prompt);
    await window.keyboard.press('Enter');
    await conversation.getByText(`Answer ${index + 1}.`).waitFor();
  }
  // Picks the prompt among the user's own messages, since an answer could hold the same words, and
  // waits until it stands in the field of the copy.
  const askAgain = async (prompt: string) => {
    const said = conversation.getByRole('article', { name: 'You' }).filter({ hasText: prompt });
    await said.getByRole('button', { name: 'Ask differently in a copy' }).click();
    await field.getByText(prompt).waitFor();
  };
  // Ended first, so that the copy is made from a conversation whose agent no longer runs.
  await window.getByRole('button', { name: 'Conversation', exact: true }).click();
  await window.getByRole('menuitem', { name: /^End/ }).click();
  await window.getByRole('button', { name: 'Continue' }).waitFor();
  await askAgain('Two');
  await conversation.getByText('Answer 1.').waitFor();
  // Typed behind what is there; `fill` would replace it. "Two" becomes "Two and a half".
  await field.pressSequentially(' and a half');
  await field.press('Enter');
  // The copy keeps the first exchange alone, so its next answer is number two again.
  await conversation.getByText('Answer 2.').waitFor();
  expect(await conversation.getByText('Two and a half').count()).toBe(1);
  // The copy stops before the changed prompt, so what followed it is not carried over.
  expect(await conversation.getByText('Three').count()).toBe(0);

  await askAgain('One'); // nothing came before
  // With nothing before the first prompt the copy starts empty, and the earlier answer has to
  // leave the log.
  await conversation.getByText('Answer 1.').waitFor({ state: 'detached' });
});

test('an agent does only what it was allowed, and what it has kept itself can be opened', async () => {
  const home = makeTestFolder();
  const project = realpathSync(makeTestFolder());
  installOpenCode(home);
  const updates = [
    { sessionUpdate: 'user_message_chunk', content: { type: 'text', text: 'From a terminal' } },
    { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: 'Said there.' } },
  ];
  // A conversation that the application has not seen itself. Its `cwd` is the resolved path of the
  // project, which ties it to this folder.
  writeFileSync(path.join(home, 'conversations.json'), JSON.stringify({ older: { cwd: project, updates } }));
  const { window, launcher, field, conversation } = await talkTo('OpenCode', home, project);
  // The two answers end in different states, so the second round cannot pass on what the first one
  // left in the log.
  for (const [answer, status] of [
    ['Deny', 'failed'],
    ['Allow once', 'completed'],
  ] as const) {
    await field.fill('run rm -rf build');
    await window.keyboard.press('Enter');
    await window.getByRole('button', { name: answer }).click();
    await conversation.locator(`[data-status="${status}"]`).waitFor();
  }

  await window.getByRole('button', { name: /^Close run rm/ }).click();
  await launcher.getByRole('button', { name: 'Past conversations' }).click();
  // Conversations kept by the agent itself are listed after this click; until then the list has no
  // row for them.
  await window.getByRole('button', { name: 'Look', exact: true }).click();
  await window.getByRole('button', { name: /^OpenCode session/ }).click();
  await conversation.getByText('Said there.').waitFor();
});

test('a file of the explorer is dropped on a prompt, survives a reload, and is read', async () => {
  // The scripted model first asks for the file and speaks once the result is the last message.
  // `workspaceRoot` is read when a request comes, and by then the assignment is done.
  const { window, field, conversation, workspaceRoot, requests } = await talkToPi(
    ({ messages }) =>
      messages.at(-1)!.role === 'tool'
        ? { text: 'I have read it.' }
        : { tools: [{ name: 'read', arguments: { path: path.join(workspaceRoot, 'docs/plan.md') } }] },
    { 'docs/plan.md': 'Sow the beans.' },
  );
  await field.click();
  await window.keyboard.type('Read ');
  await window.getByRole('treeitem', { name: 'docs' }).click();
  const row = window.getByRole('treeitem', { name: 'plan' });
  await row.dragTo(field);
  // A second drop of the same file adds nothing: the text below has the mention once.
  await row.dragTo(field);
  await window.keyboard.type('and tell');
  await window.evaluate(() => location.reload());
  // The mention must return as an element of its own; the plain text alone would look the same to
  // the next line.
  await field.locator('.desktop-agent-prompt-mention').waitFor();
  expect(await field.innerText()).toBe('Read @docs/plan.md and tell');

  await field.press('Enter');

  await conversation.getByText('I have read it.').waitFor();
  await conversation.locator('mark', { hasText: '@docs/plan.md' }).waitFor();
  // Without the first message the rest is the prompt, the model's call of the tool, which is
  // skipped, and the result of that call.
  const [prompt, , read] = requests.at(-1)!.messages.slice(1);
  // The prompt holds the path in quotes, and the message is turned into JSON once more. So the
  // path is encoded twice and the outer quotes are cut: `/a` becomes `\"/a\"`.
  expect(JSON.stringify(prompt)).toContain(
    JSON.stringify(JSON.stringify(path.join(workspaceRoot, 'docs/plan.md'))).slice(1, -1),
  );
  expect(read!.content).toBe('Sow the beans.');
});

test('a file of the project is itself what the agent gets, however it was added', async () => {
  const { application, window, field, workspaceRoot, requests } = await talkToPi(() => ({ text: 'Done.' }), {
    'notes.md': 'Beans',
  });
  const notes = path.join(workspaceRoot, 'notes.md');
  // Sends what was added with a few words behind it and looks at the newest request. The path of
  // the project's own file must be in it, and no path of a copy under `attachments`.
  const send = async () => {
    await field.getByText('@notes.md').waitFor();
    const count = requests.length;
    await field.press('End');
    await field.pressSequentially('add peas');
    // Enter is pressed at each poll, as the added file may not be ready at the first. The count
    // from before tells a new request from the earlier one.
    await expect.poll(() => field.press('Enter').then(() => requests.length)).toBeGreaterThan(count);
    const prompt = JSON.stringify(requests.at(-1)!.messages.at(-1));
    expect(prompt).toContain(notes);
    expect(prompt).not.toContain('attachments');
  };
  // The answer has to lie ready before the click opens the dialog, since a dialog without one is
  // cancelled.
  application.answerDialog(notes);
  await window.getByRole('button', { name: 'Add files' }).click();
  await window.getByRole('menuitem', { name: 'Files of this project' }).click();
  await send();

  // As the system's dialog answers for files from anywhere.
  const devTools = await window.context().newCDPSession(window);
  const { root } = await devTools.send('DOM.getDocument');
  // The input takes the file through the browser's protocol, so the page gets one that has a real
  // path on the disk.
  const input = { nodeId: root.nodeId, selector: '.agent-composer input[type=file]' };
  const { nodeId } = await devTools.send('DOM.querySelector', input);
  await devTools.send('DOM.setFileInputFiles', { nodeId, files: [notes] });
  await send();
});

test('a prompt that had to wait and cannot be sent says why, and comes back whole', async () => {
  // Thousands of words with pauses between them keep the agent busy until it is stopped, so the
  // next prompt has to wait.
  const { window, field, conversation, workspaceRoot } = await talkToPi(
    () => ({ text: 'Word after word '.repeat(5_000), pauseMs: 60 }),
    { 'photo.png': 'Roses' },
  );
  await field.fill('Tell me');
  await field.press('Enter');
  // These words meet only where the sentence starts over, so the answer is known to be under way.
  await conversation.getByText('Word after word Word').waitFor();
  await field.click();
  await window.keyboard.type('Look at this');
  await window.getByRole('treeitem', { name: 'photo' }).dragTo(field);
  // The picture may take a moment to be ready.
  await expect
    .poll(() => field.press('Enter').then(() => conversation.getByText('Look at this').count()))
    .toBe(1);
  // The prompt has left the field and waits in the conversation.
  expect(await field.innerText()).not.toContain('Look at this');
  // Removed while the prompt waits: the picture was there when it was added and is gone when its
  // turn comes.
  rmSync(path.join(workspaceRoot, 'photo.png'));

  // Stopping ends the present answer, which gives the waiting prompt its turn.
  await window.getByRole('button', { name: /^Stop/ }).click();
  await conversation.getByTitle('The picture photo.png could not be read.').waitFor();
  await field.getByText('Look at this').waitFor();
  await window.getByRole('button', { name: 'Remove photo.png' }).waitFor();
});

test('whoever takes a prompt back while the agent asks something writes on in it', async () => {
  const home = makeTestFolder();
  installOpenCode(home);
  const { window, field } = await talkTo('OpenCode', home, makeTestFolder());
  await field.fill('run rm -rf build');
  await window.keyboard.press('Enter');
  await window.getByRole('button', { name: 'Deny' }).waitFor();
  // The agent is still held up by its question, so this prompt waits and can be taken back.
  await field.fill('Then');
  await window.keyboard.press('Enter');
  await window.getByRole('button', { name: 'Take back and change' }).click();
  // Keys go to the element with the focus. Without this wait the next words could be lost beside
  // the field.
  await field.and(window.locator(':focus')).waitFor();
  await window.keyboard.type(' rest');
  // The space counts: the caret must stand behind "Then", not before it or over a selection.
  await expect.poll(() => field.textContent()).toBe('Then rest');
});

test('the built-in agent works with a model that the user has connected', async () => {
  const project = makeTestFolder();
  const write = { name: 'write', arguments: { path: 'notes/a.md', content: 'Sow the beans.' } };
  const { window, field, conversation } = await talkTo('Built-in Agent', makeTestFolder(), project);
  // The agent has to say what it lacks before a model is connected.
  await window.getByText('no model to work with').waitFor();
  // The model wants to write until it sees a result of the tool, then it closes with a sentence.
  // Otherwise it would ask for the same file again and again.
  const server = await connectModel(window, ({ messages }) =>
    messages.at(-1)!.role === 'tool' ? { text: 'It is written.' } : { tools: [write] },
  );
  // Registered before the first prompt, so the server ends with the test even if a later step
  // fails.
  onTestFinished(() => server[Symbol.asyncDispose]());

  await field.fill('Write a note');
  await window.keyboard.press('Enter');
  await window.getByText('notes/a.md').waitFor();
  // The file is written after this consent, and the closing sentence tells that the writing is
  // over.
  await window.getByRole('button', { name: 'Allow once' }).click();
  await conversation.getByText('It is written.').waitFor();
  expect(readFileSync(path.join(project, 'notes/a.md'), 'utf8')).toBe('Sow the beans.');

  // The change is also listed in the conversation, and from there opens with its new text.
  const changes = conversation.getByRole('region', { name: 'Changed files' });
  await changes.getByRole('button', { name: /notes\/a\.md/ }).click();
  await window.locator('.cm-content', { hasText: 'Sow the beans.' }).first().waitFor();
  await window.getByRole('dialog', { name: /^Changes in/ }).waitFor();
});
