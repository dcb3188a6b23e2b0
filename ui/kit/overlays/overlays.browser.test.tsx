/*
 * Runs dialogs, menus and submenus in a real browser and checks where the focus goes, what closes
 * and what a click reaches. `TestDialog` and `TestMenu` are shared by several tests; the other
 * small components live inside the test that needs them. `render` returns a function that draws
 * something else in the same place, with which tests change props or take things away. Keys and
 * clicks go through the browser, except where a test dispatches an event itself to control exactly
 * where it lands. What happens with a delay is polled, the rest is checked at once.
 */
import { useRef, useState, type ReactNode } from 'react';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { Button } from '../controls/button.tsx';
import { SegmentedControl } from '../controls/choice.tsx';
import { Select } from '../controls/field.tsx';
import { stayInText } from '../controls/stay-in-text.ts';
import { render } from '../../fixtures/render.tsx';
import '../styles/index.css';
import { AnchoredMenu } from './anchored-menu.tsx';
import { ConfirmDialog } from './confirm-dialog.tsx';
import { DesktopDialog, DesktopDialogHeader, DesktopDialogSurface } from './desktop-dialog.tsx';
import { DesktopMenuItem } from './desktop-menu.tsx';
import { DesktopSubmenu } from './desktop-submenu.tsx';
import {
  acquireNativeSurfaceOcclusion,
  connectNativeSurfaces,
  type NativeSurfacePort,
} from './native-surfaces.ts';
import { ignoreSecondClickBelow } from './second-click.ts';
import { useNativeSurfaceInteractionLease, useNativeSurfacePaneEdge } from './use-native-surfaces.ts';

/**
 * A control that shows no text, such as an icon button, is told by its `aria-label`.
 */
const focused = () => document.activeElement?.textContent || document.activeElement?.ariaLabel;
/**
 * In these strings `{Tab}` is one press, while `{Shift>}` holds the key down until `{/Shift}`.
 */
const press = (keys: string) => userEvent.keyboard(keys);

interface TestDialogProps {
  readonly name: string;
  readonly onClose?: () => void;
  readonly children?: ReactNode;
}

/**
 * The tests count on this order: Close, the children, a disabled button that the Tab key must
 * skip, and last the button that gets the focus first.
 */
function TestDialog({ name, onClose, children }: TestDialogProps): ReactNode {
  return (
    <DesktopDialog onClose={onClose}>
      <DesktopDialogSurface ariaLabel={name}>
        <DesktopDialogHeader title={name} onClose={onClose} />
        {children}
        <Button disabled>Not now</Button>
        <Button data-desktop-dialog-initial-focus="true">Save {name}</Button>
      </DesktopDialogSurface>
    </DesktopDialog>
  );
}

/** A button whose menu holds three items, of which one opens a dialog. */
function TestMenu(): ReactNode {
  const anchorRef = useRef<HTMLSpanElement>(null);
  // The button toggles. If a press on it dismissed the menu and the click then toggled too, the
  // menu would open again.
  const [open, setOpen] = useState(false);
  const [dialog, setDialog] = useState(false);
  // Choosing Rename removes that item while the menu stays open, so the focus loses its place.
  const [renamed, setRenamed] = useState(false);
  return (
    <>
      <span ref={anchorRef}>
        <Button aria-haspopup="menu" aria-expanded={open} onClick={() => setOpen(!open)}>
          Actions
        </Button>
      </span>
      <Button>After</Button>
      <AnchoredMenu open={open} anchorRef={anchorRef} ariaLabel="Actions" onDismiss={() => setOpen(false)}>
        {!renamed && <DesktopMenuItem label="Rename" onClick={() => setRenamed(true)} />}
        <DesktopMenuItem label="Duplicate" disabled />
        <DesktopMenuItem
          label="Delete …"
          onClick={() => {
            // Both changes land in one render: the dialog appears as the menu goes, and the
            // focused item goes with it.
            setOpen(false);
            setDialog(true);
          }}
        />
      </AnchoredMenu>
      {dialog && <TestDialog name="Deletion" onClose={() => setDialog(false)} />}
    </>
  );
}

