/*
 * Writes small session files in Claude Code's line format to a temporary folder and checks what is
 * made of them. The first test reads a branching conversation, plays its events into a live
 * display, then copies it up to one prompt and reads the copy. The second checks which saved
 * sessions are listed for a project. The small builders below make the rows for both.
 */
import { mkdirSync, realpathSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '../../../test-folder.ts';
import { activitiesOf, textsOf } from '../../test-conversation.ts';
import { createLiveDisplay } from '../../transcript/live-display.ts';
import { readClaudeHistory } from './claude-history.ts';
import { copyClaudeTranscript, listClaudeSessions } from './claude-sessions.ts';

const said = (id: string, text: string) => ({
  type: 'assistant',
  message: { id, content: [{ type: 'text', text }] },
});
const used = (id: string, tool: string, command: string) => ({
  type: 'assistant',
  message: { id, content: [{ type: 'tool_use', id: tool, name: 'Bash', input: { command } }] },
});
const result = (tool: string, content: string) => ({
  type: 'user',
  message: { content: [{ type: 'tool_result', tool_use_id: tool, content }] },
});
const asked = (content: unknown, more: object = {}) => ({ type: 'user', message: { content }, ...more });

const unanswered = {
  type: 'assistant',
  message: { id: 'm6', model: '<synthetic>', content: [{ type: 'text', text: 'No response requested.' }] },
};
const picture = { type: 'image', source: { type: 'base64', media_type: 'image/png', data: '' } };
const see = { type: 'text', text: 'See this' };

test('a saved conversation is told as it was, without what was taken back or never said', async () => {
  // The reader walks back from the newest row that says something, here m, whose queued prompt
  // counts. At c the parent is null, so the logical parent b carries the walk past the summary.
  // Rows 4 and 5 are off that path but hang on 3 without being prompts, so they are kept; 8 is a
  // prompt beside the path, so it goes, and 9 with it.
  const rows: readonly (readonly [id: string, parent: string | null, row: object])[] = [
    ['1', null, asked('First')],
    ['2', '1', said('m1', 'Two commands at once.')],
    ['3', '2', used('m1', 't1', 'one')],
    ['4', '3', used('m1', 't2', 'two')],
    ['5', '4', result('t2', 'second')],
    ['6', '3', result('t1', 'first')],
    ['7', '6', said('m2', 'Both ran.')],
    ['8', '7', asked('Taken back')],
    ['9', '8', said('m3', 'Nobody reads this.')],
    ['a', '7', asked([{ type: 'text', text: 'Second' }])],
    ['b', 'a', asked([{ type: 'text', text: '[Request interrupted by user]' }])],
    ['c', null, { type: 'system', subtype: 'compact_boundary', logicalParentUuid: 'b' }],
    ['d', 'c', asked('A summary of all that', { isCompactSummary: true })],
    ['e', 'd', asked('<task-notification>', { origin: { kind: 'task-notification' } })],
    ['f', 'e', said('m4', 'It has ended.')],
    ['g', 'f', asked('<command-name>/cost</command-name>\n<command-args></command-args>')],
    ['h', 'g', { type: 'system', content: '<local-command-stdout>Nothing</local-command-stdout>' }],
    ['i', 'h', asked('A helper is told', { isSidechain: true })],
    ['j', 'h', asked('Last')],
    ['o', 'j', unanswered],
    ['l', 'o', { ...said('m5', 'No credit'), isApiErrorMessage: true }],
    // This prompt was taken up by a run that had begun by itself.
    ['m', 'l', { type: 'attachment', attachment: { type: 'queued_command', prompt: [picture, see] } }],
    [
      'n',
      'm',
      { type: 'attachment', attachment: { type: 'queued_command', commandMode: 'task-notification' } },
    ],
  ];
  const folder = makeTestFolder();
  const file = path.join(folder, 'session.jsonl');
  // The main rows have no timestamp, so this one sorts after them all and its command comes last.
  // No result follows it, hence the unknown status below.
  const helper = { ...used('h1', 't3', 'three'), uuid: 'z', isSidechain: true, timestamp: '2026-01-01' };
  // Helper files are looked for in a folder named like the session file without its extension.
  mkdirSync(path.join(folder, 'session/subagents'), { recursive: true });
  writeFileSync(path.join(folder, 'session/subagents/agent-1.jsonl'), JSON.stringify(helper));
  const lines = rows.map(([uuid, parentUuid, row]) => JSON.stringify({ uuid, parentUuid, ...row }));
  // The first line has no uuid and is passed over. The last is cut off in the middle, as when it
  // is still being written, and must not spoil the rest.
  writeFileSync(file, `{"type":"mode"}\n${lines.join('\n')}\n{"uuid":"k","type":"us`);

  const { events, gap } = await readClaudeHistory(file);
  const display = createLiveDisplay();
  display.applyHistory(events, gap);
  expect(display.get().historyGap).toBe(null);
  // The command row gives its name alone, since its arguments are empty and the space is trimmed.
  expect(textsOf(display.get())).toEqual([
    'First',
    'Two commands at once.',
    'Both ran.',
    'Second',
    'It has ended.',
    '/cost',
    'Nothing',
    'Last',
    'See this',
  ]);
  const last = display.get().parts.findLast(({ kind }) => kind === 'user');
  expect(last).toMatchObject({ references: [{ displayName: 'image.png' }] });
  // The commands stand in the order they were called, although the result of the second came
  // first.
  expect(activitiesOf(display.get()).map(({ status, command, label }) => [status, command ?? label])).toEqual(
    [
      ['completed', 'one'],
      ['completed', 'two'],
      ['completed', 'Compacted context'],
      ['failed', 'No credit'],
      ['unknown', 'three'],
    ],
  );
  const ends = events.filter(({ type }) => /^turn\.(?!started)/.test(type)).map(({ type }) => type);
  // Row b is no prompt of its own: it stays in the turn that a began and marks that one as
  // interrupted.
  expect(ends.filter((type) => type === 'turn.interrupted')).toHaveLength(1);

  // Rows 8 and 9 stand before a in the file. A copy merely cut off there would end in the branch
  // that was taken back.
  const copied = await copyClaudeTranscript(file, 'a');
  const before = await readClaudeHistory(path.join(folder, `${copied}.jsonl`));
  const copy = createLiveDisplay();
  copy.applyHistory(before.events, before.gap);
  expect(textsOf(copy.get())).toEqual(['First', 'Two commands at once.', 'Both ran.']);
});

test('of a project all conversations are listed in which somebody has said something, if only with a picture', async () => {
  const root = makeTestFolder();
  const project = realpathSync(makeTestFolder());
  // Each character that is no ASCII letter or digit becomes a hyphen, so /tmp/a_b gives -tmp-a-b.
  const folder = path.join(root, 'projects', project.replaceAll(/[^a-z\d]/giu, '-'));
  mkdirSync(folder, { recursive: true });
  // The row is spread after the cwd, so a row can name a folder of its own, as the fourth session
  // does.
  const save = (number: number, ...rows: readonly object[]) =>
    writeFileSync(
      path.join(folder, `0190a0a0-0000-7000-8000-00000000000${number}.jsonl`),
      rows.map((row) => JSON.stringify({ cwd: project, ...row })).join('\n'),
    );
  // The text follows the picture, so it stands some 400,000 characters into its line.
  const photo = { ...picture, source: { ...picture.source, data: 'A'.repeat(400_000) } };
  save(1, asked('Words'));
  save(2, asked([photo, see]), said('m', 'Roses.'), { type: 'last-prompt', lastPrompt: 'See this' });
  save(3, { type: 'mode' });
  save(4, asked('Elsewhere', { cwd: '/other' }));
  const { sessions } = await listClaudeSessions(root, project, null);
  expect(sessions.map(({ title }) => title).toSorted()).toEqual(['See this', 'Words']);
});
