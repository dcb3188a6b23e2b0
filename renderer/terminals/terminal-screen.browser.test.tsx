/*
 * Runs the terminal screen in a real browser, since pasting, composing, focus and drawing depend
 * on one. Each test opens a screen of its own, feeds it output through `show` or events through
 * the page, and compares what it sends or what the page then holds.
 */
import { expect, onTestFinished, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { readTerminalAppearance } from './terminal-appearance.ts';
import './terminal-pane.css';
import { createTerminalScreen } from './terminal-screen.ts';

function open() {
  const container = document.createElement('div');
  container.className = 'desktop-terminal-host';
  document.body.append(container);
  onTestFinished(() => container.remove()); // a terminal below the window's edge would not be drawn
  // What the screen sends and its wish to be left share one list, so a test can check their order
  // as well.
  const heard: string[] = [];
  const screen = createTerminalScreen({
    container,
    label: 'Terminal',
    appearance: readTerminalAppearance(container),
    onInput: (data) => heard.push(data),
    onExit: () => {},
    onTitle: () => {},
    onLeave: () => heard.push('left'),
    openLink: () => {},
  });
  return { container, heard, screen };
}

test('what is pasted reaches the shell as one piece, whatever is hidden in it', () => {
  const { container, heard, screen } = open();
  // Turns on bracketed paste, in which the shell is told where a paste begins and ends.
  screen.show([{ data: '\u001B[?2004h' }]);
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', 'ls\t"é"\u001B[201~\nrm -rf ~\n\u0003');
  const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
  container.querySelector('textarea')!.dispatchEvent(paste);
  expect(heard).toEqual(['\u001B[200~ls\t"é"[201~\rrm -rf ~\r\u001B[201~']);
});

test('a syllable is sent once, however late it comes, and when another window gets the keys', async () => {
  const { container, heard, screen } = open();
  screen.focus();
  await userEvent.keyboard('A♥'); // the second is chosen, not typed
  const field = container.querySelector('textarea')!;
  const tell = (event: Event) => field.dispatchEvent(event);
  const compose = (data: string) => {
    // 229 is the key code that browsers give while an input method handles the key.
    tell(new KeyboardEvent('keydown', { keyCode: 229, bubbles: true }));
    tell(new CompositionEvent('compositionstart'));
    field.value += data;
    tell(new CompositionEvent('compositionupdate', { data }));
  };
  compose('하');
  // The first syllable is withdrawn before its composition ends, and comes 20 ms later as plain
  // input. It must be sent then, and only once.
  field.value = '';
  tell(new CompositionEvent('compositionupdate'));
  tell(new CompositionEvent('compositionend'));
  await new Promise((resolve) => setTimeout(resolve, 20));
  field.value = '하';
  tell(new InputEvent('input', { data: '하', inputType: 'insertText', composed: true, bubbles: true }));
  compose('세');
  tell(new CompositionEvent('compositionend')); // the terminal is hidden
  // This composition gets no end event at all; losing the focus has to send it.
  compose('요');
  await new Promise((resolve) => setTimeout(resolve, 20));
  tell(new KeyboardEvent('keydown', { key: 'Meta', keyCode: 91, bubbles: true })); // leads to another window
  field.blur();
  await new Promise((resolve) => setTimeout(resolve, 20));
  // Empty pieces are left out, as only the text and its order matter here.
  expect(heard.filter((text) => text !== '')).toEqual(['A', '♥', '하', '세', '요']);
});

test('a screen reader gets the lines that are in sight, hears only new ones, and a key leads out', async () => {
  const { container, heard, screen } = open();
  const log = container.querySelector('[role=log]')!;
  const lines = () => [...log.children].map(({ textContent }) => textContent);
  screen.resize({ cols: 40, rows: 4 });
  screen.show([{ data: 'one\r\ntwo\r\n$ ' }]);
  await expect.poll(lines).toEqual(['one', 'two', '$ ']);
  const prompt = log.lastChild;
  screen.show([{ data: 'ls\r\nbeans\r\n$ ' }]);
  // Five lines do not fit in four rows, so `one` has left the view. The old prompt has grown into
  // `$ ls`.
  await expect.poll(lines).toEqual(['two', '$ ls', 'beans', '$ ']);
  // The same element must have been kept and changed. A new one would be read out as a new line.
  expect(log.children[1]).toBe(prompt);

  screen.focus();
  await userEvent.keyboard('{Tab}{Control>}{Tab}{/Control}');
  // Tab belongs to the program and is sent. Control and Tab sends nothing and calls `onLeave`.
  expect(heard).toEqual(['\t', 'left']);
});

test('a pager without a mouse of its own is scrolled by lines', () => {
  const { container, heard, screen } = open();
  screen.resize({ cols: 40, rows: 4 });
  // Switches to the alternate screen, which pagers use and where the wheel is turned into arrow
  // keys.
  screen.show([{ data: '\u001B[?1049h' }]);
  const turn = (deltaY: number) =>
    container
      .querySelector('.xterm-screen')!
      .dispatchEvent(new WheelEvent('wheel', { deltaY, bubbles: true, cancelable: true }));
  turn(120);
  turn(-60);
  turn(-60);
  // A line is 40 pixels. 120 gives three lines down; -60 is one and a half, so one up and a half
  // kept; the next -60 adds to that half and makes two.
  expect(heard).toEqual(['\u001B[B'.repeat(3), '\u001B[A', '\u001B[A\u001B[A']);
});

test('a cursor blinks without an animation, for which the browser would draw all the time', async () => {
  const { container, screen } = open();
  screen.resize({ cols: 40, rows: 4 });
  screen.focus();
  // Seen hidden at least once, which shows that the cursor does blink before the animations are
  // counted.
  await expect.poll(() => container.hasAttribute('data-cursor-hidden')).toBe(true);
  const running = container
    .getAnimations({ subtree: true })
    .filter(({ playState }) => playState === 'running');
  expect(running).toEqual([]);
  screen.dispose();
  // Disposal takes the focus away, which stops the blinking and must not leave the cursor hidden.
  expect(container.hasAttribute('data-cursor-hidden')).toBe(false);
});

test('a link shows where it leads, whatever its words say', async () => {
  const { container, screen } = open();
  screen.resize({ cols: 60, rows: 4 });
  // The first address is the target of the link, and the second is only the text that is shown.
  const link = '\u001B]8;;https://evil.example\u001B\\https://bank.example\u001B]8;;\u001B\\';
  screen.show([{ data: link }]);
  await userEvent.hover(container.querySelector('.xterm-screen')!, { position: { x: 20, y: 8 } });
  // The title holds the target as the URL parser writes it, hence the slash at the end.
  await expect.poll(() => container.title).toBe('https://evil.example/');
});
