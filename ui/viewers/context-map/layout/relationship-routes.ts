import { roundToHundredths } from '../document/context-map-document.ts';
import type { ScenePoint } from './disclosure-tree.ts';
import { RADIAL_RELATIONSHIP_RING_GAP } from './radial-layout.ts';

/*
 * The lines between nodes, as path data in scene units. Each depends only on its own two ends, so that a node can move
 * without the others.
 */

export interface RelationshipRouteRect {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

export interface RelationshipRoutingInput {
  readonly id: string;
  readonly source: RelationshipRouteRect;
  readonly sourceId: string;
  readonly target: RelationshipRouteRect;
  readonly targetId: string;
}

export interface StraightRelationshipRoute {
  readonly id: string;
  readonly path: string;
}

export interface RadialRelationshipRoutePoint {
  readonly angle: number;
  readonly radius: number;
}

export interface RadialRelationshipRoutingInput {
  readonly id: string;
  readonly center: ScenePoint;
  readonly source: RadialRelationshipRoutePoint;
  readonly target: RadialRelationshipRoutePoint;
}

export interface LayeredRelationshipRoutePoint extends ScenePoint {
  /** How far above or below the centre the line ends. */
  readonly inset: number;
}

export interface LayeredRelationshipRoutingInput {
  readonly id: string;
  readonly source: LayeredRelationshipRoutePoint;
  readonly target: LayeredRelationshipRoutePoint;
}

export const ROOT_INSET = 38;
export const NODE_INSET = 18;
const LINK_INSET = 20;

/** From the border of one glyph to that of the other. */
export function routeStraightRelationships(
  inputs: readonly RelationshipRoutingInput[],
): readonly StraightRelationshipRoute[] {
  return inputs.map(({ id, source, target }) => {
    const from = getRectEdgePoint(source, getCenter(target));
    const to = getRectEdgePoint(target, getCenter(source));
    return { id, path: `M ${write(from)} L ${write(to)}` };
  });
}

/** Out along the parent's ray, along a circle between both rings, and out along the child's ray. */
export function routeRadialHierarchyRelationships(
  inputs: readonly RadialRelationshipRoutingInput[],
): readonly StraightRelationshipRoute[] {
  return inputs.map(({ id, center, source, target }) => {
    const at = (radius: number, angle: number): string =>
      write({ x: center.x + Math.cos(angle) * radius, y: center.y + Math.sin(angle) * radius });
    const isFromRoot = source.radius === 0;
    const sourceAngle = isFromRoot ? target.angle : source.angle;
    const startRadius = Math.min(target.radius, source.radius + (isFromRoot ? ROOT_INSET : NODE_INSET));
    const endRadius = Math.max(startRadius, target.radius - (target.radius === 0 ? ROOT_INSET : NODE_INSET));
    const start = at(startRadius, sourceAngle);
    const end = at(endRadius, target.angle);
    const turn = takeShorterWay(target.angle - sourceAngle);
    if (isFromRoot || Math.abs(turn) < 0.0001) return { id, path: `M ${start} L ${end}` };

    const middle = getBranchRadius(source, target);
    const radius = roundToHundredths(middle);
    const arc = `A ${radius} ${radius} 0 0 ${turn >= 0 ? 1 : 0} ${at(middle, sourceAngle + turn)}`;
    return { id, path: `M ${start} L ${at(middle, sourceAngle)} ${arc} L ${end}` };
  });
}

/** In the middle between two rings; of a ring that is far away near to it, or thousands of lines would fill the way there. */
function getBranchRadius(source: RadialRelationshipRoutePoint, target: RadialRelationshipRoutePoint): number {
  return Math.max((source.radius + target.radius) / 2, target.radius - RADIAL_RELATIONSHIP_RING_GAP / 2);
}

/** The same lines from one parent to all its children, in which what they share is drawn once. */
export function routeRadialBranches(
  center: ScenePoint,
  source: RadialRelationshipRoutePoint,
  targets: readonly RadialRelationshipRoutePoint[],
): string {
  if (source.radius === 0 || targets.length === 1) {
    const inputs = targets.map((target) => ({ id: '', center, source, target }));
    return routeRadialHierarchyRelationships(inputs)
      .map(({ path }) => path)
      .join(' ');
  }
  const at = (radius: number, angle: number): string =>
    write({ x: center.x + Math.cos(angle) * radius, y: center.y + Math.sin(angle) * radius });
  const radius = roundToHundredths(getBranchRadius(source, targets[0]!));
  const arcTo = (angle: number): string => `A ${radius} ${radius} 0 0 1 ${at(radius, angle)}`;
  const angles = [source.angle, ...targets.map(({ angle }) => angle)].toSorted((one, other) => one - other);
  const trunk = `M ${at(source.radius + NODE_INSET, source.angle)} L ${at(radius, source.angle)}`;
  const arcs = `M ${at(radius, angles[0]!)} ${arcTo(source.angle)} ${arcTo(angles.at(-1)!)}`;
  const spokes = targets.map(
    ({ angle, radius: end }) => `M ${at(radius, angle)} L ${at(end - NODE_INSET, angle)}`,
  );
  return [trunk, arcs, ...spokes].join(' ');
}

/** A curve that leans towards the middle. */
export function routeRadialReferenceRelationship(
  source: ScenePoint,
  target: ScenePoint,
  center: ScenePoint,
): string {
  const middle = { x: (source.x + target.x) / 2, y: (source.y + target.y) / 2 };
  const control = {
    x: middle.x + (center.x - middle.x) * 0.28,
    y: middle.y + (center.y - middle.y) * 0.28,
  };
  const from = movePointToward(source, control, target, LINK_INSET);
  const to = movePointToward(target, control, source, LINK_INSET);
  return `M ${write(from)} Q ${write(control)} ${write(to)}`;
}

/** Down, across in the middle between two rows, and down. */
export function routeLayeredHierarchyRelationships(
  inputs: readonly LayeredRelationshipRoutingInput[],
): readonly StraightRelationshipRoute[] {
  return inputs.map(({ id, source, target }) => {
    const start = { x: source.x, y: source.y + source.inset };
    const end = { x: target.x, y: target.y - target.inset };
    const y = (start.y + end.y) / 2;
    const isStraight = Math.abs(start.x - end.x) < 0.001;
    const way = isStraight ? '' : `L ${write({ x: start.x, y })} L ${write({ x: end.x, y })} `;
    return { id, path: `M ${write(start)} ${way}L ${write(end)}` };
  });
}

/** The same lines from one parent to all its children, in which what they share is drawn once. */
export function routeLayeredBranches(
  source: LayeredRelationshipRoutePoint,
  targets: readonly LayeredRelationshipRoutePoint[],
): string {
  const start = { x: source.x, y: source.y + source.inset };
  const y = (start.y + targets[0]!.y - targets[0]!.inset) / 2;
  const places = [source.x, ...targets.map(({ x }) => x)].toSorted((one, other) => one - other);
  const spokes = targets.map(
    ({ x, y: end, inset }) => `M ${write({ x, y })} L ${write({ x, y: end - inset })}`,
  );
  const bar = `M ${write({ x: places[0]!, y })} L ${write({ x: places.at(-1)!, y })}`;
  return [`M ${write(start)} L ${write({ x: start.x, y })}`, bar, ...spokes].join(' ');
}

export function routeLayeredReferenceRelationship(source: ScenePoint, target: ScenePoint): string {
  const y = (source.y + target.y) / 2;
  const first = { x: source.x, y };
  const second = { x: target.x, y };
  const from = movePointToward(source, first, target, LINK_INSET);
  const to = movePointToward(target, second, source, LINK_INSET);
  return `M ${write(from)} C ${write(first)} ${write(second)} ${write(to)}`;
}

const write = ({ x, y }: ScenePoint): string => `${roundToHundredths(x)} ${roundToHundredths(y)}`;

const getCenter = ({ left, top, width, height }: RelationshipRouteRect): ScenePoint => ({
  x: left + width / 2,
  y: top + height / 2,
});

/** Where the way from the centre to another point leaves the rectangle. */
function getRectEdgePoint(rect: RelationshipRouteRect, toward: ScenePoint): ScenePoint {
  const center = getCenter(rect);
  const dx = toward.x - center.x;
  const dy = toward.y - center.y;
  if (dx === 0 && dy === 0) return center;
  const share = Math.min(rect.width / 2 / Math.abs(dx), rect.height / 2 / Math.abs(dy)); // one may be infinite
  return { x: center.x + dx * share, y: center.y + dy * share };
}

/** Never more than half a turn; exactly half a turn goes clockwise. */
function takeShorterWay(turn: number): number {
  let shorter = turn;
  while (shorter > Math.PI) shorter -= 2 * Math.PI;
  while (shorter <= -Math.PI) shorter += 2 * Math.PI;
  return shorter;
}

/** At most half the way, so that the ends of a short line don't pass each other. */
function movePointToward(
  point: ScenePoint,
  preferred: ScenePoint,
  fallback: ScenePoint,
  most: number,
): ScenePoint {
  const isApart = (other: ScenePoint): boolean => Math.hypot(other.x - point.x, other.y - point.y) > 0.001;
  const goal = isApart(preferred) ? preferred : fallback;
  if (!isApart(goal)) return point;
  const distance = Math.hypot(goal.x - point.x, goal.y - point.y);
  const share = Math.min(most, distance / 2) / distance;
  return { x: point.x + (goal.x - point.x) * share, y: point.y + (goal.y - point.y) * share };
}
