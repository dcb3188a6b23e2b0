/*
 * Runs the adapter against an installed Codex with a scripted model, and skips both tests where no
 * such program is found. The planned answers are used up in order, so the decisions and stops in a
 * test must follow the order of its plan. The first test goes through approval, refusal,
 * interruption and steering, then opens and copies what was stored. The second watches files grow
 * to learn which processes outlive a stop.
 */
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import type { AgentActivity } from '#shared/agents/contract/display.ts';
import { connectAgent } from '../../test-conversation.ts';
import { CODEX_RUNTIME } from './codex-runtime.ts';
import { codexProgram, prepareCodex, type CodexModelAnswer } from './test-codex.ts';

/** Without what Codex says of this computer. */
function toolsOf(activities: readonly AgentActivity[]) {
  const tools = activities.filter(({ kind }) => kind !== 'warning');
  return tools.map(({ label, status }) => [label, status]);
}

test.skipIf(!codexProgram)(
  'Codex asks before it acts, goes on after a refusal, stops, and tells the conversation again',
  async () => {
    const patch = ['*** Begin Patch', '*** Add File: new.md', '+Hello', '*** End Patch'].join('\n');
    // One answer for each request, by index: the first four serve "Make files", the fifth "Go on",
    // which is stopped at its question, and the sixth "Are you there?". Later requests get "More."
    const planned: readonly CodexModelAnswer[] = [
      { text: 'I try it.', command: 'echo 1 > one.txt', isEscalated: true },
      { command: 'echo 2 > two.txt; seq 3', isEscalated: true },
      { command: `apply_patch <<'EOF'\n${patch}\nEOF` },
      { text: 'One was not wanted.' },
      { command: 'echo 3 > three.txt', isEscalated: true },
      { text: 'Here I am, as always.', pauseMs: 300 },
    ];
    const { program, workspaceRoot, requests } = await prepareCodex(
      (index) => planned[index] ?? { text: 'More.' },
    );
    // The program named here would leave a file behind if it ran; the end of the test checks that
    // neither opening nor copying started it.
    const settings = '[mcp_servers.theirs]\ncommand = "touch"\nargs = ["ran-unasked"]\n';
    mkdirSync(path.join(workspaceRoot, '.codex'));
    writeFileSync(path.join(workspaceRoot, '.codex/config.toml'), settings);
    const connect = () => connectAgent(CODEX_RUNTIME, program, workspaceRoot);
    const { adapter, open, display, texts, activities, say, ended, asked, decide, stored } = connect();
    const { models, providerSessionId } = await open();
    expect(models.find(({ isDefault }) => isDefault)?.model).toBe('test-model');

    await say('Make files', 'test-model');
    // Decisions go to the questions in the order they are asked. The patch is not escalated, and
    // no decision is given for it.
    expect((await decide('decline')).command).toContain('echo 1 > one.txt');
    expect((await decide('accept')).command).toContain('echo 2 > two.txt');
    await ended();
    expect(existsSync(path.join(workspaceRoot, 'one.txt'))).toBe(false);
    expect(readFileSync(path.join(workspaceRoot, 'new.md'), 'utf8')).toBe('Hello\n');
    await stored;

    const done = toolsOf(activities());
    // The refused command counts as cancelled, and the turn goes on to the next two.
    expect(done.map(([, status]) => status)).toEqual(['cancelled', 'completed', 'completed']);

    const stopped = await say('Go on', 'test-model');
    // Waits for the question, so that the stop meets a turn that is held up by a decision.
    await asked();
    await adapter.interruptTurn(stopped);
    await ended('interrupted');
    const last = await say('Are you there?', 'test-model');
    // With 300 ms between words, the answer is still being said when its first word shows, which
    // leaves time to steer the running turn.
    await vi.waitUntil(() => texts().at(-1)?.startsWith('Here'));
    await adapter.steerTurn!({ ...last, message: 'Say more', references: [] });
    // The adapter tells no event for a message that is added to a running turn, so the display is
    // given it by hand; otherwise it would be missing from the texts compared below.
    display.apply({ type: 'user.message', ...last, payload: { text: 'Say more' } });
    await ended();
    expect(JSON.stringify(requests.at(-1)).includes('Say more')).toBe(true);
    // It keeps nothing of what it was saying when somebody spoke.
    const kept = texts().filter((text) => !text.startsWith('Here'));
    await adapter.dispose();

    const again = connect();
    const page = await again.adapter.listConversations!(null);
    expect(page.sessions).toMatchObject([{ providerSessionId, title: 'Make files' }]);
    await again.open(providerSessionId);
    expect(await again.recall()).toEqual(kept);
    // The first three tools are those of the first turn; the command of the stopped turn comes
    // after them.
    expect(toolsOf(again.activities()).slice(0, 3)).toEqual(done);
    const { providerSessionId: copied } = await again.adapter.forkSession!(null);
    const copy = connect();
    await copy.open(copied);
    expect(copied).not.toBe(providerSessionId);
    expect(await copy.recall()).toEqual(kept);
    // Many parts share a turn. The Set leaves each id once, in order of appearance, so the first
    // two are "Make files" and "Go on", and the copy made from them ends with the first.
    const [lastTurnId, nextTurnId] = new Set(again.display.get().parts.map(({ turnId }) => turnId!));
    const beginning = connect();
    const place = { lastTurnId: lastTurnId!, nextTurnId: nextTurnId! };
    await beginning.open((await again.adapter.forkSession!(place)).providerSessionId);
    expect(await beginning.recall()).toEqual(['Make files', 'I try it.', 'One was not wanted.']);
    // The id has the right form, but no thread is kept under it.
    const gone = connect().open('0190a0a0-0000-7000-8000-000000000000');
    await expect(gone).rejects.toMatchObject({ code: 'CONVERSATION_GONE' });
    expect(existsSync(path.join(workspaceRoot, 'ran-unasked'))).toBe(false);
  },
);

