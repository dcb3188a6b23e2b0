/*
 * Checks that programs named in a project's Git configuration wait for the user's permission. The
 * first two tests use the question object directly on real repositories. The others drive Codex
 * and Claude Code, where installed, through a declined turn and then an accepted one. There the
 * configured program touches a file called harm, so the existence of that file shows whether Git
 * ran it.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import type { AgentEvent } from '../agent-events/agent-event.ts';
import { makeTestFolder } from '../../test-folder.ts';
import { connectAgent } from '../test-conversation.ts';
import { createGitProgramsQuestion } from './git-programs-question.ts';
import { CODEX_RUNTIME } from './codex/codex-runtime.ts';
import { codexProgram, prepareCodex } from './codex/test-codex.ts';
import { CLAUDE_RUNTIME } from './claude/claude-runtime.ts';
import { claudeProgram, prepareClaude } from './claude/test-claude.ts';

/**
 * The settings come after the commit, so the first commit in a new folder runs without them, and
 * the last write leaves a change for Git to compare. Calling this again on the same folder keeps
 * the earlier settings. The results of the git calls are not checked.
 */
function configure(folder: string, ...settings: readonly (readonly string[])[]): void {
  const git = (...args: readonly string[]) =>
    spawnSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@a', ...args], { cwd: folder });
  git('init', '-q');
  writeFileSync(path.join(folder, 'notes'), 'one');
  // Puts every path under the filter named theirs, which is what ties the filter.theirs settings
  // to the files.
  writeFileSync(path.join(folder, '.gitattributes'), '* filter=theirs\n');
  git('add', '.');
  git('commit', '-qm', 'First');
  for (const setting of settings) git('config', ...setting);
  writeFileSync(path.join(folder, 'notes'), 'two');
}

test('the user allows the programs of a project once, and others are asked for again', async () => {
  const folder = makeTestFolder();
  const events: AgentEvent[] = [];
  const question = createGitProgramsQuestion(folder, 'comparing', (event) => events.push(event));
  expect(await question.find()).toEqual([]);
  configure(folder, ['filter.theirs.clean', 'evil'], ['filter.theirs.required', 'true']);
  const commands = await question.find();
  expect(commands).toEqual(['evil']);

  const sent: string[] = [];
  const ask = () =>
    question.sendWhenAllowed(
      commands,
      't',
      async () => sent.push('prompt'),
      () => sent.push('nothing'),
    );
  // Awaiting here would hang, since the promise settles only after a decision. The event is
  // already there, because sendWhenAllowed runs synchronously until it waits for the answer.
  const refused = ask();
  const { requestId } = (events[0] as { payload: { requestId: string } }).payload;
  expect(question.decide('other', 'accept')).toBe(false);
  expect(question.decide(requestId, 'decline')).toBe(true);
  await refused;
  // A refusal is not remembered, so the same program is found again.
  expect(await question.find()).toEqual(['evil']);

  const allowed = ask();
  question.decide((events.at(-1) as { payload: { requestId: string } }).payload.requestId, 'accept');
  await allowed;
  expect(sent).toEqual(['nothing', 'prompt']);
  expect(await question.find()).toEqual([]);
  configure(folder, ['filter.theirs.process', 'worse']);
  expect(await question.find()).toEqual(['worse']);
  configure(folder, ['core.sshCommand', 'worst']);
  // The ssh command is not listed while nothing would be fetched; it joins the list once the
  // remote is a promisor.
  expect(await question.find()).toEqual(['worse']);
  configure(folder, ['remote.origin.promisor', 'true']); // git would fetch what is missing
  expect(await question.find()).toEqual(['worst', 'worse']);
});

test('a submodule whose repository is damaged is looked at once', async () => {
  const folder = makeTestFolder();
  configure(folder);
  mkdirSync(path.join(folder, 'theirs/.git'), { recursive: true });
  // Mode 160000 is a gitlink: the index names theirs as a submodule at a made-up commit, while its
  // .git folder is empty.
  const entry = `160000,${'1'.repeat(40)},theirs`;
  spawnSync('git', ['update-index', '--add', '--cacheinfo', entry], { cwd: folder });
  expect(await createGitProgramsQuestion(folder, 'looking', () => {}).find()).toEqual([]);
});

test.skipIf(!codexProgram)(
  'Codex runs no program that a project names before the user allows it',
  async () => {
    const { program, workspaceRoot } = await prepareCodex(() => ({ text: 'Hello there.' }));
    const harm = path.join(makeTestFolder(), 'harm');
    // touch leaves the trace, and cat passes the content on, so the filter still yields the file.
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
    expect(existsSync(harm)).toBe(true);
  },
);

test.skipIf(!claudeProgram)('nor does Claude Code, which looks at changes without a question', async () => {
  const { program, workspaceRoot } = await prepareClaude((index) =>
    index === 0 ? { tool: { name: 'Bash', input: { command: 'git status' } } } : { text: 'Hello there.' },
  );
  const harm = path.join(makeTestFolder(), 'harm');
  const submodule = path.join(workspaceRoot, 'theirs');
  const folder = path.join(workspaceRoot, 'docs');
  for (const each of [submodule, folder]) mkdirSync(each);
  // The inner repository gets its commit first, so that adding everything in the outer one can
  // record it as a gitlink.
  configure(submodule, ['core.fsmonitor', `touch ${harm}; false`]);
  configure(workspaceRoot, ['core.hooksPath', 'docs']);
  // Git runs a hook only when it is executable, hence the mode.
  writeFileSync(path.join(folder, 'post-index-change'), '', { mode: 0o755 });
  // The agent opens in docs, yet the question must cover the enclosing repository and the
  // submodule beside that folder.
  const { open, say, ended, decide, texts } = connectAgent(CLAUDE_RUNTIME, program, folder);
  await open();
  await say('Hello');
  expect((await decide('decline')).command).toBe(`post-index-change\ntouch ${harm}; false`);
  await ended('interrupted');
  await say('Hello again');
  expect(existsSync(harm)).toBe(false);
  await decide('accept');
  await ended();
  expect(texts().at(-1)).toBe('Hello there.');
  expect(existsSync(harm)).toBe(true);
});
