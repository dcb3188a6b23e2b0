/*
 * Runs prompts as an agent would return them through restorePrompt, with "/p" as the workspace,
 * and checks the words and the marked mentions.
 */
import { expect, test } from 'vitest';
import type { ToldPrompt } from '../agent-events/agent-event.ts';
import { restorePrompt } from './restore-prompt.ts';

const uuid = '0190a0a0-0000-7000-8000-000000000000';
const staged = `/home/me/.config/agent-runtime/attachments/12-${uuid}/${uuid}/data.csv`;
const link = { id: 'link', kind: 'attachment', displayName: 'plan.md' } as const;

// Each row holds a name, the agent's text, the text to show and the mentioned words; null leaves
// the mentions unchecked.
test.each([
  ['the path of a file', 'Read "/p/docs/plan.md", please', 'Read @docs/plan.md, please', ['@docs/plan.md']],
  ['that of an attachment', `Sum up "${staged}"`, 'Sum up @data.csv', ['@data.csv']],
  ['a file that went beside the words', 'See @docs/plan.md!', 'See @docs/plan.md!', ['@docs/plan.md']],
  ['no other words', 'Say "Hello" in "/etc/passwd"', 'Say "Hello" in "/etc/passwd"', []],
  [
    'not all of a long list',
    '"/p/a.md" '.repeat(40),
    `${'@a.md '.repeat(32)}${'"/p/a.md" '.repeat(8)}`,
    null,
  ],
])('a prompt that comes back mentions %s', (_, prompt, shown, mentions) => {
  // Only the "See" prompt brings its reference along, the others must find theirs in the text.
  const references = prompt.startsWith('See') ? [link] : [];
  const { payload } = restorePrompt({ type: 'turn.started', payload: { text: prompt, references } }, '/p');
  const { promptMentions = [] } = payload as ToldPrompt;
  expect(payload).toMatchObject({ text: shown });
  // Cutting the shown text at the offsets proves that they fit the new text, not the old.
  if (mentions) expect(promptMentions.map(({ start, end }) => shown.slice(start, end))).toEqual(mentions);
});
