/*
 * Runs the workbench in a real browser, with real focus, dragging and layout, on tabs that hold a
 * plain text field. A field's text survives only while its element does, so a kept value proves
 * that a tab was moved and not drawn anew. Most tests go through `start`, which draws a workbench
 * of a given width on a store of its own. The store test works without drawing and opens several
 * stores on one session storage.
 */
import { EditorView } from '@codemirror/view';
import { useEffect, useEffectEvent, useRef } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from '#ui/fixtures/render.tsx';
import { stayInText } from '#ui/kit/controls/stay-in-text.ts';
import '#ui/kit/styles/index.css';
import { AuxiliaryWorkbench } from './auxiliary-workbench.tsx';
import type { WorkbenchItemContribution, WorkbenchItemPresentation } from './workbench-item.ts';
import { getAuxiliaryWorkbenchGroups } from './workbench-model.ts';
import { createAuxiliaryWorkbenchStore } from './workbench-store.ts';

/**
 * Id and label are equal, so one word finds the launcher's button, the tab and the text field.
 */
const RECIPES = ['One', 'Two', 'Three'].map((label) => ({ id: label, label }));

/** Tabs with a text field each, whose text is lost when the field is drawn anew. */
const notes: WorkbenchItemContribution = {
  kind: 'note',
  launcherTitle: 'terminal.launcher.title',
  maximumItems: 8,
  minimumSizeOf: () => ({ width: 100, height: 60 }),
  recipes: { subscribe: () => () => {}, getSnapshot: () => RECIPES },
  initialSnapshot: (recipeId) => ({ title: recipeId ?? 'None', status: 'running', running: true }),
  renderItem: ({ recipeId }, presentation) => <Note label={`Text of ${recipeId}`} {...presentation} />,
  // Only "Two" asks before it closes. The tests pick "Two" or another recipe according to whether
  // they want the dialog.
  decideClose: ({ recipeId }) =>
    recipeId === 'Two'
      ? {
          kind: 'confirm',
          tone: 'danger',
          dialog: { title: 'Stop it?', detail: 'It still runs.', actionLabel: 'Stop' },
        }
      : { kind: 'close' },
  close: async () => true,
};

function Note({ label, isFocused, focusRequest }: WorkbenchItemPresentation & { label: string }) {
  const field = useRef<HTMLTextAreaElement>(null);
  // The effect event reads the latest `isFocused`, while the effect runs on a change of either
  // value. A new `focusRequest` thus brings the focus back to a tab that was already the focused
  // one.
  const takeKeys = useEffectEvent(() => isFocused && field.current?.focus());
  // oxlint-disable-next-line react/exhaustive-effect-dependencies -- these are when
  useEffect(() => void takeKeys(), [isFocused, focusRequest]);
  return <textarea ref={field} aria-label={label} />;
}

test('a tab that can be opened again comes back with its project, unless it was closed', () => {
  // Without an argument each call gets a generation of its own, as when the project is opened
  // afresh. Passing the generation of an earlier store stands for a reload of the page.
  const open = (generation: string = crypto.randomUUID()) =>
    createAuxiliaryWorkbenchStore({
      context: { projectId: 'p', generation, rootPath: '/project' },
      contributions: [notes],
      storage: sessionStorage,
    });
  const titles = (store: ReturnType<typeof open>) =>
    [...store.getSnapshot().items.values()].map(({ target, snapshot }) => [target, snapshot.title]);
  const first = open();
  for (const [recipeId, resourceId] of [
    ['One', 'a'],
    ['Two', 'b'],
    ['Three', null],
  ] as const) {
    const id = first.create('note', recipeId)!;
    // For "Three" the resource is null, and `resourceId && recipeId` makes the lasting recipe null
    // as well. That is why it is missing from the stores opened later.
    const lasting = { resourceId, lastingRecipeId: resourceId && recipeId };
    first
      .itemContext(id)!
      .updateSnapshot({ title: `My ${recipeId}`, status: 'idle', running: false, ...lasting });
  }
  // The items keep the order in which they were created, so the first key is "One". Activating it
  // makes the active tab differ from the one created last.
  const [active] = first.getSnapshot().items.keys();
  first.dispatch({ type: 'activate', itemId: active! });
  first.setClosing(true);
  first.dispose();

  const second = open();
  const [group] = getAuxiliaryWorkbenchGroups(second.getSnapshot().topology);
  // "One" was active when the first store ended, so the active tab has to be at position 0 again.
  expect(group!.itemIds.indexOf(group!.activeItemId)).toBe(0);
  const reloaded = open(second.context.generation);
  for (const store of [second, reloaded]) {
    expect(titles(store)).toEqual([
      ['a', 'My One'],
      ['b', 'My Two'],
    ]);
  }
  // "One" is closed in the reloaded store. A store opened after that, with a new generation, shows
  // only "Two", so closing has reached the storage too.
  const [closed] = reloaded.getSnapshot().items.keys();
  reloaded.dispatch({ type: 'close', itemId: closed! });
  expect(titles(open())).toEqual([['b', 'My Two']]);
});

