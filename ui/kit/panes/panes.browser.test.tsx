/*
 * Checks in a real browser what needs layout, animation and hit testing. `Pane` joins the resize
 * hook to the frame and plays the owner: the hook gets the stored state, the frame shows what the
 * hook returns, and a commit goes back into the store. Pointer drags are made of hand-built
 * events, whereas the toggle changes the store directly and so exercises the frame's own
 * transition. The last test stands apart and looks at the splitter of `SplitLayout`.
 */
import { useState, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from '../../fixtures/render.tsx';
import '../styles/index.css';
import { CollapsiblePaneFrame } from './collapsible-pane-frame.tsx';
import type { CollapsiblePaneGestureCommit } from './collapsible-pane-gesture.ts';
import { SplitLayout } from './split-layout.tsx';
import { useCollapsiblePaneResize } from './use-collapsible-pane-resize.ts';

/** A pane whose owner stores what a gesture has changed, as the shell does. */
function Pane({
  onCommit,
}: {
  readonly onCommit: (commit: CollapsiblePaneGestureCommit) => void;
}): ReactNode {
  const [stored, setStored] = useState({ collapsed: false, width: 300 });
  const resize = useCollapsiblePaneResize({
    ...stored,
    bodyClassName: 'resizing-pane',
    collapseThreshold: 80,
    collapsible: true,
    direction: 'ltr',
    minWidth: 200,
    maxWidth: 400,
    side: 'inline-start',
    onCommit: (commit) => {
      onCommit(commit);
      // A collapse stores the width to come back to, not the collapsed one, so that the toggle can
      // later open the pane without knowing a width. An expand may come without a width and then
      // keeps the stored one.
      setStored(({ width }) =>
        commit.type === 'collapse'
          ? { collapsed: true, width: commit.restoreWidth }
          : { collapsed: false, width: commit.width ?? width },
      );
    },
  });
  // The content is never narrower than the stored width, so it keeps its layout while the frame
  // closes over it.
  return (
    <div style={{ display: 'flex', height: 200 }}>
      <CollapsiblePaneFrame
        aria-label="Pane"
        side="inline-start"
        collapsed={resize.collapsed}
        frameWidth={resize.width}
        contentWidth={Math.max(resize.width, stored.width)}
        gesturePhase={resize.phase}
        resizeHandleProps={{
          label: 'Resize',
          orientation: 'vertical',
          value: resize.width,
          resizing: resize.dragging,
          onPointerDown: resize.onPointerDown,
          style: { insetInlineStart: '100%' },
        }}
      >
        <button type="button">Inside</button>
      </CollapsiblePaneFrame>
      <button type="button" onClick={() => setStored((last) => ({ ...last, collapsed: !last.collapsed }))}>
        Toggle
      </button>
    </div>
  );
}

/**
 * Looked up anew on each call, so that the assertions read the element that is in the page at that
 * moment.
 */
const pane = () => document.querySelector<HTMLElement>('.mv-collapsible-pane-frame')!;
const handle = () => page.getByRole('separator').element();
/**
 * The events must bubble, because React listens at its root and would not see a `pointerdown` that
 * stays on the handle. All share one pointer id, so they belong to one drag.
 */
const point = (type: string, clientX: number) =>
  new PointerEvent(type, { bubbles: true, cancelable: true, clientX, clientY: 50, pointerId: 1, button: 0 });

test('a pane follows the drag of its edge and tells its owner once', async () => {
  const onCommit = vi.fn<(commit: CollapsiblePaneGestureCommit) => void>();
  render(<Pane onCommit={onCommit} />);
  // Only the difference counts: from 300 to 350 is 50 wider, wherever the handle really lies. The
  // moves go to `window`, so the drag has to be followed there and not just on the handle.
  handle().dispatchEvent(point('pointerdown', 300));
  window.dispatchEvent(point('pointermove', 350));
  await vi.waitFor(() => expect(pane().offsetWidth).toBe(350));
  expect(document.body.className).toBe('resizing-pane');
  // Escape drops the drag: the width returns to the stored 300 and the owner hears nothing.
  await userEvent.keyboard('{Escape}');
  await vi.waitFor(() => expect(pane().offsetWidth).toBe(300));
  expect(onCommit).not.toHaveBeenCalled();

  handle().dispatchEvent(point('pointerdown', 300));
  window.dispatchEvent(point('pointerup', 250)); // the last place counts, without a frame between
  await vi.waitFor(() => expect(pane().offsetWidth).toBe(250));
  // Comparing the whole list of calls also proves that the cancelled drag has left nothing behind
  // and that this one was committed once.
  expect(onCommit.mock.calls).toEqual([[{ type: 'resize', width: 250 }]]);
  expect(document.body.className).toBe('');
});

test('content stays until the pane has closed, and cannot be reached after that', async () => {
  render(<Pane onCommit={() => {}} />);
  const toggle = page.getByRole('button', { name: 'Toggle' });
  const inside = page.getByRole('button', { name: 'Inside' });
  flushSync(() => (toggle.element() as HTMLElement).click()); // the animation may be over in the next moment
  expect(pane().dataset['panePresentation']).toBe('collapsing');
  expect(pane().dataset['paneCollapsed']).toBe('true');
  // The query by role skips what is hidden from assistive technology. The button itself stays in
  // the DOM; `aria-hidden` on the closed content is what makes it disappear from here on.
  expect(inside.query()).not.toBeNull();
  await vi.waitFor(() => expect(pane().dataset['panePresentation']).toBe('collapsed'));
  expect(pane().offsetWidth).toBe(0);
  await expect.element(inside).not.toBeInTheDocument();

  // Open, close, open: the last click decides, and the width is 300 again because the toggle
  // leaves the stored width alone.
  await toggle.click();
  await expect.element(inside).toBeInTheDocument();
  await toggle.click(); // changes its mind on the way
  await toggle.click();
  await vi.waitFor(() => expect(pane().dataset['panePresentation']).toBe('expanded'));
  expect(pane().offsetWidth).toBe(300);
});

test('the mouse reaches the scroll bar beside the line between two panes', () => {
  render(
    <div style={{ display: 'flex', height: 200 }}>
      <SplitLayout
        node={{
          kind: 'split',
          id: 'split',
          direction: 'horizontal',
          ratio: 0.5,
          first: { kind: 'leaf', id: 'first' },
          second: { kind: 'leaf', id: 'second' },
        }}
        renderLeaf={({ id }) => <div id={id} />}
        boundsOf={() => ({ minimum: 0, maximum: 1 })}
        onResizeSplit={() => {}}
      />
    </div>,
  );
  // Three pixels before the splitter's box the topmost element must be the first pane. A grab area
  // that reached further out would be found here instead and would cover the scroll bar.
  const { left, top } = handle().getBoundingClientRect();
  expect(document.elementFromPoint(left - 3, top + 50)).toHaveAttribute('id', 'first');
});
