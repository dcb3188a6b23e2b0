/*
 * Mounts the split view in a real browser on top of the real state transitions, and checks what
 * happens to documents and to the active pane. Each test begins with `openTwo`, whose component
 * keeps the workbench in React state: a gesture calls a callback, this applies a transition, and
 * the view is drawn again. The locators look panes up by accessible name, so they still find a
 * pane after it has moved.
 */
import { useState, type ReactNode } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from '../../fixtures/render.tsx';
import { SILENCE } from '../../fixtures/silence.ts';
import { connectNativeSurfaces } from '../../kit/overlays/native-surfaces.ts';
import '../../kit/styles/index.css';
import { EditorFindHost } from '../../viewers/find/editor-find-host.tsx';
import { EditorSplitView } from './editor-split-view.tsx';
import * as transitions from './editor-workbench-state.ts';

/** Two documents side by side; the first is a web page, which begins anew when its frame leaves the window. */
function openTwo() {
  // Kept outside the component, so that drawing again does not reset it. A count that stays at 1
  // proves that the frame was never reloaded.
  let loads = 0;
  function Editors(): ReactNode {
    // The first document fills the initial empty pane, and the second is placed to its right. The
    // pane id has to match the one the layout gives out: for an unknown id the transition returns
    // its state unchanged, and `b` would not appear.
    const [state, setState] = useState(() => {
      const one = transitions.openDocument(transitions.EMPTY_EDITOR_WORKBENCH, 'page', 'page');
      return transitions.openDocumentAtPaneEdge(one, 'b', 'b', 'editor-pane-1', 'horizontal', 'second');
    });
    return (
      <div className="app-shell" style={{ display: 'flex', height: 400 }}>
        <EditorSplitView
          editorGroup={state.group}
          layout={state.layout}
          fileDrop={{ dropIntent: null, dropFailed: false, over() {}, leave() {}, drop() {} }}
          onOpenExternal={() => {}}
          renderDocument={({ label }) =>
            label === 'page' ? (
              <>
                <iframe title="page" sandbox="" srcDoc="" onLoad={() => void (loads += 1)} />
                <audio controls src={SILENCE} data-testid="player">
                  <track kind="captions" />
                </audio>
              </>
            ) : (
              <EditorFindHost documentId={label}>{label} begins</EditorFindHost>
            )
          }
          onClosePane={(id) => setState(transitions.closePane(state, id))}
          onSplitPane={(id) => setState(transitions.splitPane(state, id, 'horizontal', 'second'))}
          onFocusPane={(id) => setState((known) => transitions.focusPane(known, id))}
          onMovePane={(...move) => setState(transitions.movePane(state, ...move))}
          onResizeSplit={(...size) => setState(transitions.resizeSplit(state, ...size))}
        />
      </div>
    );
  }
  render(<Editors />);
  // A function, because a plain number would be fixed at 0 when it is returned.
  return { loads: () => loads };
}

/**
 * The word boundaries keep `b` from matching a letter within another word of the label.
 */
const pane = (name: string) => page.getByRole('region', { name: new RegExp(`\\b${name}\\b`) });
const handleOf = (name: string) => pane(name).getByRole('button', { name: /Drag to move/ });
const left = (name: string) => pane(name).element().getBoundingClientRect().left;

test('a document goes on undisturbed wherever its pane is moved', async () => {
  const { loads } = openTwo();
  // The first load has to be over before anything moves, else it could not be told from a reload.
  await vi.waitFor(() => expect(loads()).toBe(1));
  // The menu is opened first to show that a drag closes it.
  await handleOf('page').click();
  await expect.element(page.getByRole('menu')).toBeVisible();

  const { width, height } = pane('b').element().getBoundingClientRect();
  // Five pixels from the right edge of `b` means a drop on that side, so `page` goes from left of
  // `b` to right of it.
  await userEvent.dragAndDrop(handleOf('page'), pane('b'), {
    targetPosition: { x: width - 5, y: height / 2 },
  });
  await vi.waitFor(() => expect(left('page')).toBeGreaterThan(left('b')));
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument();
  expect(document.activeElement).toBe(handleOf('page').element());
  const player = page.getByTestId('player');
  // Starts the sound through the player's own controls, which shows that the moved content still
  // reacts to a press.
  await player.click({ position: { x: 25, y: 26 } });
  await expect.poll(() => (player.element() as HTMLAudioElement).paused).toBe(false);

  // With `b` gone the split collapses into a single leaf, so the host of `page` changes its slot
  // once more.
  await handleOf('b').click();
  await page.getByRole('menuitem', { name: 'Close pane' }).click();
  await expect.element(pane('b')).not.toBeInTheDocument();
  expect(document.querySelectorAll('.desktop-editor-pane')).toHaveLength(1);
  // A load event arrives later than the move that causes it, so a frame passes before the count is
  // read.
  await new Promise(requestAnimationFrame);
  expect(loads()).toBe(1);
});