test('a dialog keeps the focus, and gives it back when it closes', async () => {
  function Stack(): ReactNode {
    // The number of open dialogs; closing one sets the number below it.
    const [depth, setDepth] = useState(0);
    return (
      <>
        <Button onClick={() => setDepth(1)}>Open</Button>
        {depth > 0 && (
          <TestDialog name="one" onClose={() => setDepth(0)}>
            <Button onClick={() => setDepth(2)}>More</Button>
          </TestDialog>
        )}
        {depth > 1 && <TestDialog name="two" onClose={() => setDepth(1)} />}
      </>
    );
  }
  render(<Stack />);
  await page.getByRole('button', { name: 'Open' }).click();
  await expect.element(page.getByRole('dialog', { name: 'one' })).toBeInTheDocument();
  // The marked button gets the focus, although Close comes before it.
  expect(focused()).toBe('Save one');
  await press('{Tab}');
  expect(focused()).toBe('Close'); // the first again
  // Tab goes from Close to More, and Enter opens the second dialog.
  await press('{Tab}{Enter}');
  expect(focused()).toBe('Save two');
  // Dialog two has two stops, Close and Save two, so two steps back go once around.
  await press('{Shift>}{Tab}{Tab}{/Shift}');
  expect(focused()).toBe('Save two');
  await press('{Escape}');
  expect(focused()).toBe('More'); // only the upper one has closed
  await press('{Escape}');
  expect(focused()).toBe('Open');
});

// There are three ways to give up the menu: Escape, a second click on its button, and a press
// elsewhere. After each, a piece of text is typed without clicking into the field again, so it
// arrives only if the focus is back there.
test('whoever opens a menu with the mouse while writing, and gives it up, writes on', async () => {
  stayInText();
  render(
    <>
      <p>Above</p>
      <textarea />
      <TestMenu />
    </>,
  );
  const text = page.getByRole('textbox');
  const button = page.getByRole('button', { name: 'Actions' });
  await userEvent.type(text, 'Beans');
  await button.click();
  // The text follows Escape at once, so the focus must be back before the next key.
  await press('{Escape} and');
  await button.click();
  await button.click();
  await press(' corn');
  await button.click();
  await page.getByText('Above').click();
  await press(' too');
  await expect.element(text).toHaveValue('Beans and corn too');
  // Now the keyboard opens the menu: Tab leads from the text to the button, and Enter opens the
  // menu on its first item.
  await press('{Tab}{Enter}');
  expect(focused()).toBe('Rename');
  await press('{Escape}');
  expect(focused()).toBe('Actions'); // who came with the keys goes on there
});

test('when the row that a dialog has deleted is gone, its list gets the focus', async () => {
  function List(): ReactNode {
    const [isThere, setThere] = useState(true);
    const [isAsking, setAsking] = useState(false);
    // The list can take the focus from a script because of its `tabIndex` of -1.
    return (
      <>
        <div role="list" tabIndex={-1}>
          {isThere && <Button onClick={() => setAsking(true)}>Delete beans</Button>}
        </div>
        {isAsking && (
          <TestDialog name="it" onClose={() => setAsking(false)}>
            <Button onClick={() => setThere(false)}>Really</Button>
          </TestDialog>
        )}
      </>
    );
  }
  render(<List />);
  await page.getByRole('button', { name: 'Delete beans' }).click();
  // The row goes while the dialog is still open, so the button that had opened it no longer exists
  // when it closes.
  await page.getByRole('button', { name: 'Really' }).click();
  await expect.element(page.getByRole('button', { name: 'Delete beans' })).not.toBeInTheDocument();
  await press('{Escape}');
  // Compares elements, since the empty list has neither text nor label to tell it by.
  expect(document.activeElement).toBe(page.getByRole('list').element());
});

test('Escape closes the list of a dialog before the dialog', async () => {
  const onClose = vi.fn();
  render(
    <TestDialog name="theme" onClose={onClose}>
      <Select aria-label="Theme">
        <option>Neutral</option>
        <option>Warm</option>
      </Select>
    </TestDialog>,
  );
  const list = page.getByRole('combobox');
  await list.click();
  await press('{ArrowDown}{Escape}');
  // One comparison for two facts: the dialog was not asked to close, and the select still has the
  // focus.
  expect([onClose.mock.calls.length, list.element()]).toEqual([0, document.activeElement]);
  // The list is closed by now, so this Escape belongs to the dialog.
  await press('{Escape}');
  expect(onClose).toHaveBeenCalledOnce();
});