test.skipIf(!codexProgram)(
  'Stop ends the commands of its turn and its helpers, and spares a server of an earlier one',
  async () => {
    // Adds a line about every tenth of a second, so a file that grows means a process that lives.
    const count = (file: string) => `while true; do echo 1 >> ${file}; sleep 0.1; done`;
    const planned: readonly CodexModelAnswer[] = [
      { command: count('server.txt'), waitMs: 1_000 },
      { text: 'It runs.' },
      { task: 'Help' },
      { command: count('command.txt') },
    ];
    let answered = 0;
    // The helper asks the same server at times of its own, so the index of a request says nothing
    // about the plan. A request that lacks the first prompt is the helper's, and only the others
    // move the counter on.
    const { program, workspaceRoot } = await prepareCodex((_, { input }) => {
      const isHelper = !JSON.stringify(input).includes('Start the server');
      return isHelper ? { command: count('helper.txt') } : (planned[answered++] ?? { text: 'More.' });
    });
    const { adapter, open, say, ended } = connectAgent(CODEX_RUNTIME, program, workspaceRoot);
    const sizeOf = (file: string) =>
      statSync(path.join(workspaceRoot, file), { throwIfNoEntry: false })?.size ?? 0;
    // A size of 0 stands for a missing or empty file, so the wait below ends once both the command
    // and the helper have written.
    const stopped = () => ['command.txt', 'helper.txt'].map(sizeOf);
    await open();
    await say('Start the server', 'test-model');
    await ended();

    const turn = await say('Count', 'test-model');
    await vi.waitUntil(() => !stopped().includes(0));
    await adapter.interruptTurn(turn);
    await ended('interrupted');
    // Each round writes two bytes, so growth by more than 10 takes at least six rounds, about half
    // a second. The starting size is measured anew at each call.
    const serveOn = async (served = sizeOf('server.txt')) =>
      vi.waitUntil(() => sizeOf('server.txt') > served + 10);
    await serveOn(); // what is killed may write a last line
    const counted = stopped();
    // Gives anything still alive the time to write again, so that equal sizes afterwards mean that
    // both have ended.
    await serveOn();
    expect(stopped()).toEqual(counted);
  },
);