test('the next document opens where somebody has clicked last, also into a page of its own', async () => {
  const { loads } = openTwo();
  await vi.waitFor(() => expect(loads()).toBe(1));
  await expect.element(pane('b')).toHaveAttribute('data-active');
  // Pointer events inside a frame do not reach the page around it. The pane notices this press
  // only by the window's `blur` and the frame being the active element.
  await page.getByTitle('page').click();
  await expect.element(pane('page')).toHaveAttribute('data-active');
});

test('whoever has only scrolled another document, and writes on, has the next one open where they write', async () => {
  openTwo();
  (handleOf('b').element() as HTMLElement).focus();
  // A bare `pointerup` activates `page` but leaves the focus in `b`, as a press that only scrolls
  // does. The key that follows therefore arrives in `b` and makes it active again.
  pane('page')
    .element()
    .dispatchEvent(new PointerEvent('pointerup', { bubbles: true }));
  await expect.element(pane('page')).toHaveAttribute('data-active');
  await userEvent.keyboard('a');
  await expect.element(pane('b')).toHaveAttribute('data-active');
});

test('an empty pane waits for the next document while somebody writes on beside it', async () => {
  openTwo();
  (handleOf('b').element() as HTMLElement).focus();
  await userEvent.keyboard('{Enter}');
  await page.getByRole('menuitem', { name: 'Split pane' }).click();
  // The focus is back in `b`, but the active pane is empty, and so the key must not activate `b`,
  // unlike in the test before.
  await userEvent.keyboard('a');
  await expect
    .element(page.getByRole('region', { name: 'Empty editor pane' }))
    .toHaveAttribute('data-active');
});

test('several panes say whose they are, and a dragged one shows its picture', async () => {
  const picture = { dataUrl: 'data:image/gif;base64,R0lGODlhAQABAAAAACw=', width: 10, height: 10 };
  connectNativeSurfaces({
    setNativeSurfaceOccluded() {},
    setNativeSurfacePointerPassthrough() {},
    setNativeSurfacePointerRoutingRegions() {},
    onNativeSurfacePointerHover: () => () => {},
    capturePanePreview: async () => picture,
  });
  // The connection outlives the test, so it is taken back for the others.
  onTestFinished(() => connectNativeSurfaces(undefined));
  openTwo();
  const handle = handleOf('b').element();
  expect(handle).toHaveTextContent('b');
  // A range measures the text itself; the box around it could reach under the handle.
  const text = document.createRange();
  text.selectNodeContents(page.getByText('b begins').element());
  expect(text.getBoundingClientRect().top).toBeGreaterThan(handle.getBoundingClientRect().bottom);

  const shown: (string | undefined)[] = [];
  // The picture is there only during the drag, so every change of the page is recorded. Entries
  // without a picture are `undefined`, and one match is enough.
  const observer = new MutationObserver(() =>
    shown.push(document.querySelector<HTMLImageElement>('.mv-move-sheet > img')?.src),
  );
  observer.observe(document.body, { childList: true, subtree: true });
  await userEvent.dragAndDrop(handleOf('b'), pane('page'));
  observer.disconnect();
  expect(shown).toContain(picture.dataUrl);

  // Once a single pane is left, its button is found by its actions and no longer shows the name.
  await handleOf('page').click();
  await page.getByRole('menuitem', { name: 'Close pane' }).click();
  await expect.element(page.getByRole('button', { name: /Actions for .*b/ })).not.toHaveTextContent('b');
});