test('the Tab key stays in a dialog that ends with radio buttons', async () => {
  const options = ['Light', 'Dark'].map((value) => ({ value, label: value }));
  render(
    <DesktopDialog>
      <DesktopDialogSurface ariaLabel="Look">
        <Button data-desktop-dialog-initial-focus="true">Reset</Button>
        <SegmentedControl label="Mode" value="Light" options={options} onChange={() => {}} />
      </DesktopDialogSurface>
    </DesktopDialog>,
  );
  await press('{Tab}');
  expect(focused()).toBe('Light');
  // The browser skips Dark, since Light of the same group is chosen, so Light is the last stop.
  // Taking Dark for the last one would let this Tab leave the dialog.
  await press('{Tab}');
  expect(focused()).toBe('Reset');
});

test('what is disabled while it works gets the focus back', async () => {
  const dialog = (isBusy: boolean) => (
    <TestDialog name="it">
      <Button disabled={isBusy}>Share</Button>
    </TestDialog>
  );
  const draw = render(dialog(false));
  // One step back from Save passes over the disabled Not now and reaches Share.
  await press('{Shift>}{Tab}{/Shift}');
  expect(focused()).toBe('Share');
  draw(dialog(true));
  // The browser moves the focus from a disabled button to the page in its own time. The test waits
  // for that, or the next step would prove nothing.
  await vi.waitFor(() => expect(document.activeElement).toBe(document.body));
  draw(dialog(false));
  // The focus comes back from a `MutationObserver`, which runs after the drawing, so this is
  // polled as well.
  await vi.waitFor(() => expect(focused()).toBe('Share'));
});

test('only a whole click on the backdrop closes a dialog', async () => {
  const onClose = vi.fn<() => void>();
  const draw = render(<TestDialog name="Question" onClose={onClose} />);
  const backdrop = document.querySelector('.desktop-dialog-backdrop')!;
  const inside = page.getByRole('dialog').element();
  // Press and click are dispatched separately, so that a press can begin on one element and end on
  // another, as when somebody marks text and lets go outside.
  const click = (from: Element, to: Element) => {
    from.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
    to.dispatchEvent(new MouseEvent('click', { bubbles: true }));
  };
  click(inside, backdrop);
  click(backdrop, inside);
  expect(onClose).not.toHaveBeenCalled();
  click(backdrop, backdrop);
  expect(onClose).toHaveBeenCalledTimes(1);

  draw(
    <DesktopDialog onClose={onClose} dismissalPolicy="action-required">
      <DesktopDialogSurface ariaLabel="Question" />
    </DesktopDialog>,
  );
  click(backdrop, backdrop);
  await press('{Escape}');
  // Still the one call from before: under `action-required`, Escape does not close.
  expect(onClose).toHaveBeenCalledTimes(1);
});

test('whoever writes on without seeing the question deletes nothing', async () => {
  const onConfirm = vi.fn();
  // Confirming leaves `isAsked` as it is, so the dialog can go only through `onCancel`.
  function Question(): ReactNode {
    const [isAsked, setAsked] = useState(true);
    if (!isAsked) return null;
    const texts = { question: 'Delete all?', detail: 'For good.', confirmLabel: 'Delete' };
    return <ConfirmDialog {...texts} destructive onConfirm={onConfirm} onCancel={() => setAsked(false)} />;
  }
  render(<Question />);
  // The space in the text and the Enter would each press a focused button, and the Tab moves the
  // focus in between.
  await userEvent.keyboard('Milk{Tab}2 litres{Enter}');
  expect(onConfirm).not.toHaveBeenCalled();
  // That the question has gone shows that the typing cancelled it.
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument();
});

test('a double click opens a dialog, and does nothing in it', async () => {
  // Belongs to a button that fills the window, so the second click lands on it as soon as the
  // dialog is there.
  const remove = vi.fn();
  function Opening(): ReactNode {
    const [isOpen, setIsOpen] = useState(false);
    return (
      <>
        <Button onClick={() => setIsOpen(true)}>Open</Button>
        {isOpen && (
          <TestDialog name="one" onClose={() => setIsOpen(false)}>
            <button type="button" style={{ position: 'fixed', inset: 0 }} onClick={remove}>
              Delete
            </button>
          </TestDialog>
        )}
      </>
    );
  }
  render(<Opening />);
  await userEvent.dblClick(page.getByRole('button', { name: 'Open' }));
  await expect.element(page.getByRole('dialog', { name: 'one' })).toBeVisible();
  expect(remove).not.toHaveBeenCalled();
  expect(focused()).toBe('Save one');
  // A later click of its own must work: what is ignored is the rest of the double click, not the
  // button.
  await page.getByRole('button', { name: 'Delete' }).click();
  expect(remove).toHaveBeenCalledOnce();
});

