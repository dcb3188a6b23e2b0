/*
 * Runs the panel in a real browser, since both tests depend on layout: keyboard resizing of the
 * edge, and what lies under the pointer when the pane is closed.
 */
import { useState, type ReactNode } from 'react';
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from '#ui/fixtures/render.tsx';
import '#ui/kit/styles/index.css';
import { RightSidebarPanel } from './right-sidebar-panel.tsx';

/**
 * Plays the parent that stores `open` and `width`, and prints both so that the test can read them.
 * The width starts above the panel's default maximum of 760.
 */
function Panel(): ReactNode {
  const [open, setOpen] = useState(true);
  const [width, setWidth] = useState(1000);
  return (
    <div style={{ display: 'flex', justifyContent: 'end', height: 200, width: 900 }}>
      <output>{`${open ? 'open' : 'closed'} ${width}`}</output>
      <RightSidebarPanel resizable open={open} width={width} onOpenChange={setOpen} onWidthChange={setWidth}>
        Terminals
      </RightSidebarPanel>
    </div>
  );
}

test('the edge follows the keys, and closes the pane below its smallest width', async () => {
  render(<Panel />);
  const edge = page.getByRole('separator');
  const state = page.getByRole('status');
  (edge.element() as HTMLElement).focus();
  // Each row starts from the state the one before it left. The first step counts from 760, not
  // 1000: 760 − 12 = 748, then 748 + 12 = 760, and with Shift 760 − 24 = 736.
  for (const [keys, expected] of [
    ['{ArrowRight}', 'open 748'], // that was stored in a wider window
    ['{ArrowLeft}', 'open 760'],
    ['{Shift>}{ArrowRight}{/Shift}', 'open 736'],
    ['{End}', 'open 760'],
    ['{Home}', 'closed 320'],
    ['{ArrowLeft}', 'open 320'],
    ['{ArrowRight}', 'closed 320'],
    ['{End}', 'open 760'],
  ] as const) {
    await userEvent.keyboard(keys);
    await expect.element(state).toHaveTextContent(expected);
  }
});

test('while the pane is closed, its edge leaves the scroll bar of a document free', () => {
  const keep = () => {};
  render(
    <div style={{ display: 'flex', height: 200, width: 400 }}>
      <div role="document" style={{ flex: 1 }} />
      <RightSidebarPanel resizable open={false} width={320} onOpenChange={keep} onWidthChange={keep}>
        Terminals
      </RightSidebarPanel>
    </div>,
  );
  const text = page.getByRole('document').element();
  const { right, top } = text.getBoundingClientRect();
  const barWidth = Number.parseFloat(getComputedStyle(text).getPropertyValue('--mv-scrollbar-size'));
  // Probes the middle of the scroll bar strip, 50 pixels down; a resize handle lying over it would
  // be found instead.
  expect(document.elementFromPoint(right - barWidth / 2, top + 50)).toBe(text);
});
