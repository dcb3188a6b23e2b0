/*
 * Follows events on their way into a conversation: folded into a checkpoint, with their paths
 * shortened, and with edits turned into evidence. Folding is tested by replaying whole lists,
 * since its result depends on what came before. The path rules of both systems are passed in, so
 * the tests give the same result on any platform.
 */
import { posix, win32 } from 'node:path';
import { describe, expect, test } from 'vitest';
import type { AgentEvent } from '#shared/agents/contract/agent-event.ts';
import { testEvent } from '#shared/agents/contract/test-events.ts';
import { foldAgentEventCheckpoint } from './event-checkpoint.ts';
import {
  normalizeAgentEventWorkspacePaths,
  normalizeAgentWorkspaceEventPath,
} from './event-workspace-paths.ts';
import { createAgentFileChangeEvidence } from './file-change-evidence.ts';

/**
 * Starts from an empty list and hands each result to the next step, as a live turn would.
 */
function fold(events: readonly AgentEvent[]): readonly AgentEvent[] {
  return events.reduce<readonly AgentEvent[]>(foldAgentEventCheckpoint, []);
}

describe('a checkpoint', () => {
  const words = (delta: string, itemId = 'a') => testEvent('assistant.delta', { delta }, { itemId });
  const tool = testEvent('tool.started', { tool: 'read' }, { itemId: 't' });

  test('joins what was streamed, and keeps apart what does not belong together', () => {
    // The last piece has the same item as the first, but a tool ran in between. Joining them would
    // put words before the tool that came after it.
    const events = fold([words('Hel'), words('lo'), words('x', 'b'), tool, words('!')]);
    expect(events.map(({ payload }) => payload)).toEqual([
      { delta: 'Hello' },
      { delta: 'x' },
      { tool: 'read' },
      { delta: '!' },
    ]);
  });

  test('holds each plan and summary once, at its first place', () => {
    const plan = (text: string, streaming = false) => testEvent('plan.updated', { text, streaming });
    // Unlike streamed words, a plan is joined across the tool between its parts.
    const events = fold([plan('1. read'), tool, plan('\n2. write', true)]);
    expect(events.map(({ type }) => type)).toEqual(['plan.updated', 'tool.started']);
    expect(events[0]?.payload).toMatchObject({ text: '1. read\n2. write', updateMode: 'replace' });
  });

  test('keeps the end of an output and the beginning of an answer', () => {
    const output = (delta: string) => testEvent('command.output.delta', { delta }, { itemId: 'c' });
    // Together 66,006 units, above the limit of 65,536, so the beginning gives way to the marker.
    const [command] = fold([output('x'.repeat(65_000)), output(`${'y'.repeat(1_000)}FAILED`)]);
    expect(command?.payload).toMatchObject({ truncated: true });
    expect(command).toHaveProperty(
      'payload.delta',
      expect.stringMatching(/^\n… earlier output truncated …\n.*FAILED$/s),
    );
    // The second piece brings the answer to 131,200, above 131,072, so it is cut there. The third
    // must leave no trace after the marker, or words would seem to follow on that do not.
    const [answer] = fold([words('x'.repeat(131_000)), words('y'.repeat(200)), words('late')]);
    expect(answer).toHaveProperty(
      'payload.delta',
      expect.stringMatching(/^x+y*\n… earlier output truncated …\n$/),
    );
  });

  test('of a very long turn keeps the start and the newest events', () => {
    // Of 601 events 512 stay: the start, the warning and the newest 510, which are t90 to t599.
    const tools = Array.from({ length: 600 }, (_, index) =>
      testEvent('tool.started', {}, { itemId: `t${index}`, sequence: index + 2 }),
    );
    const events = fold([testEvent('turn.started', { prompt: 'go' }), ...tools]);
    expect(events).toHaveLength(512);
    expect(events.slice(0, 2).map(({ type }) => type)).toEqual(['turn.started', 'provider.warning']);
    expect(events.at(-1)?.itemId).toBe('t599');
    // Once the limit is reached each further event cuts again, and the warning must be replaced
    // rather than added to.
    expect(events.filter(({ type }) => type === 'provider.warning')).toHaveLength(1);
  });
});

// A name such as "..cache" begins like a way out of the folder but lies within it. The folder
// itself has no path of its own and gives null.
test.each([
  [posix, '/ws', '/ws/src/a.md', 'src/a.md'],
  [posix, '/ws', '/ws/../ws/b', 'b'],
  [posix, '/ws', '..cache', '..cache'],
  [posix, '/ws', '/ws', null],
  [posix, '/ws', '../x', null],
  [posix, '/ws', 'https://x', null],
  [win32, 'C:\\ws', 'C:\\ws\\src\\a.md', 'src/a.md'],
  [win32, 'C:\\ws', 'D:\\a.md', null],
])('in %#: %s, the path %s is %s', (rules, root, path, expected) => {
  expect(normalizeAgentWorkspaceEventPath(root, path, rules)).toBe(expected);
});

test('a conversation names files by their place in the project, and outside ones by their name', () => {
  // In a replacement text "$&" stands for the match, so this file name would bring the full path
  // back if it were not inserted literally. The change with an empty path names no file and is
  // dropped with the outside one.
  const event = testEvent('tool.started', {
    path: '/etc/hosts',
    label: 'Read /etc/hosts and /ws/$&.md',
    input: { path: '/ws/$&.md', changes: [{ path: '' }, { path: '/tmp/x' }] },
  });
  expect(normalizeAgentEventWorkspacePaths(event, '/ws', posix).payload).toEqual({
    label: 'Read hosts and $&.md',
    input: { path: '$&.md', changes: [] },
  });
});

describe('evidence of edits', () => {
  test('shows the edits of a diff, one after the other, and counts them', () => {
    // The unchanged line "three" parts the two edits. The "---" and "+++" lines are not counted,
    // which leaves two additions and one deletion.
    const diff = '--- a\n+++ b\n@@ -1,3 +1,3 @@\n one\n-two\n+2\n three\n+four';
    expect(createAgentFileChangeEvidence([{ path: 'a.md', diff }, { path: ' ' }])).toEqual([
      {
        path: 'a.md',
        kind: 'update',
        additions: 2,
        deletions: 1,
        blocks: [{ removed: 'two', added: '2' }, { added: 'four' }],
        diff,
      },
    ]);
  });

  test('of a fragment names no lines, and of a repeated edit no counts', () => {
    // How often the edit was applied is unknown, so counts would be a guess, and the hunk header
    // stays without line numbers.
    const edit = {
      path: 'a',
      before: 'x',
      after: 'y',
      scope: 'fragment',
      unknownMultiplicity: true,
    } as const;
    const [evidence] = createAgentFileChangeEvidence([edit]);
    expect(evidence).toEqual({
      path: 'a',
      kind: 'update',
      blocks: [{ removed: 'x', added: 'y' }],
      diff: '@@\n-x\n+y',
    });
  });

  test('stays small and quick, whatever was written', () => {
    // The bound is on all entries together: 121 go in, 100 come out, and their JSON stays below
    // 40,000 units, some 400 for each.
    const lines = (word: string) => Array.from({ length: 9_000 }, (_, index) => word + index).join('\n');
    const entries = Array.from({ length: 120 }, () => ({ path: 'a', before: lines('x'), after: lines('y') }));
    const evidence = createAgentFileChangeEvidence([{ path: 'b', after: lines('z') }, ...entries]);
    expect(evidence).toHaveLength(100);
    expect(evidence.every(({ truncated }) => truncated)).toBe(true);
    expect(JSON.stringify(evidence).length).toBeLessThan(40_000);
  });
});