test('a double click closes a dialog, and does nothing below it', async () => {
  ignoreSecondClickBelow();
  // Counts presses rather than clicks, as the second press alone must not reach what lies below.
  const onPress = vi.fn();
  function Closing(): ReactNode {
    const [isOpen, setIsOpen] = useState(true);
    return (
      <>
        <button type="button" style={{ position: 'fixed', inset: 0 }} onMouseDown={onPress}>
          Below
        </button>
        {isOpen && (
          <TestDialog name="one">
            <Button onClick={() => setIsOpen(false)}>Done</Button>
          </TestDialog>
        )}
      </>
    );
  }
  render(<Closing />);
  // The first click removes the dialog, so the second falls on Below, which fills the window.
  await userEvent.dblClick(page.getByRole('button', { name: 'Done' }));
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  expect(onPress).not.toHaveBeenCalled();
  await userEvent.dblClick(page.getByRole('button', { name: 'Below' }));
  // A double click that begins on Below counts in full, both presses.
  expect(onPress).toHaveBeenCalledTimes(2);
});

test('a double click on a button that goes away marks nothing in the text below', async () => {
  ignoreSecondClickBelow();
  function Notice(): ReactNode {
    // When the button goes, the text moves up into its place, under the pointer. The second click
    // of a double click would mark a word there.
    const [isOpen, setIsOpen] = useState(true);
    return (
      <>
        {isOpen && <Button onClick={() => setIsOpen(false)}>Keep mine</Button>}
        <p contentEditable suppressContentEditableWarning style={{ margin: 0, font: '30px monospace' }}>
          something
        </p>
      </>
    );
  }
  render(<Notice />);
  await userEvent.dblClick(page.getByRole('button', { name: 'Keep mine' }));
  expect(String(getSelection())).toBe('');
  await userEvent.dblClick(page.getByText('something'));
  // A double click on the text itself still marks the word.
  expect(String(getSelection())).toBe('something');
});

test('a double click on an item that brings others chooses none of them', async () => {
  ignoreSecondClickBelow();
  const onChoose = vi.fn();
  function Projects(): ReactNode {
    const anchorRef = useRef<HTMLParagraphElement>(null);
    // Garden takes the place of Add, so the second click would choose something the user has not
    // seen yet.
    const [isAdding, setIsAdding] = useState(false);
    return (
      <>
        <p ref={anchorRef}>House</p>
        <AnchoredMenu open anchorRef={anchorRef} ariaLabel="Projects" onDismiss={vi.fn()}>
          {isAdding && <DesktopMenuItem label="Garden" onClick={onChoose} />}
          {!isAdding && <DesktopMenuItem label="Add" onClick={() => setIsAdding(true)} />}
        </AnchoredMenu>
      </>
    );
  }
  render(<Projects />);
  await userEvent.dblClick(page.getByRole('menuitem', { name: 'Add' }));
  const garden = page.getByRole('menuitem', { name: 'Garden' });
  await expect.element(garden).toBeVisible();
  expect(onChoose).not.toHaveBeenCalled();
  await garden.click();
  // Exactly one call, from the single click; the double click has added none.
  expect(onChoose).toHaveBeenCalledOnce();
});

test('a menu is used with the keyboard alone', async () => {
  render(<TestMenu />);
  // Tab reaches the button, and Enter opens the menu with the focus on its first item.
  await press('{Tab}{Enter}');
  await expect.element(page.getByRole('menu', { name: 'Actions' })).toBeVisible();
  expect(focused()).toBe('Rename');
  await press('{ArrowDown}');
  expect(focused()).toBe('Delete …'); // over what is disabled
  // Two items can be reached, so the step after index 1 goes to (1 + 1) % 2 = 0, the first.
  await press('{ArrowDown}');
  expect(focused()).toBe('Rename');
  // Duplicate begins with the same letter but is disabled, so the search does not see it.
  await press('d');
  expect(focused()).toBe('Delete …');
  // ArrowDown is heard only if the focus is still inside the menu. Delete is the one item left, so
  // it is reached from the menu itself as well as from Delete.
  await press('{Home}{Enter}{ArrowDown}'); // the chosen item has gone, the menu stays
  expect(focused()).toBe('Delete …');

  await press('{Escape}');
  expect(focused()).toBe('Actions');
  // Tab does not walk through the items: it leaves the menu for the button after its anchor and
  // closes it.
  await press('{Enter}{Tab}');
  expect(focused()).toBe('After');
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument();

  // Through the menu into a dialog and back.
  await press('{Shift>}{Tab}{/Shift}{Enter}{End}{Enter}');
  // Back from After to Actions, Enter opens the menu, End reaches Delete and Enter opens the
  // dialog.
  expect(focused()).toBe('Save Deletion');
  await press('{Escape}');
  // The item that opened the dialog went with the menu, so the focus returns to the button of the
  // menu.
  expect(focused()).toBe('Actions');
});

