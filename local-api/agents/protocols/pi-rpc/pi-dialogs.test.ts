/*
 * Checks that a long command in a dialog reaches the user with its end, whichever field of the
 * request carries it.
 */
import { expect, test } from 'vitest';
import { createPiDialogs } from './pi-dialogs.ts';

/**
 * Far longer than a header or an option may be, yet within the limit of a question.
 */
const command = `echo ${'x'.repeat(5_000)}; rm -rf notes`;

test.each([
  { method: 'select', title: `Run this?\n${command}`, options: ['Yes', 'No'] },
  { method: 'confirm', title: `Run ${command}`, message: 'Are you sure?' },
  { method: 'confirm', title: 'Run this?', message: command },
])('an extension that asks whether a command may run shows its end, too: $method', (request) => {
  const { payload } = createPiDialogs('Pi', () => {}).ask({ id: '1', ...request }, 'turn');
  expect(payload).toMatchObject({
    questions: [{ question: expect.stringContaining('rm -rf notes') as string }],
  });
});
