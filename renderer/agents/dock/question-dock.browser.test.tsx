/*
 * Fills in a dock that has a choice, a plain field and a masked field, and follows what reaches
 * its two callbacks, the running text and the final answers.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { AgentQuestionPrompt } from '#shared/agents/contract/display.ts';
import { render } from '#ui/fixtures/render.tsx';
import { AgentQuestionDock } from './question-dock.tsx';

/**
 * A base for the questions below, which override what they need.
 */
const FIELD: AgentQuestionPrompt = { header: '', question: '', multiple: false, custom: true, options: [] };

test('answers are sent when each question has one', async () => {
  const onResolve = vi.fn<(answers: unknown) => void>();
  const onWrite = vi.fn<(text: string) => void>();
  const size = { ...FIELD, header: 'Size', custom: false, options: [{ label: 'Small', description: '' }] };
  const secret: AgentQuestionPrompt = { ...FIELD, header: 'Password', masked: true };
  const questions: readonly AgentQuestionPrompt[] = [size, { ...FIELD, header: 'Count' }, secret];
  const request = { requestId: 'r', turnId: 't', isAnswered: false, questions };
  render(<AgentQuestionDock request={request} queueLength={1} onWrite={onWrite} onResolve={onResolve} />);
  const send = page.getByRole('button', { name: 'Continue' });
  await expect.element(send).toBeDisabled();
  await page.getByLabelText('Count', { exact: true }).fill('3');
  await page.getByLabelText('Password').fill('rose');
  // The password was typed last, yet the reported text is still the count alone.
  expect(onWrite).toHaveBeenLastCalledWith('3');
  // The size has no choice yet, so one row is still empty.
  await expect.element(send).toBeDisabled();
  await page.getByLabelText('Small').click();
  // Enter in a text field submits the form through its submit button, although that button stands
  // outside the form element.
  await page.getByLabelText('Count', { exact: true }).click();
  await userEvent.keyboard('{Enter}');
  // One call with a row for each question, in their order. The masked answer is part of it.
  expect(onResolve.mock.calls).toEqual([[[['Small'], ['3'], ['rose']]]]);
});