test('a submenu has keys of its own, and goes when they lead elsewhere', async () => {
  const anchorRef = { current: document.body };
  render(
    <AnchoredMenu open anchorRef={anchorRef} ariaLabel="New" onDismiss={() => {}}>
      <DesktopSubmenu label="Files" ariaLabel="Files">
        <DesktopMenuItem label="Table" />
      </DesktopSubmenu>
      <DesktopMenuItem label="Folder" />
    </AnchoredMenu>,
  );
  // The first key reaches Files, the second enters the submenu, and the third goes round its
  // single item. No item there begins with f; if the outer menu heard the letter, the focus would
  // jump to Files or Folder.
  await press('{ArrowDown}{ArrowRight}{ArrowDown}f');
  expect(focused()).toBe('Table');
  await press('{Escape}');
  expect(focused()).toBe('Files');
  // The pointer opens the submenu but leaves the focus on Files.
  await page.getByRole('menuitem', { name: 'Files' }).hover();
  await expect.element(page.getByRole('menuitem', { name: 'Table' })).toBeVisible();
  // The outer menu does not count the items of the open submenu, so Folder follows Files.
  await press('{ArrowDown}');
  expect(focused()).toBe('Folder');
  // The pointer still rests on Files; it is the focus leaving that closes the submenu, after its
  // delay.
  await expect.element(page.getByRole('menuitem', { name: 'Table' })).not.toBeInTheDocument();
});

test('what closes a menu leaves the dialog below it', async () => {
  const onClose = vi.fn<() => void>();
  render(
    <TestDialog name="Below" onClose={onClose}>
      <TestMenu />
    </TestDialog>,
  );
  await page.getByRole('button', { name: 'Actions' }).click();
  await expect.element(page.getByRole('menu')).toBeVisible();
  await press('{Escape}');
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument();
  expect(onClose).not.toHaveBeenCalled();
  expect(focused()).toBe('Actions');

  await page.getByRole('button', { name: 'Actions' }).click();
  // A point near the corner hits the backdrop, not the dialog in the middle. This press is used up
  // by the menu.
  await userEvent.click(document.querySelector('.desktop-dialog-backdrop')!, { position: { x: 5, y: 5 } });
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument();
  expect(onClose).not.toHaveBeenCalled();
  // With the menu gone, the same key reaches the dialog.
  await press('{Escape}');
  expect(onClose).toHaveBeenCalledTimes(1);
});

test('a press elsewhere dismisses a menu, one on its button closes it once', async () => {
  render(<TestMenu />);
  const trigger = page.getByRole('button', { name: 'Actions' });
  await trigger.click();
  // A separate second click closes the menu and must not open it again.
  await trigger.click();
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument();
  // Two toggles would leave the menu closed, so the second half of a double click must not count.
  await trigger.dblClick();
  await expect.element(page.getByRole('menu')).toBeVisible();
  await page.getByRole('button', { name: 'After' }).click();
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument();
  // The pressed button keeps the focus; closing must not take it back to Actions.
  expect(focused()).toBe('After');
});

test('a press inside a web page dismisses a menu', async () => {
  render(
    <>
      <TestMenu />
      <iframe title="Boats" sandbox="" />
    </>,
  );
  await page.getByRole('button', { name: 'Actions' }).click();
  // The page gets no pointer event for a press inside a frame. It can notice only that the focus
  // has moved into the frame.
  await page.getByTitle('Boats').click({ position: { x: 290, y: 140 } });
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument();
  expect(document.activeElement).toBe(page.getByTitle('Boats').element());
});

