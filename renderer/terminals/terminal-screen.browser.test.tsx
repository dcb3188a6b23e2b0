import { expect, test } from 'vitest';
import { readTerminalAppearance } from './terminal-appearance.ts';
import { createTerminalScreen } from './terminal-screen.ts';

test('what is pasted reaches the shell as one piece, whatever is hidden in it', () => {
  const container = document.createElement('div');
  document.body.append(container);
  const heard: string[] = [];
  const screen = createTerminalScreen({
    container,
    appearance: readTerminalAppearance(container),
    onInput: (data) => heard.push(data),
    onExit: () => {},
    onTitle: () => {},
    openLink: () => {},
  });
  screen.show([{ data: '\u001B[?2004h' }]);
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', 'ls\t"é"\u001B[201~\nrm -rf ~\n\u0003');
  const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
  container.querySelector('textarea')!.dispatchEvent(paste);
  expect(heard).toEqual(['\u001B[200~ls\t"é"[201~\rrm -rf ~\r\u001B[201~']);
});
