import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { AgentQuestionPrompt } from '#shared/agents/contract/display.ts';
import { render } from '#ui/fixtures/render.tsx';
import { AgentQuestionDock } from './question-dock.tsx';

const FIELD: AgentQuestionPrompt = { header: '', question: '', multiple: false, custom: true, options: [] };

test('a form is sent when all that it needs is there and right, with what it had already', async () => {
  const onResolve = vi.fn<(answers: unknown) => void>();
  const size = { ...FIELD, header: 'Size', custom: false, options: [{ label: 'Small', description: '' }] };
  const questions: readonly AgentQuestionPrompt[] = [
    { ...size, given: ['Small'] },
    { ...FIELD, header: 'Count', input: { type: 'number', min: 1, max: 9 } },
    { ...FIELD, header: 'Note', optional: true },
  ];
  const request = { requestId: 'r', turnId: 't', isAnswered: false, reason: 'shop: Well?', questions };
  render(<AgentQuestionDock request={request} queueLength={1} onResolve={onResolve} />);
  const send = page.getByRole('button', { name: 'Continue' });
  await expect.element(send).toBeDisabled();
  const count = page.getByLabelText('Count', { exact: true });
  await count.fill('12');
  await send.click();
  expect(onResolve).not.toHaveBeenCalled();
  await count.fill('3');
  await userEvent.keyboard('{Enter}');
  expect(onResolve.mock.calls).toEqual([[[['Small'], ['3'], []]]]);
});
