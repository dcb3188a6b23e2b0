import type { Size } from '../port.ts';
import type { BrowserWindowInfo, Controller } from './controller.ts';

type Area = Pick<BrowserWindowInfo, 'left' | 'top' | 'width' | 'height'>;
interface Screen {
  readonly isPrimary: boolean;
  readonly workArea: Area;
}

/** About the height of one. */
const TITLE_BAR = 32;

/** In the middle of the screen, and beside a window that would vanish under this one, as long as there is room. */
export async function findPlace(controller: Controller, size: Size, ownId: number): Promise<Area> {
  const middle = await findMiddle(controller, size);
  const screens = await listScreens(controller);
  const windows = await controller.call<readonly BrowserWindowInfo[]>('windows.getAll');
  const others = windows.filter(({ id, state }) => id !== ownId && state !== 'minimized');
  const isOver = (place: Area) => (other: Area) =>
    Math.abs(other.left - place.left) < TITLE_BAR && Math.abs(other.top - place.top) < TITLE_BAR;
  const hasRoom = ({ left, top, width, height }: Area) =>
    screens.some(({ workArea }) => contains(workArea, { left: left + width, top: top + height }));

  let place = middle;
  while (others.some(isOver(place))) {
    place = { ...place, left: place.left + TITLE_BAR, top: place.top + TITLE_BAR };
    if (!hasRoom(place)) return middle;
  }
  return place;
}

/**
 * Where a window of this size stands in the middle of another one, or of the screen when that cannot be seen. All of it
 * is in sight: the browser refuses to put a window where less than half of it would be, and one that is larger than the
 * screen is made to fit.
 */
export async function findMiddle(
  controller: Controller,
  size: Size,
  windowId: number | null = null,
): Promise<Area> {
  const screens = await listScreens(controller);
  const window = windowId === null ? null : await controller.call<Area>('windows.get', windowId);
  const shown = window && screens.find(({ workArea }) => contains(workArea, middleOf(window)));
  const screen = shown ?? screens.find(({ isPrimary }) => isPrimary) ?? screens[0];
  if (!screen) throw new Error('The browser knows of no screen.');
  const { workArea } = screen;
  const { left, top } = middleOf(shown ? window : workArea);
  const width = Math.min(size.width, workArea.width);
  const height = Math.min(size.height, workArea.height);
  const keepWithin = (place: number, first: number, last: number) =>
    Math.min(Math.max(Math.round(place), first), last);
  return {
    left: keepWithin(left - width / 2, workArea.left, workArea.left + workArea.width - width),
    top: keepWithin(top - height / 2, workArea.top, workArea.top + workArea.height - height),
    width,
    height,
  };
}

/** Some systems draw the title bar above what the browser counts as the window, so it has room of its own. */
async function listScreens(controller: Controller): Promise<readonly Screen[]> {
  const screens = await controller.call<readonly Screen[]>('system.display.getInfo');
  return screens.map(({ isPrimary, workArea: { top, height, ...sides } }) => ({
    isPrimary,
    workArea: { ...sides, top: top + TITLE_BAR, height: height - TITLE_BAR },
  }));
}

export function atLeast(size: Size, minimum: Size): Size {
  return { width: Math.max(size.width, minimum.width), height: Math.max(size.height, minimum.height) };
}

function middleOf({ left, top, width, height }: Area): { left: number; top: number } {
  return { left: left + width / 2, top: top + height / 2 };
}

function contains(area: Area, { left, top }: { left: number; top: number }): boolean {
  return (
    left >= area.left && left < area.left + area.width && top >= area.top && top < area.top + area.height
  );
}
