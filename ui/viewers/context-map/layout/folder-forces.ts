/** A folder on the canvas while its place is looked for. `x` and `y` are those of its centre. */
export interface SceneNode {
  readonly id: string;
  readonly width: number;
  readonly height: number;
  x: number;
  y: number;
  vx: number;
  vy: number;
  /** Somebody has put it there. */
  readonly isPinned: boolean;
}

interface Area {
  readonly width: number;
  readonly height: number;
}

const RELATIONSHIP_FORCE_ITERATIONS = 42;
/** Beyond them, comparing all pairs would take too long. */
const MAX_SIMULATED_FOLDERS = 180;
const AREA_MARGIN = 28;
const COLLISION_PASSES = 18;

/**
 * Links pull two folders together, and all push each other apart. `weights` counts the links of two folders by their
 * places in the list, as "0 1".
 */
export function simulateFolderScene(
  folders: readonly SceneNode[],
  area: Area,
  weights: ReadonlyMap<string, number>,
  gap: number,
): void {
  if (folders.length > MAX_SIMULATED_FOLDERS) {
    arrangeDenseFolderGrid(folders, area.width, gap);
    return;
  }
  const share = folders.length > 120 ? 12 : folders.length > 60 ? 24 : RELATIONSHIP_FORCE_ITERATIONS;
  for (let iteration = 0; iteration < share; iteration += 1) {
    const forces = folders.map(() => ({ x: 0, y: 0 }));
    for (const [index, left] of folders.entries()) {
      for (let other = index + 1; other < folders.length; other += 1) {
        const weight = weights.get(`${index} ${other}`) ?? 0;
        const { x, y } = getPairForce(left, folders[other]!, weight, gap);
        forces[index]!.x += x;
        forces[index]!.y += y;
        forces[other]!.x -= x;
        forces[other]!.y -= y;
      }
    }
    for (const [index, folder] of folders.entries()) {
      const force = forces[index]!;
      folder.vx = (folder.vx + force.x + (area.width / 2 - folder.x) * 0.0025) * 0.72;
      folder.vy = (folder.vy + force.y + (area.height / 2 - folder.y) * 0.0025) * 0.72;
      folder.x = keepInside(folder.x + folder.vx, folder.width, area.width);
      folder.y = keepInside(folder.y + folder.vy, folder.height, area.height);
    }
  }
  separateFolders(folders, gap);
  moveIntoScene(folders);
}

/** What pushes the left one; the right one is pushed as hard the other way. */
function getPairForce(left: SceneNode, right: SceneNode, weight: number, gap: number) {
  const dx = right.x - left.x || stablePairDirection(left.id, right.id);
  const dy = right.y - left.y || stablePairDirection(right.id, left.id);
  const distance = Math.max(1, Math.hypot(dx, dy));
  let pull = -34_000 / (distance ** 2 + 80);
  if (weight > 0) {
    const desired = 150 + Math.max(left.width, left.height) / 2 + Math.max(right.width, right.height) / 2;
    pull += (distance - desired) * (0.006 + Math.min(0.018, Math.log2(weight + 1) * 0.003));
  }
  const force = { x: (dx / distance) * pull, y: (dy / distance) * pull };
  const overlapX = (left.width + right.width) / 2 + gap - Math.abs(dx);
  const overlapY = (left.height + right.height) / 2 + gap - Math.abs(dy);
  if (overlapX > 0 && overlapY > 0) {
    if (overlapX < overlapY) force.x -= Math.sign(dx) * overlapX * 0.12;
    else force.y -= Math.sign(dy) * overlapY * 0.12;
  }
  return force;
}

/** 1 or -1, always the same for two folders, so that they part also when both stand in one point. */
function stablePairDirection(first: string, second: string): number {
  let hash = 0;
  for (const character of `${first}\0${second}`) hash = (hash * 31 + character.charCodeAt(0)) | 0;
  return hash % 2 === 0 ? 1 : -1;
}

function keepInside(center: number, size: number, most: number): number {
  const least = AREA_MARGIN + size / 2;
  return least > most - least ? most / 2 : Math.min(most - least, Math.max(least, center));
}

/** Moves folders apart that are nearer than the gap. Those that somebody has put there stay. */
export function separateFolders(folders: readonly SceneNode[], gap: number): void {
  for (let pass = 0; pass < COLLISION_PASSES; pass += 1) {
    let hasMoved = false;
    for (const [index, left] of folders.entries()) {
      for (let other = index + 1; other < folders.length; other += 1) {
        hasMoved = separatePair(left, folders[other]!, gap) || hasMoved;
      }
    }
    if (!hasMoved) return;
  }
  moveBelowEachOther(folders, gap);
}

/** For the few scenes in which pushing has no end: from above, every folder goes below those that it touches. */
function moveBelowEachOther(folders: readonly SceneNode[], gap: number): void {
  const placed = folders.filter(({ isPinned }) => isPinned);
  const others = folders.filter(({ isPinned }) => !isPinned);
  for (const folder of others.toSorted(
    (one, other) => one.y - one.height / 2 - (other.y - other.height / 2),
  )) {
    for (const above of placed.toSorted((one, other) => one.y - other.y)) {
      const isBeside = Math.abs(folder.x - above.x) >= (folder.width + above.width) / 2;
      const distance = (folder.height + above.height) / 2;
      if (!isBeside && Math.abs(folder.y - above.y) < distance) folder.y = above.y + distance + gap;
    }
    placed.push(folder);
  }
}

function separatePair(left: SceneNode, right: SceneNode, gap: number): boolean {
  const dx = right.x - left.x;
  const dy = right.y - left.y;
  const overlapX = (left.width + right.width) / 2 + gap - Math.abs(dx);
  const overlapY = (left.height + right.height) / 2 + gap - Math.abs(dy);
  if (overlapX <= 0 || overlapY <= 0 || (left.isPinned && right.isPinned)) return false;
  const axis = overlapX < overlapY ? 'x' : 'y';
  const distance = (Math.min(overlapX, overlapY) + 0.5) * ((axis === 'x' ? dx : dy) < 0 ? -1 : 1);
  const leftShare = left.isPinned ? 0 : right.isPinned ? 1 : 0.5;
  left[axis] -= distance * leftShare;
  right[axis] += distance * (1 - leftShare);
  return true;
}

/** Folders that were pushed over the upper or left edge take all others along. */
function moveIntoScene(folders: readonly SceneNode[]): void {
  for (const [axis, side] of [
    ['x', 'width'],
    ['y', 'height'],
  ] as const) {
    const outside = folders.reduce(
      (most, folder) => Math.max(most, AREA_MARGIN - folder[axis] + folder[side] / 2),
      0,
    );
    for (const folder of folders) folder[axis] += outside;
  }
}

/** Row by row, from the upper left. */
function arrangeDenseFolderGrid(folders: readonly SceneNode[], width: number, gap: number): void {
  let [x, y, rowHeight] = [AREA_MARGIN, AREA_MARGIN, 0];
  for (const folder of folders) {
    if (x > AREA_MARGIN && x + folder.width > width - AREA_MARGIN) {
      x = AREA_MARGIN;
      y += rowHeight + gap;
      rowHeight = 0;
    }
    folder.x = x + folder.width / 2;
    folder.y = y + folder.height / 2;
    x += folder.width + gap;
    rowHeight = Math.max(rowHeight, folder.height);
  }
}