function start(width: number, ...others: readonly WorkbenchItemContribution[]) {
  const context = { projectId: 'p', generation: crypto.randomUUID(), rootPath: '/project' };
  const store = createAuxiliaryWorkbenchStore({
    context,
    contributions: [notes, ...others],
    storage: sessionStorage,
  });
  const draw = render(
    <div style={{ display: 'flex', width, height: 500 }}>
      <AuxiliaryWorkbench store={store} isOpen />
    </div>,
  );
  // One string for each group, with the titles of its tabs in order: `['Two Three', 'One']` means
  // two groups, the first with two tabs.
  const titles = () =>
    getAuxiliaryWorkbenchGroups(store.getSnapshot().topology).map(({ itemIds }) =>
      itemIds.map((id) => store.getSnapshot().items.get(id)!.snapshot.title).join(' '),
    );
  return { store, titles, draw };
}

const tab = (name: string) => page.getByRole('tab', { name, exact: true });

test('tabs are begun, typed in, moved beside each other and closed, and keep what is in them', async () => {
  const { titles } = start(600);
  // With no tab open the launcher fills the workbench, so the recipe can be pressed at once. Later
  // ones need "New tab" first.
  await page.getByRole('button', { name: 'One' }).click();
  await page.getByLabelText('Text of One').fill('kept');
  for (const name of ['Two', 'Three']) {
    await page.getByRole('button', { name: 'New tab' }).click();
    await page.getByRole('button', { name }).click();
  }
  expect(titles()).toEqual(['One Two Three']);

  const content = page.getByRole('tabpanel');
  // At x 590 of 600 the pointer is at the right edge of the content, so "One" gets a group of its
  // own to the right.
  await userEvent.dragAndDrop(tab('One'), content, {
    targetPosition: { x: 590, y: 200 },
    steps: 8,
  });
  expect(titles()).toEqual(['Two Three', 'One']);
  await expect.element(page.getByLabelText('Text of One')).toHaveValue('kept');
  await expect.element(page.getByLabelText('Text of One')).toHaveFocus();

  // The keys do what dragging to the lower edge would. "Two" leaves the group it shares with
  // "Three" and gets one below it, which comes before "One" in the order of the groups.
  (tab('Two').element() as HTMLElement).focus();
  await userEvent.keyboard('{Alt>}{Shift>}{ArrowDown}{/Shift}{/Alt}');
  expect(titles()).toEqual(['Three', 'Two', 'One']);
  await expect.element(page.getByLabelText('Text of Two')).toHaveFocus();
  await tab('One').click();
  await expect.element(page.getByLabelText('Text of One')).toHaveFocus();
  await tab('Two').click();
  await expect.element(page.getByLabelText('Text of Two')).toHaveFocus();

  // Four pixels into the tab "Three" means before it. The group that "One" leaves is then empty
  // and goes away.
  await userEvent.dragAndDrop(tab('One'), tab('Three'), {
    targetPosition: { x: 4, y: 10 },
    steps: 8,
  });
  expect(titles()).toEqual(['One Three', 'Two']);
  await expect.element(page.getByLabelText('Text of One')).toHaveValue('kept');

  // Cancelling must leave everything as it was. After "Stop" the titles are polled, because the
  // tab goes only when its asynchronous `close` has completed.
  await page.getByRole('button', { name: 'Close Two' }).click();
  await page.getByRole('button', { name: 'Cancel' }).click();
  expect(titles()).toEqual(['One Three', 'Two']);
  await page.getByRole('button', { name: 'Close Two' }).click();
  await page.getByRole('button', { name: 'Stop' }).click();
  await expect.poll(titles).toEqual(['One Three']);
  // The focus follows what is shown: first the field of the tab that is left, and after the last
  // tab the first button of the launcher.
  await page.getByRole('button', { name: 'Close One' }).click();
  await expect.element(page.getByLabelText('Text of Three')).toHaveFocus();
  await page.getByRole('button', { name: 'Close Three' }).click();
  await expect.element(page.getByRole('button', { name: 'One' })).toHaveFocus();
});

test('whoever closes tabs while writing beside them writes on there', async () => {
  stayInText();
  start(600);
  await page.getByRole('button', { name: 'One' }).click();
  // "Two" is opened last and closed first, so the case with a dialog comes before the one without.
  for (const name of ['Three', 'Two']) {
    await page.getByRole('button', { name: 'New tab' }).click();
    await page.getByRole('button', { name }).click();
  }
  const text = new EditorView({ parent: document.body, doc: 'Peas\n' });
  onTestFinished(() => text.destroy());
  // Position 5 is behind the four letters and the line break, so "Beans" starts the second line.
  text.dispatch({ selection: { anchor: 5 } });
  text.focus();
  await userEvent.keyboard('Beans');
  await page.getByRole('button', { name: 'Close Two' }).click();
  await page.getByRole('button', { name: 'Stop' }).click();
  await expect.element(tab('Two')).not.toBeInTheDocument();
  await userEvent.keyboard(' and');
  // It listens only from here on, when the tab with the dialog is gone. Closing "Three" asks
  // nothing, so the text must keep the focus throughout, and not merely get it back.
  const leave = vi.fn<() => void>(); // a text of a web page closes then
  text.contentDOM.addEventListener('blur', leave);
  await page.getByRole('button', { name: 'Close Three' }).click();
  await expect.element(tab('Three')).not.toBeInTheDocument();
  await userEvent.keyboard(' corn');
  expect(text.state.doc.toString()).toBe('Peas\nBeans and corn');
  expect(leave).not.toHaveBeenCalled();
});

