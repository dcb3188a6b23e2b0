import { useLayoutEffect, useMemo, useReducer, useState } from 'react';
import type { MapNode, MapScene } from '../layout/map-scene.ts';
import { isInSight, type Sight } from './sight.ts';

interface ShownNodes {
  /** Those that are elements of their own, in the order of the scene. */
  readonly cards: readonly MapNode[];
  /** Those of them that are there to be seen, and not only for the keyboard. */
  readonly seen: ReadonlySet<MapNode>;
  /** Where the others are. */
  readonly dots: readonly MapNode[];
}

/** From afar; so many still have room for a glyph. */
const MAX_FAR_CARDS = 300;
/** Of new ones in a frame. */
const CARDS_PER_FRAME = 40;

/** What they take up, in pixels. */
const NAME = { width: 120, height: 44 };
const DOT_SIZE = 4;

const isFolder = ({ node }: MapNode): boolean => node.type === 'folder';

/** `kept` are shown wherever they are. */
export function useShownNodes(scene: MapScene, sight: Sight | null, kept: ReadonlySet<string>): ShownNodes {
  const { nodes } = scene;
  const seen = useMemo(() => (sight ? nodes.filter((place) => isInSight(place, sight)) : []), [nodes, sight]);
  const isCrowded = sight?.detail === 'dots' || (sight?.detail === 'far' && seen.length > MAX_FAR_CARDS);
  const unit = sight?.unit ?? 1;
  const dots = useMemo(
    () =>
      isCrowded
        ? thinOut(
            nodes.filter(({ frame }) => !frame),
            unit,
          )
        : [],
    [nodes, isCrowded, unit],
  );
  const named = useMemo(
    () => new Set(isCrowded ? chooseNamed(seen.filter(isFolder), unit) : seen),
    [seen, isCrowded, unit],
  );
  const wanted = useMemo(
    () => nodes.filter((place) => named.has(place) || kept.has(place.node.path)),
    [nodes, named, kept],
  );
  return { cards: useGradually(wanted), seen: named, dots };
}

/** Those with room for their names, the nearest to the map's folder first. */
function chooseNamed(folders: readonly MapNode[], unit: number): readonly MapNode[] {
  const chosen: MapNode[] = [];
  for (const folder of folders.toSorted((one, other) => one.depth - other.depth)) {
    const covers = ({ x, y }: MapNode): boolean =>
      Math.abs(x - folder.x) * unit < NAME.width && Math.abs(y - folder.y) * unit < NAME.height;
    if (folder.frame || !chosen.some(covers)) chosen.push(folder);
  }
  return chosen;
}

/** Of those that lie on top of each other only the first. */
function thinOut(nodes: readonly MapNode[], unit: number): readonly MapNode[] {
  const taken = new Set<string>();
  return nodes.filter(({ x, y }) => {
    const place = `${Math.floor((x * unit) / DOT_SIZE)} ${Math.floor((y * unit) / DOT_SIZE)}`;
    const isFree = !taken.has(place);
    taken.add(place);
    return isFree;
  });
}

/** Hundreds of new ones take longer than a frame: they come in the next ones. */
function useGradually(wanted: readonly MapNode[]): readonly MapNode[] {
  const [drawn] = useState(() => new Set<string>());
  const [, drawMore] = useReducer((count: number) => count + 1, 0);
  const missing = wanted.filter(({ node }) => !drawn.has(node.path));
  const late = new Set(missing.slice(CARDS_PER_FRAME));
  const shown = late.size === 0 ? wanted : wanted.filter((place) => !late.has(place));
  useLayoutEffect(() => {
    drawn.clear();
    for (const { node } of shown) drawn.add(node.path);
    if (late.size === 0) return;
    const frame = requestAnimationFrame(drawMore);
    return () => cancelAnimationFrame(frame);
  });
  return shown;
}
