/*
 * Runs the controls in a real browser, through roles, accessible names, focus and keys as a user
 * meets them. The loader tests swap in fake timers before they render and put the real ones back
 * in `finally`, so a failed expectation does not stop the clock for later tests. The last three
 * tests first call a function that changes how paste, undo or focus behaves, and then act on plain
 * fields.
 */
import { useState, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from '../../fixtures/render.tsx';
import { SILENCE } from '../../fixtures/silence.ts';
import '../styles/index.css';
import { IconButton } from './button.tsx';
import { DesktopSettingsSwitch, SegmentedControl } from './choice.tsx';
import { Field, Input, Select } from './field.tsx';
import { InlineLoading, PulseGridLoader } from './loading-indicator.tsx';
import { pasteWithoutZeros } from './paste-without-zeros.ts';
import {
  PULSE_GRID_ORBIT_FRAMES,
  PulseGridPresetContext,
  type PulseGridFrames,
} from './pulse-grid-sequence.ts';
import { stayInText } from './stay-in-text.ts';
import { undoOnlyWhereFocused } from './undo-where-focused.ts';

test('controls say what they are and what is wrong', async () => {
  const onChange = vi.fn<(checked: boolean) => void>();
  render(
    <>
      <Field label="Name" error="This name is taken.">
        <Input />
      </Field>
      <Field label="Theme" hint="For all windows.">
        <Select />
      </Field>
      <IconButton icon="+" label="Add" title="Add a file" />
      <DesktopSettingsSwitch label="Sounds" description="When work ends." checked onChange={onChange} />
      <InlineLoading label="Reading" />
    </>,
  );
  const name = page.getByRole('textbox', { name: 'Name' });
  await expect.element(name).toBeInvalid();
  await expect.element(name).toHaveAccessibleDescription('This name is taken.');
  await expect.element(page.getByRole('alert')).toHaveTextContent('This name is taken.');
  const theme = page.getByRole('combobox', { name: 'Theme' });
  await expect.element(theme).toHaveAccessibleDescription('For all windows.');
  // A hint describes its field just as an error does, but must not mark it as invalid.
  await expect.element(theme).toBeValid();
  // The `title` that is passed in replaces the tooltip made from the label, while the accessible
  // name stays 'Add'.
  await expect.element(page.getByRole('button', { name: 'Add' })).toHaveAttribute('title', 'Add a file');
  await expect.element(page.getByRole('status', { name: 'Reading' })).toBeVisible();

  const sounds = page.getByRole('checkbox', { name: 'Sounds' });
  await expect.element(sounds).toHaveAccessibleDescription('When work ends.');
  await sounds.click();
  // `checked` stays true here because nobody stores the new value; the click only reports the
  // wanted one, false, once.
  expect(onChange.mock.calls).toEqual([[false]]);
});

test('arrow keys choose a segment', async () => {
  // The control keeps no choice of its own, so something must hold the value, or 'Dark' would not
  // stay checked.
  function Chooser(): ReactNode {
    const [value, setValue] = useState<'light' | 'dark'>('light');
    const options = [
      { value: 'light', label: 'Light' },
      { value: 'dark', label: 'Dark' },
    ] as const;
    return <SegmentedControl label="Mode" value={value} options={options} onChange={setValue} />;
  }
  render(<Chooser />);
  // Tab lands on the checked radio, and the arrow moves to the next one of the same name and
  // selects it.
  await userEvent.keyboard('{Tab}{ArrowRight}');
  await expect.element(page.getByRole('radio', { name: 'Dark' })).toBeChecked();
  await expect.element(page.getByRole('radiogroup', { name: 'Mode' })).toBeVisible();
});

/**
 * First letters of the levels in document order, one for each point of the grid, so that a whole
 * frame compares as one string.
 */
const levels = () =>
  [...document.querySelectorAll<HTMLElement>('[data-level]')]
    .map(({ dataset }) => dataset['level']![0])
    .join('');

test('a loader plays the chosen animation', () => {
  vi.useFakeTimers();
  try {
    render(
      <PulseGridPresetContext value="grid-b">
        <PulseGridLoader />
      </PulseGridPresetContext>,
    );
    expect(levels()).toBe('bmbdmdmdm');
    // `flushSync` makes React write the new frame to the document before the levels are read.
    flushSync(() => vi.advanceTimersByTime(3 * 110));
    expect(levels()).toBe('dmdmmdbdm');
    // Three and nine steps make twelve, 1320 ms in all, after which the first pattern is back.
    flushSync(() => vi.advanceTimersByTime(9 * 110));
    expect(levels()).toBe('bmbdmdmdm'); // it has begun again
  } finally {
    vi.useRealTimers();
  }
});

test('a loader plays its own frames, and starts again only with other ones', () => {
  vi.useFakeTimers();
  const shown = () => document.querySelector<HTMLElement>('[data-marro-loader]')!.dataset['pulseGridFrame'];
  const loader = (frames: PulseGridFrames) => <PulseGridLoader frames={frames} frameDurationMs={100} />;
  try {
    const draw = render(
      loader([[4, { point: 4, brightness: 0.3 }, { point: 0, brightness: 0.5 }], [1], [2]]),
    );
    // Point 4 is named twice and keeps its b despite the 0.3; point 0 at 0.5 gives m, and the
    // other seven stay d.
    expect(levels()).toBe('mdddbdddd');
    // 150 ms is halfway through frame 1, so a restart caused by the equal frames would show as 0.
    vi.advanceTimersByTime(150);
    draw(loader([[4, { point: 4, brightness: 0.3 }, { point: 0, brightness: 0.5 }], [1], [2]])); // new, but equal
    expect(shown()).toBe('1');
    // At 200 ms the old frames would be due to move on to 2, so the 0 below means a new start.
    vi.advanceTimersByTime(50);
    draw(loader(PULSE_GRID_ORBIT_FRAMES));
    expect(shown()).toBe('0');
  } finally {
    vi.useRealTimers();
  }
});

test('what is pasted leaves its zero characters behind, which would make a file unreadable', async () => {
  pasteWithoutZeros();
  render(<Input aria-label="Name" />);
  const name = page.getByRole('textbox', { name: 'Name' });
  await userEvent.click(name);
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', 'be\0ans\0');
  // The browser inserts nothing for an event sent by script, so the text can only come from the
  // paste handler.
  const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
  name.element().dispatchEvent(paste);
  await expect.element(name).toHaveValue('beans');
});

test('undo takes no words out of a field that has lost the focus', async () => {
  undoOnlyWhereFocused();
  render(
    <>
      <Input aria-label="Name" />
      <IconButton icon="+" label="Add" />
    </>,
  );
  const name = page.getByRole('textbox', { name: 'Name' });
  await userEvent.click(name);
  await userEvent.keyboard('beans');
  // The click takes the focus to the button, so the first undo is pressed outside the field and
  // must leave 'beans' alone.
  await userEvent.click(page.getByRole('button', { name: 'Add' }));
  await userEvent.keyboard('{Control>}z{/Control}');
  expect(name.element()).toHaveValue('beans');
  await userEvent.click(name);
  await userEvent.keyboard('{Control>}z{/Control}');
  expect(name.element()).toHaveValue('');
});

test('whoever stops a recording while writing writes on', async () => {
  stayInText();
  // The sound loops so that it cannot end by itself, and a pause can only come from a press.
  render(
    <>
      <textarea />
      <audio controls loop src={SILENCE} data-testid="player">
        <track kind="captions" />
      </audio>
    </>,
  );
  const text = page.getByRole('textbox');
  const player = page.getByTestId('player');
  const isPaused = () => (player.element() as HTMLAudioElement).paused;
  // The position falls on the play button of the browser's own controls, which have no elements a
  // test could look up.
  const press = () => player.click({ position: { x: 25, y: 26 } });
  // Typing first gives the text the focus, and so a place to return to.
  await userEvent.type(text, 'He said');
  await press();
  await expect.poll(isPaused).toBe(false);
  // Using the player without stopping it must leave the focus there; only the pause that follows
  // hands it back.
  await player.click({ position: { x: 150, y: 26 }, delay: 100 }); // looks for another place
  await expect.poll(isPaused).toBe(false);
  await expect.element(player).toHaveFocus();
  await press();
  await expect.element(text).toHaveFocus();
  // These keys go to whatever has the focus, so they also show that the caret is still behind
  // 'said'.
  await userEvent.keyboard(' that');
  await expect.element(text).toHaveValue('He said that');
});
