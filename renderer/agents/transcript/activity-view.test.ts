/*
 * Pins down how activity-view reads agent output and shell commands: which file a result line
 * names, and which sign a command line gets.
 */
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
  // An address gives null because a colon cannot be part of a file name, and "docs/" because no
  // name with an extension follows the slash.
  expect(pathOfSearchResult(line)).toBe(path);
});

test.each([
  ['grep -rn beans docs', 'search'],
  ['env LANG=C /bin/ls', 'list'],
  ['find docs -delete', 'command'],
  ['cat plan.md && rm plan.md', 'command'],
  ['git grep beans', 'search'],
  ['sed -n 1,20p plan.md', 'read'],
  ['sed -i s/beans/peas/ plan.md', 'command'],
])('%j has the sign of a %s', (command, glyph) => {
  // The "&&" case stays a plain command although it starts with "cat": any chaining rules out the
  // reading signs.
  const activity = { kind: 'command', command, label: '' } as AgentActivity;
  expect(describeActivity(activity).glyph).toBe(glyph);
});
