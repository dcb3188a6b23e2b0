import { expect, test } from 'vitest';
import type { AgentActivity } from '#shared/agents/contract/display.ts';
import { describeActivity, pathOfSearchResult } from './activity-view.ts';

test.each([
  ['src/total.ts:12: const sum = 0;', 'src/total.ts'],
  ['src/total.ts', 'src/total.ts'],
  ['docs/my plan.md:3:beans', 'docs/my plan.md'],
  ['Makefile:1:all:', 'Makefile'],
  ['Found 3 matches', null],
  ['https://example.org/a.md', null],
  ['docs/', null],
])('the line %j is about the file %j', (line, path) => {
  expect(pathOfSearchResult(line)).toBe(path);
});

test.each([
  ["/bin/bash -lc 'grep -rn beans docs'", 'grep -rn beans docs', 'search'],
  [String.raw`bash -c 'echo '\''a b'\'''`, "echo 'a b'", 'command'],
  ["bash -c 'echo 1' && rm -r 'docs'", "bash -c 'echo 1' && rm -r 'docs'", 'command'],
])('%j is shown as %j', (command, shown, glyph) => {
  const activity = { kind: 'command', command, label: '' } as AgentActivity;
  expect(describeActivity(activity)).toMatchObject({ command: shown, glyph });
});
