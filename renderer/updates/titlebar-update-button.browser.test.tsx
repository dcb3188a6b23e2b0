/*
 * Checks in a browser that pressing the update button leaves the focus in the text field where the
 * user was typing.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { UpdateState } from '#shared/updates/update-state.ts';
import { render } from '#ui/fixtures/render.tsx';
import { TitlebarUpdateButton } from './titlebar-update-button.tsx';

test('whoever does not restart after all writes on where they were', async () => {
  const updateNow = vi.fn();
  const state = { status: 'downloaded', availableVersion: '1.5.0' } as UpdateState;
  render(
    <>
      <textarea />
      <TitlebarUpdateButton state={state} onUpdateNow={updateNow} />
    </>,
  );
  await userEvent.type(page.getByRole('textbox'), 'Beans');
  await userEvent.click(page.getByRole('button', { name: 'Restart' }));
  // These keys have no target and go to whatever holds the focus. Had the button taken it, the
  // field would still read “Beans”.
  await userEvent.keyboard(' and corn');
  expect(updateNow).toHaveBeenCalledOnce();
  await expect.element(page.getByRole('textbox')).toHaveValue('Beans and corn');
});
