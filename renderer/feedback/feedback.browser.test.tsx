/*
 * Takes the feedback feature through a real browser, from its navigation entry to a mocked submit
 * function. The mock fails once, then holds its answer back, then succeeds, which leads the draft
 * through error, sending and sent. In between the dialog is closed and reopened to see what the
 * draft still holds.
 */
import type { ReactNode } from 'react';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { FeedbackSubmission } from '#shared/feedback/feedback-submission.ts';
import { render } from '#ui/fixtures/render.tsx';
import '#ui/kit/styles/index.css';
import type { WindowContext } from '../window/window-feature.ts';
import { useFeedback } from './use-feedback.tsx';

/**
 * Wider than the downscaling allows, so the picture that arrives must differ in size from the one
 * chosen.
 */
async function takePicture(): Promise<File> {
  const canvas = new OffscreenCanvas(2_400, 1_200);
  canvas.getContext('2d')!.fillRect(0, 0, 9, 9);
  return new File([await canvas.convertToBlob()], 'screen.png', { type: 'image/png' });
}

test('what somebody writes stays until it is sent once, and they see the picture that goes along', async () => {
  // Stays open until the test resolves it, which leaves time to click and type while a message is
  // on its way.
  const slow = Promise.withResolvers<{ readonly ok: true }>();
  const submitFeedback = vi
    .fn<(submission: FeedbackSubmission) => Promise<{ readonly ok: true }>>()
    .mockRejectedValueOnce(new Error('The feedback service is unavailable.'))
    .mockReturnValueOnce(slow.promise)
    .mockResolvedValue({ ok: true });
  const context = { desktop: { services: ['feedback'], submitFeedback } } as unknown as WindowContext;
  // Calls the hook outside the dialog, as a window does, so the draft survives while the dialog is
  // unmounted.
  function Window(): ReactNode {
    const { navigation, dialogs } = useFeedback(context)!;
    return (
      <>
        <button type="button" onClick={navigation![0]!.onOpen}>
          Open
        </button>
        {dialogs}
      </>
    );
  }
  render(<Window />);
  const open = page.getByRole('button', { name: 'Open' });
  const message = page.getByRole('textbox', { name: 'What would you like to tell us?' });
  const send = page.getByRole('button', { name: 'Send', exact: true });
  await open.click();
  await message.fill('More plants!');
  await userEvent.upload(page.getByLabelText('Screenshot (optional)'), await takePicture());
  await expect.element(page.getByRole('img', { name: 'Screenshot (optional)' })).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(message).not.toBeInTheDocument();

  await open.click();
  await expect.element(message).toHaveValue('More plants!');
  await send.click();
  await expect.element(page.getByRole('alert')).toBeVisible();
  expect(submitFeedback).not.toHaveBeenCalled(); // nobody could answer
  await page.getByLabelText('Your email address').fill('ada@example.org');
  await send.click();
  await expect.poll(() => submitFeedback.mock.calls.length).toBe(1);
  // The first click retries after the failure. The second finds the same draft already on its way
  // and sends nothing.
  await userEvent.dblClick(send);
  // This makes a new draft while the old one is being sent. The thanks still appear for the old
  // one, but closing the dialog then keeps the newer text.
  await message.fill('More plants! And bees.');
  slow.resolve({ ok: true });
  const thanks = page.getByText('Thank you. Your message has been sent.');
  await expect.element(thanks).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await open.click();
  await expect.element(message).toHaveValue('More plants! And bees.');
  await send.click();
  await expect.element(thanks).toBeVisible();
  const messages = submitFeedback.mock.calls.map(([submission]) => submission.message);
  // The rejected call, the slow one and the one with the added text; the double click accounts for
  // just one of them.
  expect(messages).toEqual(['More plants!', 'More plants!', 'More plants! And bees.']);
  const { screenshot, ...texts } = submitFeedback.mock.calls[1]![0];
  expect(texts).toEqual({ message: 'More plants!', email: 'ada@example.org', locale: 'en' });
  const picture = await createImageBitmap(new Blob([screenshot!.bytes], { type: screenshot!.mimeType }));
  // The scale is 1920 / 2400 = 0.8, and 1200 * 0.8 = 960.
  expect([picture.width, picture.height]).toEqual([1_920, 960]);

  await userEvent.keyboard('{Escape}');
  await open.click();
  // Nothing was written after this send, so closing the dialog emptied the draft.
  await expect.element(message).toHaveValue('');
});