test('whoever presses beside a prompt, and types, writes nothing into the document beside it', async () => {
  stayInText();
  start(600);
  await page.getByRole('button', { name: 'One' }).click();
  const text = document.body.appendChild(document.createElement('textarea'));
  onTestFinished(() => text.remove());
  text.focus();
  const tabContent = document.querySelector('.desktop-terminal-session-host')!;
  // The press is aimed at the element around the field, not at the field itself. The keys typed
  // next must not reach the textarea in which the user was before.
  await userEvent.click(tabContent, { position: { x: 300, y: 300 } });
  await userEvent.keyboard('Who grows peas?');
  expect(text.value).toBe('');
});

test('a tab that cannot be closed stays, and says so in the words of its user', async () => {
  // The rejection comes after the user has confirmed, so the dialog has to go, the message has to
  // appear, and the tab has to stay in its group.
  const close = () => Promise.reject(new Error('Nobody answers.'));
  const { store, titles } = start(600, { ...notes, kind: 'stubborn', close });
  store.create('stubborn', 'Two');
  await page.getByRole('button', { name: 'Close Two' }).click();
  await page.getByRole('button', { name: 'Stop' }).click();
  await expect.element(page.getByText('“Two” couldn’t be closed. Try again.')).toBeVisible();
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument();
  expect(titles()).toEqual(['Two']);
});

test('tabs for which there is no room are in a menu', async () => {
  const { store } = start(190);
  // Each recipe is opened twice, six tabs in a width of 190. Every title therefore exists twice,
  // which is why `first()` is needed below.
  for (const { id } of RECIPES.flatMap((recipe) => [recipe, recipe])) store.create('note', id);
  await page.getByRole('button', { name: /more tabs/ }).click();
  await page.getByRole('menuitemradio', { name: 'Two' }).first().click();
  await expect.element(page.getByRole('tab', { name: 'Two', selected: true })).toBeInTheDocument();
  await expect.element(page.getByLabelText('Text of Two').first()).toBeVisible();

  // `create` returns nothing that counts as true once it makes no further tab, and that ends the
  // loop.
  while (store.create('note', 'Three')); // as many as there may be
  store.showLauncher();
  await expect.element(page.getByText(/Close a tab and try again/)).toBeVisible();
});

test('after a reload, tabs out of sight are in the page as well, which gives them their styles', async () => {
  const { store, draw } = start(600);
  for (const { id } of RECIPES) store.create('note', id);
  const { context, contributions } = store;
  // The same context, and with it the same generation, together with the same storage makes this
  // store a reload of the first.
  const reloaded = createAuxiliaryWorkbenchStore({ context, contributions, storage: sessionStorage });
  draw(<AuxiliaryWorkbench store={reloaded} isOpen />);
  await expect.element(page.getByLabelText('Text of Three')).toBeInTheDocument();
  // "One" is not the tab on show, so the test asks whether its field is in the document and not
  // whether it is visible.
  expect(document.querySelector('[aria-label="Text of One"]')).not.toBeNull();
});

test('a tab that cannot be drawn leaves the others as they are, and is tried again', async () => {
  // `Fragile` throws while this is true, so the test decides when drawing succeeds.
  let isBroken = true;
  function Fragile(): string {
    if (isBroken) throw new Error('No code for it.');
    return 'Here at last';
  }
  // React reports errors caught by a boundary on the console, which would fill the output of the
  // tests.
  vi.spyOn(console, 'error').mockReturnValue();
  const { store } = start(600, { ...notes, kind: 'fragile', renderItem: () => <Fragile /> });
  store.create('note', 'One');
  await page.getByLabelText('Text of One').fill('kept');
  store.create('fragile', 'Two');

  const alert = page.getByRole('alert');
  await expect.element(alert.getByText('“Two” couldn’t be displayed.')).toBeVisible();
  await expect.element(alert).toHaveAttribute('title', 'No code for it.');
  await page.getByRole('button', { name: 'Dismiss' }).click();
  await tab('One').click();
  await expect.element(page.getByLabelText('Text of One')).toHaveValue('kept');
  // Coming back to the tab draws it again while it is still broken, and that brings back the
  // message dismissed above. The flag changes only afterwards, so it is "Try again" that makes the
  // tab appear.
  await tab('Two').click();
  isBroken = false;
  await page.getByRole('button', { name: 'Try again' }).click();
  await expect.element(page.getByText('Here at last')).toBeVisible();
});
