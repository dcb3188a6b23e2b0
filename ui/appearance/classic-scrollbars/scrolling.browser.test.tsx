/*
 * Checks scroll edges and classic arrows with real layout in a browser. The first tests cover the
 * edge arithmetic and the hooks that watch growing content. The last one switches the root
 * attributes to classic bars, works an arrow with synthetic pointer events and switches back.
 * Results that depend on observers or frames are awaited; the first step of an arrow is checked at
 * once.
 */
import { useRef, type ReactNode } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { CLASSIC_SCROLLBAR_COMPOSITION } from '../root-theme.ts';
import { render } from '../../fixtures/render.tsx';
import '../../kit/styles/index.css';
import { ClassicScrollbarOverlay } from './classic-scrollbar-overlay.tsx';
import { computeScrollEdgeState, useScrollEdgeState } from '../../kit/scrolling/use-scroll-edge-state.ts';
import { useScrollableDescendantClasses } from '../../kit/scrolling/use-scrollable-descendant-classes.ts';

// The visible height is 400, so 1000 pixels of content can scroll by 600. Position 599.5 already
// counts as the end, and 401 pixels of content do not count as scrollable. Only the fields named
// in a row are compared.
test.each([
  ['at the top', 1000, 0, { atTop: true, atBottom: false, topFade: 0, bottomFade: 1 }],
  ['a little below', 1000, 12, { atTop: false, topFade: 0.5 }],
  ['almost at the end', 1000, 599.5, { atBottom: true }],
  ['pulled beyond the end', 1000, 700, { atBottom: true, bottomFade: 0, topFade: 1 }],
  ['with one pixel too much', 401, 1, { scrollable: false, atTop: true, atBottom: true }],
])('knows its edges %s', (_where, scrollHeight, scrollTop, expected) => {
  expect(computeScrollEdgeState({ scrollHeight, clientHeight: 400, scrollTop })).toMatchObject(expected);
});

// Both boxes have a fixed height, so the second drawing makes their content longer without making
// them taller. The hooks must notice that too.
test('notices when content begins to scroll', async () => {
  function Watched({ lines }: { readonly lines: number }): ReactNode {
    const ref = useRef<HTMLDivElement>(null);
    const { scrollable } = useScrollEdgeState(ref);
    useScrollableDescendantClasses(ref, { selector: 'pre' });
    return (
      <div ref={ref} data-scrollable={scrollable} style={{ height: 100, overflow: 'auto' }}>
        {lines > 0 && <pre style={{ height: 60, overflow: 'auto' }}>{'line\n'.repeat(lines)}</pre>}
        {'text '.repeat(lines * 100)}
      </div>
    );
  }
  const draw = render(<Watched lines={1} />);
  draw(<Watched lines={9} />);
  await vi.waitFor(() => expect(document.querySelector('[data-scrollable="true"]')).not.toBeNull());
  await vi.waitFor(() => expect(document.querySelector('pre')!.className).toBe('is-scrollable'));
});

const root = document.documentElement;
// The root element outlives what a test renders, so its attributes would carry over into the next
// test.
afterEach(() => {
  delete root.dataset['mvScrollbarMode'];
  delete root.dataset['scrollbarComposition'];
});

test('classic scroll bars have arrows that scroll, and only they', async () => {
  root.dataset['mvScrollbarMode'] = 'product';
  root.dataset['scrollbarComposition'] = CLASSIC_SCROLLBAR_COMPOSITION;
  // The child overflows in both directions in all three areas, so only the mark can make their
  // arrows differ.
  const area = (mark: string) => (
    <div>
      <div data-mv-scrollbar={mark} style={{ width: 200, height: 100, overflow: 'auto' }}>
        <div style={{ width: 400, height: 400 }} />
      </div>
    </div>
  );
  render(
    <>
      {area('content')}
      {area('horizontal')}
      {area('menu')}
      <ClassicScrollbarOverlay />
    </>,
  );
  const strips = () =>
    [...document.querySelectorAll<HTMLElement>('.mv-classic-scrollbar-controls')].map((strip) => [
      strip.dataset['scrollbarOrientation'],
      strip.offsetWidth,
      strip.offsetHeight,
    ]);
  // Bars are 12 pixels thick and leave the shared corner free: 100 - 12 = 88 and 200 - 12 = 188.
  await vi.waitFor(() =>
    expect(strips()).toEqual([
      ['vertical', 12, 88],
      ['horizontal', 188, 12],
      ['horizontal', 188, 12],
    ]),
  );

  const [up, down] = document.querySelectorAll<HTMLButtonElement>(
    '[data-scrollbar-orientation="vertical"] > *',
  );
  const owner = document.querySelector<HTMLElement>('[data-mv-scrollbar="content"]')!;
  expect([up!.disabled, down!.disabled]).toEqual([true, false]);
  // The browser's own method throws for an unknown pointer id, and `press` calls it before it
  // scrolls.
  down!.setPointerCapture = () => {}; // there is no real pointer
  down!.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  // The share of this small height is far below the minimum, so the step is 24 pixels. It happens
  // inside the event handler and needs no waiting.
  expect(owner.scrollTop).toBe(24);
  // Only the repetition can move it further, since the button is still held.
  await vi.waitFor(() => expect(owner.scrollTop).toBeGreaterThan(24));
  down!.dispatchEvent(new PointerEvent('pointerup', { bubbles: true }));
  await vi.waitFor(() => expect(up!.disabled).toBe(false));
  expect(owner.className).toBe('mv-scrollbar-active');

  root.dataset['scrollbarComposition'] = 'default-scrollbar-v1';
  await vi.waitFor(() => expect(strips()).toEqual([]));
  // Needs no waiting: a refresh unmarks the hosts before it hands over the list that removes the
  // strips.
  expect(document.querySelector('[data-mv-scrollbar-control-host]')).toBeNull();
});
