/*
 * Drives OptionPicker in a real browser through opening, searching and choosing, and checks that
 * the id reaches the caller once.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from '#ui/fixtures/render.tsx';
import '#ui/kit/styles/index.css';
import { OptionPicker } from './option-picker.tsx';

test('one of many models is found by a word, with the keyboard alone', async () => {
  const onChoose = vi.fn();
  // Forty options are more than the picker shows without a search field.
  const options = Array.from({ length: 40 }, (_, index) => ({
    id: `rose/${index}`,
    name: `Rose ${index}`,
    group: index < 20 ? 'Garden' : 'Meadow',
  }));
  render(
    <OptionPicker label="Model" value="rose/1" options={options} disabled={false} onChoose={onChoose} />,
  );
  await page.getByRole('button', { name: 'Model: Rose 1' }).click();
  await expect.element(page.getByRole('menuitemradio', { name: 'Rose 1', exact: true })).toBeChecked();
  // Rose 9 and Rose 19 are in Garden. In Meadow both Rose 29 and Rose 39 hold a 9, and Enter takes
  // the first.
  await userEvent.keyboard('meadow 9{Enter}');
  expect(onChoose).toHaveBeenCalledExactlyOnceWith('rose/29');
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument();
});
