/*
 * Right-clicks different kinds of elements in a real browser and checks which commands the text
 * menu offers, then which one reaches `editText` and with what caret. That function is a mock, so
 * nothing is really cut or pasted: the tests see only the command and the state of the page when
 * it arrives. The table covers the choice of commands, and the last test covers the place of a
 * paste in a code editor.
 */
import { EditorView } from '@codemirror/view';
import { expect, test, vi } from 'vitest';
import { page, userEvent, type Locator } from 'vitest/browser';
import { render } from '#ui/fixtures/render.tsx';
import '#ui/kit/styles/index.css';
import { TextViewCodeEditor } from '#ui/viewers/text/text-view-code-editor.tsx';
import { TextMenu } from './text-menu.tsx';

test.each([
  ['<input value="word" />', 'Cut Copy Paste'],
  ['<input value="word" readonly />', 'Copy'],
  ['<input value="word" type="password" />', 'Paste'],
  ['<textarea></textarea>', 'Paste'],
  ['<input type="checkbox" />', ''],
  ['<div contenteditable="true">word</div>', 'Cut Copy Paste'],
  ['<div contenteditable="true" aria-readonly="true">word</div>', 'Copy'],
  ['<div class="xterm" style="width: max-content"><textarea>word</textarea></div>', 'Copy Paste'],
  ['<div class="xterm enable-mouse-events" style="width: max-content"><textarea>word</textarea></div>', ''],
  ['<output style="user-select: text">word</output>', 'Copy'],
  ['<button type="button" style="user-select: none">word</button>', ''],
])('the menu of %s offers "%s"', async (markup, offered) => {
  const editText = vi.fn();
  render(
    <>
      <TextMenu desktop={{ editText }} />
      <div data-testid="place" dangerouslySetInnerHTML={{ __html: markup }} />
    </>,
  );
  const place = page.getByTestId('place').element().firstElementChild as HTMLElement;
  // Selects the word where the element allows it, since Cut and Copy depend on a selection. The
  // empty textarea has nothing to select, so its row expects Paste alone.
  await userEvent.dblClick(place);
  await userEvent.click(place, { button: 'right' });
  const items = page.getByRole('menuitem').elements();
  expect(items.map((item) => item.querySelector('.desktop-menu-item-label')?.textContent).join(' ')).toBe(
    offered,
  );
  // Rows that expect an empty menu end here, as there is no item to click.
  if (items.length === 0) return;
  await userEvent.click(items[0]!);
  // The first label names the command: "Cut Copy Paste" must send `cut`.
  expect(editText).toHaveBeenCalledExactlyOnceWith({ command: offered.split(' ')[0]?.toLowerCase() });
  expect(page.getByRole('menu').elements()).toEqual([]);
});

test('text is pasted where the right click was, and not in place of what was selected before', async () => {
  const readPlace = () => EditorView.findFromDOM(document.querySelector('.cm-editor')!)!.state.selection.main;
  // Returns the caret at the moment the command arrives, which is where a paste would go.
  const editText = vi.fn(() => readPlace().from);
  render(
    <div style={{ height: 300, display: 'flex' }}>
      <TextMenu desktop={{ editText }} />
      <TextViewCodeEditor content={'bread\nmilk\ntea'} nodeName="list.txt" readOnly={false} />
    </div>,
  );
  const paste = async (place: Locator, position?: { x: number; y: number }) => {
    await userEvent.dblClick(page.getByText('milk'), { position: { x: 15, y: 8 } });
    // `bread` and its line break take offsets 0 to 5, so `milk` spans 6 to 10.
    expect(readPlace()).toMatchObject({ from: 6, to: 10 });
    await userEvent.click(place, { button: 'right', ...(position && { position }) });
    await userEvent.click(page.getByText('Paste'));
  };
  await paste(page.getByText('bread'));
  // The end of `bread`, just before its line break.
  expect(editText).toHaveLastReturnedWith(5);
  await paste(page.getByRole('textbox'), { x: 60, y: 200 });
  // The click below the last line gives the end of the text: 5 + 1 + 4 + 1 + 3 = 14.
  expect(editText).toHaveLastReturnedWith(14);
});
