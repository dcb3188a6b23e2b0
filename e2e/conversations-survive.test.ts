/*
 * Kills the processes behind a conversation, crashes the browser or restarts the application, and
 * then checks what is left of prompts, drafts and answers. Processes are found by their command
 * line among those of the application, and the button named Continue is the sign that a death has
 * been noticed. Tests that start twice pass the same folders both times, as that is where the
 * second start finds what the first has left.
 */
import { execFileSync } from 'node:child_process';
import { globSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { killBrowser, startApplication } from './application.ts';
import { installOpenCode, talkTo, talkToPi } from './talk-to-agent.ts';

/**
 * The equals sign after command makes ps leave out its header, so only the command line comes
 * back. For a pid that no longer exists ps fails, and this throws.
 */
const nameOf = (pid: number) =>
  execFileSync('ps', ['-o', 'command=', '-p', `${pid}`], { encoding: 'utf8' }).trim();

test('half an answer and all that waits survive the death of the process of a conversation', async () => {
  // The first request gets a long answer drawn out by pauses, so it is still arriving when the
  // processes are killed. Any later request gets the short one at once.
  const { application, window, field, conversation } = await talkToPi((_, index) =>
    index === 0 ? { text: 'Word after word '.repeat(500), pauseMs: 20 } : { text: 'The end.' },
  );
  const say = async (text: string) => {
    await field.fill(text);
    await window.keyboard.press('Enter');
  };
  await say('Tell me');
  // The capital W comes a second time only where the repetition begins anew, so this text shows
  // that the answer has started and is not complete.
  await conversation.getByText('Word after word Word').waitFor();
  const waiting = Array.from({ length: 25 }, (_, index) => `Prompt ${index + 1}.`);
  application.kill('SIGSTOP'); // so that all are on their way when the first comes back
  for (const prompt of waiting) await say(prompt);
  application.kill('SIGCONT');
  await field.getByText(waiting.at(-1)!).waitFor();
  // Of 25 prompts, slice(20) leaves Prompt 21. to Prompt 25.: twenty are waiting, and the five
  // that were too many are back in the field in their order.
  expect((await field.innerText()).split(/\n+/)).toEqual(waiting.slice(20));
  await window.getByRole('alert').getByText('Too many messages are waiting').waitFor();
  // The names are read before the first kill, since a process that has ended can't be asked for
  // its name any more.
  const named = application.processes().map((pid) => [nameOf(pid), pid] as const);
  const killed = [/^MarroVek agent/, /^pi$/].map((name) => named.find(([each]) => name.test(each))![1]);
  for (const pid of killed) process.kill(pid, 'SIGKILL');
  const resume = window.getByRole('button', { name: 'Continue' });
  await resume.waitFor();
  // Now the twenty that waited are in the field too, and they must stand before the five that were
  // already there.
  expect((await field.innerText()).split(/\n+/)).toEqual(waiting);
  await resume.click();
  await window.getByRole('button', { name: 'Send' }).click();
  await conversation.getByText('The end.').waitFor();
  // The half answer is still shown, and once only: going on must not ask for it or show it a
  // second time.
  expect(await conversation.getByText('Word after word').count()).toBe(1);
});

test('a prompt with which its agent has died is not lost, nor sent again', async () => {
  const { application, window, field, conversation, requests } = await talkToPi(() => ({ text: 'Here.' }));
  await field.fill('Are you there?');
  await field.press('Enter');
  await conversation.getByText('Here.').waitFor();
  // Looked up anew at each call, because the processes of the round before have been replaced by
  // then.
  const find = (name: RegExp) => application.processes().find((pid) => name.test(nameOf(pid)))!;
  // In the first round pi itself dies, in the second the process whose name begins with MarroVek
  // agent. What the person sees must be the same in both.
  for (const [dying, prompt] of [
    [/^pi$/, 'A long thought'],
    [/^MarroVek agent/, 'Another one'],
  ] as const) {
    process.kill(find(/^pi$/), 'SIGSTOP'); // so that it does not read what comes
    await field.fill(prompt);
    await field.press('Enter');
    await conversation.getByText(prompt).waitFor();
    // SIGKILL also ends a process that is stopped, so in the first round pi dies without having
    // read the prompt.
    process.kill(find(dying), 'SIGKILL');
    const resume = window.getByRole('button', { name: 'Continue' });
    await resume.waitFor();
    expect(await conversation.getByText('Pi is thinking').count()).toBe(0);
    await resume.click();
    await resume.waitFor({ state: 'detached' });
    // The prompt has to leave the conversation before the field is compared: it belongs in one of
    // the two places, not in both.
    await conversation.getByText(prompt).waitFor({ state: 'detached' });
    expect((await field.innerText()).trim()).toBe(prompt);
  }
  // The one request is that of the first question. Neither of the two later prompts may have led
  // to another, although the conversation was continued twice.
  expect(requests).toHaveLength(1);
});

test('a new conversation has what was written in one that has gone unsaid', async () => {
  const [home, project, folder] = [makeTestFolder(), makeTestFolder(), makeTestFolder()];
  installOpenCode(home);
  const { application, window, field } = await talkTo('OpenCode', home, project, folder);
  await field.fill('Half a thought');
  await window.getByRole('button', { name: 'Agents and terminals' }).click(); // as it was at the start
  await application.end();

  // The same three folders as before, so the new conversation can find the draft.
  const { field: next } = await talkTo('OpenCode', home, project, folder);
  await next.getByText('Half a thought').waitFor();
});

test('a conversation is there again after the next start, and goes on', async () => {
  const [home, project, folder] = [makeTestFolder(), makeTestFolder(), makeTestFolder()];
  installOpenCode(home);
  const first = await talkTo('OpenCode', home, project, folder);
  await first.field.fill('One');
  await first.field.press('Enter');
  // The prompt itself is the first match for this text, so nth(1) waits until it appears once
  // more.
  await first.conversation.getByText('One').nth(1).waitFor();
  await first.application.end();

  const environment = { HOME: home, SHELL: '/bin/bash' };
  // This start does without talkTo, and nothing is clicked before the conversation is looked for:
  // it must be open again by itself.
  const next = await startApplication({ folder, arguments: [project], environment });
  const window = await next.window();
  const conversation = window.getByRole('log', { name: 'Conversation' });
  await conversation.getByText('One').nth(1).waitFor();
  await window.getByRole('textbox', { name: /^Message/ }).fill('Two');
  await window.keyboard.press('Enter');
  await conversation.getByText('Two').nth(1).waitFor();
});

test('an open conversation and its draft outlive the browser', async () => {
  const [home, project, folder] = [makeTestFolder(), makeTestFolder(), makeTestFolder()];
  installOpenCode(home);
  const { application, window, field, conversation } = await talkTo('OpenCode', home, project, folder);
  await field.fill('One');
  await window.keyboard.press('Enter');
  await conversation.getByText('One').nth(1).waitFor();
  await field.fill('Half a thought');
  const kept = path.join(folder, 'data/*/browser/shared-items.json'); // by a process that goes on
  // The browser may be killed only when the draft is on disk. The list with one element also
  // demands that exactly one file matches the pattern.
  await expect
    .poll(() => globSync(kept).map((file) => readFileSync(file, 'utf8')))
    .toEqual([expect.stringContaining('Half a thought')]);
  // Splitting gives one piece more than there are matches, hence the minus one. The first load
  // counts as 1, and the load after the crash makes it 2.
  const loads = () => application.log().split('renderer finished loading').length - 1;
  await killBrowser(window);
  await expect.poll(loads).toBe(2);
  // The window from before belongs to the browser that was killed, so the new page is reached
  // through a new connection.
  const [next] = (await application.connect()).contexts().flatMap((context) => context.pages());
  await next!.getByRole('log', { name: 'Conversation' }).getByText('One').nth(1).waitFor();
  await next!
    .getByRole('textbox', { name: /^Message/ })
    .getByText('Half a thought')
    .waitFor();
});

test('a new conversation that has died begins again, also after a reload', async () => {
  const home = makeTestFolder();
  installOpenCode(home);
  const { application, window, field, conversation } = await talkTo('OpenCode', home, makeTestFolder());
  await conversation.waitFor();
  const host = application.processes().find((pid) => nameOf(pid).startsWith('MarroVek agent'));
  process.kill(host!, 'SIGKILL');
  await window.getByRole('button', { name: 'Continue' }).waitFor();
  await window.evaluate(() => location.reload());
  // Continue is not pressed here. Writing a message after the reload must be enough to get an
  // answer.
  await field.fill('One');
  await window.keyboard.press('Enter');
  await conversation.getByText('One').nth(1).waitFor();
});

test('what an agent has left running ends with its conversation', async () => {
  const home = makeTestFolder();
  // With setsid the sleep gets a session of its own, so a signal to the process group of the agent
  // would not reach it.
  installOpenCode(home, 'setsid sleep 4321 &');
  const { application, window, conversation } = await talkTo('OpenCode', home, makeTestFolder());
  await conversation.waitFor();
  const left = () => application.processes().filter((pid) => nameOf(pid) === 'sleep 4321');
  // Without this check the empty list at the end would prove nothing, as the sleep might not have
  // started.
  expect(left()).toHaveLength(1);
  await window.getByRole('button', { name: 'Close OpenCode' }).click();
  await expect.poll(left).toEqual([]);
});

test('what an agent forgets when it dies goes back to the draft', async () => {
  const home = makeTestFolder();
  installOpenCode(home);
  const { application, window, field, conversation } = await talkTo('OpenCode', home, makeTestFolder());
  const killAgentDuring = async (prompt: string) => {
    await field.fill(prompt);
    await window.keyboard.press('Enter');
    // The Stop button shows that the agent is at work on the prompt. Killed any earlier, it might
    // not have received it.
    await window.getByRole('button', { name: /^Stop/ }).waitFor();
    const agent = application.processes().find((pid) => nameOf(pid).includes('test-protocol-agent'));
    process.kill(agent!, 'SIGKILL');
    await window.getByRole('button', { name: 'Continue' }).waitFor();
  };
  const goOn = async (prompt: string) => {
    await window.getByRole('button', { name: 'Continue' }).click();
    await field.getByText(prompt).waitFor();
  };
  await killAgentDuring('wait for the wind');
  // After the first death nobody presses Continue: a new conversation is begun instead, and the
  // prompt must turn up in its field.
  await window.getByRole('button', { name: 'Conversation', exact: true }).click();
  await window.getByRole('menuitem', { name: 'New conversation' }).click();
  await field.getByText('wait for the wind').waitFor();

  await killAgentDuring('wait for the rain');
  await goOn('wait for the rain'); // it has kept nothing at all
  await window.getByRole('button', { name: 'New conversation' }).click();
  await conversation.getByText('wait for the rain').waitFor({ state: 'detached' });
  await field.fill('One');
  await window.keyboard.press('Enter');
  await conversation.getByText('One').nth(1).waitFor();

  // This time an answered message comes before the death. It must stay in the conversation, while
  // the unanswered prompt is found in the draft alone.
  await killAgentDuring('wait for the sun');
  await goOn('wait for the sun');
  await conversation.getByText('One').nth(1).waitFor();
  expect(await conversation.getByText('wait for the sun').count()).toBe(0);
});
