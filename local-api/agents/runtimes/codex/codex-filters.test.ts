/*
 * Checks that the filter programs a project configures for Git stay unused until the user has
 * allowed them. The first test drives the question object directly: it collects the events, takes
 * the request id from them and answers by that id. The second runs a real Codex on a prepared
 * workspace and looks for a file that the filter would leave behind. Both get their repository
 * from the same helper.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import type { AgentEvent } from '../../agent-events/agent-event.ts';
import { makeTestFolder } from '../../../test-folder.ts';
import { connectAgent } from '../../test-conversation.ts';
import { createFilterQuestion } from './codex-filters.ts';
import { CODEX_RUNTIME } from './codex-runtime.ts';
import { codexProgram, prepareCodex } from './test-codex.ts';

/**
 * Leaves a repository whose one commit differs from the working folder, so that Git has something
 * to compare. The attributes give every path the filter `theirs`.
 */
function configure(folder: string, ...settings: readonly (readonly string[])[]): void {
  const git = (...args: readonly string[]) =>
    spawnSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@a', ...args], { cwd: folder });
  // The name and address above are passed along because a commit fails on a machine where Git
  // knows no user.
  git('init', '-q');
  writeFileSync(path.join(folder, 'notes'), 'one');
  writeFileSync(path.join(folder, '.gitattributes'), '* filter=theirs\n');
  git('add', '.');
  git('commit', '-qm', 'First');
  // Set only after the commit, so that on a fresh folder adding the files runs no filter.
  for (const setting of settings) git('config', ...setting);
  writeFileSync(path.join(folder, 'notes'), 'two');
}

test('the user allows the programs of a project once, and others are asked for again', async () => {
  const folder = makeTestFolder();
  const events: AgentEvent[] = [];
  const question = createFilterQuestion(folder, (event) => events.push(event));
  expect(await question.find()).toEqual([]);
  configure(folder, ['filter.theirs.clean', 'evil'], ['filter.theirs.required', 'true']);
  const commands = await question.find();
  expect(commands).toEqual(['evil']);

  const refused = question.ask(commands, 't');
  const { requestId } = (events[0] as { payload: { requestId: string } }).payload;
  // A foreign id must leave the question open, or the decline below would find nothing to settle.
  expect(question.decide('other', 'accept')).toBe(false);
  expect(question.decide(requestId, 'decline')).toBe(true);
  expect(await refused).toBe(false);
  // A refusal is not remembered, so the same command is found again.
  expect(await question.find()).toEqual(['evil']);

  const allowed = question.ask(commands, 't');
  question.decide((events[1] as { payload: { requestId: string } }).payload.requestId, 'accept');
  expect(await allowed).toBe(true);
  expect(await question.find()).toEqual([]);
  configure(folder, ['filter.theirs.process', 'worse']);
  // The allowance covers the exact command `evil`, not the filter as such.
  expect(await question.find()).toEqual(['worse']);
});

test.skipIf(!codexProgram)(
  'Codex runs no program that a project names before the user allows it',
  async () => {
    const { program, workspaceRoot } = await prepareCodex(() => ({ text: 'Hello there.' }));
    const harm = path.join(makeTestFolder(), 'harm');
    // `touch` leaves the trace, and `cat` hands the content through, so that the filter still
    // works for Git.
    configure(workspaceRoot, ['filter.theirs.clean', `touch ${harm}; cat`]);
    const { open, say, ended, decide, texts } = connectAgent(CODEX_RUNTIME, program, workspaceRoot);
    await open();
    await say('Hello');
    expect((await decide('decline')).command).toContain(harm);
    await ended('interrupted');
    expect(existsSync(harm)).toBe(false);
    await say('Hello again');
    await decide('accept');
    await ended();
    expect(texts().at(-1)).toBe('Hello there.');
    // Without this, the check after the refusal would also pass if the filter could never run.
    expect(existsSync(harm)).toBe(true);
  },
);
