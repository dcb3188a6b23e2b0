/*
 * Guards the branch switch dialog against keys meant for another place. The dialog opens, somebody
 * goes on typing with an Enter in the middle, and neither answer may be given.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from '#ui/fixtures/render.tsx';
import { BranchSwitchDialog } from './branch-switch-dialog.tsx';

test('whoever writes on without seeing the question commits nothing', async () => {
  const onAnswer = vi.fn();
  render(
    <BranchSwitchDialog
      branchName="main"
      changeCount={1}
      error={null}
      operation={null}
      onCancel={() => {}}
      onStashAndSwitch={onAnswer}
      onCommitAndSwitch={onAnswer}
    />,
  );
  await expect.element(page.getByRole('dialog')).toBeVisible();
  // Enter would press a button that had the focus, so this fails if one of the two answers takes
  // it on opening.
  await userEvent.keyboard('milk and{Enter}honey');
  expect(onAnswer).not.toHaveBeenCalled();
});