test('native views make room for what lies on top, and for edges that are dragged', async () => {
  const port = {
    setNativeSurfaceOccluded: vi.fn<NativeSurfacePort['setNativeSurfaceOccluded']>(),
    setNativeSurfacePointerPassthrough: vi.fn<NativeSurfacePort['setNativeSurfacePointerPassthrough']>(),
    setNativeSurfacePointerRoutingRegions:
      vi.fn<NativeSurfacePort['setNativeSurfacePointerRoutingRegions']>(),
    // Subscribing must return a function that unsubscribes.
    onNativeSurfacePointerHover: () => () => {},
    capturePanePreview: async () => null,
  };
  connectNativeSurfaces(port);
  function Edge({ left }: { readonly left: number }): ReactNode {
    // A state instead of a ref: setting it renders again, so the hook receives the element once it
    // exists.
    const [edge, setEdge] = useState<HTMLElement | null>(null);
    const setDragging = useNativeSurfaceInteractionLease('edge');
    useNativeSurfacePaneEdge(edge);
    const style = { position: 'fixed', left, top: 10, width: 8.5, height: 20 } as const;
    return (
      <div ref={setEdge} style={style} onPointerDown={() => setDragging(true)}>
        <span data-pane-edge-chrome />
      </div>
    );
  }
  const draw = render([<TestDialog key={1} name="one" />, <TestDialog key={2} name="two" />]);
  // Two dialogs mark themselves, but one lease stands for both, so there is one report. It comes
  // from an observer and is polled.
  await expect.poll(() => port.setNativeSurfaceOccluded.mock.calls).toEqual([[{ occluded: true }]]);
  draw([<TestDialog key={1} name="one" />]);
  draw(<Edge left={-4} />);
  const calls = [[{ occluded: true }], [{ occluded: false }]];
  await expect.poll(() => port.setNativeSurfaceOccluded.mock.calls).toEqual(calls);

  // An update sends the whole list, so the last call tells the present state.
  const regions = () => port.setNativeSurfacePointerRoutingRegions.mock.lastCall?.[0]?.regions;
  // The edge reaches from -4 to 4.5. Expected is the part inside the window in whole pixels, from
  // 0 to 5.
  expect(regions()).toEqual([
    { id: expect.any(Number), x: 0, y: 10, width: 5, height: 20, cursor: 'col-resize' },
  ]);
  const edge = document.querySelector<HTMLElement>('[style*="fixed"]')!;
  edge.style.left = '40px';
  // Taken and released at once. The last release has the edges measured before it reports that
  // native views may return, so the new place, 40 to 48.5 and thus 9 wide, is there without
  // waiting.
  acquireNativeSurfaceOcclusion()(); // an overlay has come and gone
  expect(regions()).toMatchObject([{ x: 40, width: 9 }]);
  edge.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  // A window that loses the focus may never hear the button go up, so this has to end the
  // passthrough.
  window.dispatchEvent(new Event('blur')); // the end of the drag will not be heard
  expect(port.setNativeSurfacePointerPassthrough.mock.calls).toEqual([
    [{ active: true }],
    [{ active: false }],
  ]);
  // Removing the edge withdraws its region; otherwise the place could still be grabbed.
  draw(null);
  expect(regions()).toEqual([]);
  // The port belongs to the module, not to this test, so it is taken away again and the observer
  // stops.
  connectNativeSurfaces(undefined);
});

test.each(['ltr', 'rtl'])('overlays stay inside a small window with large text (%s)', async (direction) => {
  await page.viewport(640, 520);
  render(
    <div style={{ padding: 20, fontSize: 20 }}>
      <TestMenu />
    </div>,
  );
  document.documentElement.dir = direction;
  // The first button in the document is Actions, which makes it the one to compare with.
  const boundsOf = (role: 'button' | 'menu' | 'dialog') =>
    page.getByRole(role).first().element().getBoundingClientRect();
  await page.getByRole('button', { name: 'Actions' }).click();
  const side = direction === 'rtl' ? 'right' : 'left';
  // The menu lines up with its button on the side where reading begins: left, or right from right
  // to left.
  expect(boundsOf('menu')[side]).toBe(boundsOf('button')[side]);

  // End reaches Delete, and Enter replaces the menu with the dialog.
  await press('{End}{Enter}');
  expect(boundsOf('dialog').left).toBeGreaterThan(0);
  expect(boundsOf('dialog').right).toBeLessThan(640);
});
