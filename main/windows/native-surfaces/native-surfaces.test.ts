/*
 * Runs the two coordinators and the message handlers together against a fake runtime. Each test
 * gets a fresh page, its window and a view placed at 100, 50. Messages go in through the page and
 * pointer input through the view or the page; the tests then look at what the page received,
 * whether the view kept the input and whether it is shown.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { createFakeRuntime, type FakeRuntime } from '#runtime/fake/fake-runtime.ts';
import type { FakePage } from '#runtime/fake/fake-page.ts';
import type { AppWindow, ChildView, PointerInput } from '#runtime/port.ts';
import { registerNativeSurfaceIpcHandlers } from './native-surface-ipc.ts';
import { createNativeSurfaces, type NativeSurfaces } from './native-surfaces.ts';

let fake: FakeRuntime;
let page: FakePage;
let window: AppWindow;
let surfaces: NativeSurfaces;
let view: ChildView;
let inView: FakePage;

/**
 * With the view at x 100, this edge lies under the view's own x from 100 up to, but not including,
 * 110.
 */
const edge = { id: 7, x: 200, y: 0, width: 10, height: 600, cursor: 'col-resize' };
const hovers = () =>
  page.received
    .filter(({ channel }) => channel === 'native-surfaces:pointer-hover')
    .map(({ payload }) => payload);
/**
 * A function, because page, window and view are assigned anew before each test.
 */
const surface = () => ({
  ownerWebContentsId: page.page.id,
  ownerWebContents: page.page,
  ownerWindow: window,
  surfaceView: view,
});
/**
 * The cast lets malformed regions past the type check, so that the handler has to judge them.
 */
const sendRegions = (...regions: readonly object[]) =>
  page.send('native-surfaces:set-pointer-routing-regions', { regions: regions as never });

beforeEach(async () => {
  fake = createFakeRuntime();
  surfaces = createNativeSurfaces();
  registerNativeSurfaceIpcHandlers(fake.runtime.requests, surfaces, fake.runtime);
  page = await fake.openPage();
  window = fake.runtime.windowOf(page.page)!;
  view = fake.runtime.openView({ session: 'private' });
  view.place({ x: 100, y: 50, width: 300, height: 200 });
  inView = fake.inside(view.page);
});

test('views are hidden while the page shows something on top, and not longer than the page is there', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  const show = (occluded: boolean) => view.show(!occluded);
  window.addView(view);
  page.send('native-surfaces:set-overlay-occluded', { occluded: true });
  const ownerWebContentsId = page.page.id;
  const fail = () => {
    throw new Error('This view has gone.');
  };
  // The failing view registers first and so is told first; the second one must still be hidden and
  // shown after it.
  surfaces.occlusion.register({ ownerWebContentsId, setOccluded: fail });
  surfaces.occlusion.register({ ownerWebContentsId, setOccluded: show });
  expect(fake.isShown(view)).toBe(false);
  surfaces.documentGone!(window);
  expect(fake.isShown(view)).toBe(true);
});

test('an edge below a view lights up, and a drag of it belongs to the page until the release', async () => {
  const onPointerDown = vi.fn();
  surfaces.pointer.register({ ...surface(), onPointerDown });
  sendRegions(edge);
  const act = (kind: PointerInput['kind'], x: number, more: Partial<PointerInput> = {}) =>
    inView.pointer({ kind, x, y: 10, ...more }) ? 'view' : 'page';

  // Hovering alone takes nothing from the view: the edge lights up, but the move stays there.
  expect(act('move', 105)).toBe('view');
  expect(act('down', 105, { button: 'right' })).toBe('view');
  expect(act('down', 50)).toBe('view');
  // Two presses stayed with the view: the right button on the edge, and the left one at 50, which
  // is 150 on the page and beside the edge.
  expect(onPointerDown).toHaveBeenCalledTimes(2);
  expect(act('down', 105, { button: 'left' })).toBe('page');
  // Past the edge by now, at 260.4 on the page, which is rounded to 260; the move is taken because
  // the drag is active.
  expect(act('move', 160.4)).toBe('page');
  await vi.waitFor(() => expect(inView.styles).toEqual([expect.stringContaining('col-resize')]));
  expect(act('up', 170, { button: 'left' })).toBe('page');
  expect(act('move', 180)).toBe('view');
  expect(page.pointerInputs).toEqual([
    { kind: 'down', x: 205, y: 60, button: 'left' },
    { kind: 'move', x: 260, y: 60 },
    { kind: 'up', x: 270, y: 60, button: 'left' },
  ]);
  // The press at 50 and the drag to 160 both leave the edge, hence the two nulls.
  expect(hovers()).toEqual([{ regionId: 7 }, { regionId: null }, { regionId: 7 }, { regionId: null }]);
  await vi.waitFor(() => expect(inView.styles).toEqual([]));
});

test.each([
  ['a release on the page', () => page.pointer({ kind: 'up', x: 0, y: 0, button: 'left' })],
  ['another document', () => surfaces.documentGone!(window)],
  [
    'the loss of the focus',
    () => {
      window.act('show');
      window.act('focus');
      fake.outside(window).blur();
    },
  ],
])('a drag ends with %s', (_, end) => {
  // Registering comes before the drag, since the page's releases and the window's focus are
  // watched only while a view is registered.
  surfaces.pointer.register(surface());
  page.send('native-surfaces:set-pointer-passthrough', { active: true });
  expect(inView.pointer({ kind: 'move', x: 0, y: 0 })).toBe(false);
  end();
  expect(inView.pointer({ kind: 'move', x: 0, y: 0 })).toBe(true);
});

test('the wheel turns what lies below, where the view has nothing to scroll', () => {
  surfaces.pointer.register(surface());
  // The position shifts by the view's corner, 5 + 100 and 6 + 50, while the wheel's movement stays
  // as it is.
  inView.pointer({ kind: 'wheel', x: 5, y: 6, movementY: 120 });
  expect(page.pointerInputs).toEqual([{ kind: 'wheel', x: 105, y: 56, movementY: 120 }]);
});

test('a list of edges with a fault in it is ignored as a whole', () => {
  surfaces.pointer.register(surface());
  sendRegions(edge);
  // One broken rule each: an empty width, a fraction, an id below 1 and an unknown cursor.
  for (const fault of [{ width: 0 }, { x: 0.5 }, { id: 0 }, { cursor: 'pointer' }]) {
    sendRegions(edge, { ...edge, ...fault });
  }
  // One more than the 64 regions that a list may have.
  sendRegions(...Array.from({ length: 65 }, () => edge));
  inView.pointer({ kind: 'move', x: 105, y: 10 });
  expect(hovers()).toEqual([{ regionId: 7 }]);
});

test.each([
  [
    { x: 0, y: 0, width: 1280, height: 840 },
    { width: 238, height: 156 },
  ],
  [
    { x: -10.5, y: 100.2, width: 300.4, height: 200 },
    { width: 104, height: 72 },
  ],
  [
    { x: 5, y: 5, width: 2, height: 2 },
    { width: 1, height: 1 },
  ],
  [{ x: 1280, y: 0, width: 10, height: 10 }, null],
  [{ x: 0, y: 0, width: 10 }, null],
])('the preview of %j is %j', async (area, expected) => {
  // The single byte 1 is "AQ==" in base64. In the second case the area is cut to 290 by 201
  // pixels, and 0.36 of that rounds to 104 by 72.
  page.picture = new Uint8Array([1]);
  const preview = await page.request('pane-preview:capture', area);
  expect(preview).toEqual(expected && { dataUrl: 'data:image/png;base64,AQ==', ...expected });
});
