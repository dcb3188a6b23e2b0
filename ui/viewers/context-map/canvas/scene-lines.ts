import { normalizeNodePath } from '../graph/folder-relationship-graph.ts';
import type { FolderRelationshipEdge } from '../graph/folder-relationship-projection.ts';
import type { ScenePoint } from '../layout/disclosure-tree.ts';
import {
  routeStraightRelationships,
  type RelationshipRouteRect,
  type RelationshipRoutingInput,
} from '../layout/relationship-routes.ts';

interface DrawnScene {
  readonly element: HTMLElement;
  readonly edges: readonly FolderRelationshipEdge[];
  /** What was drawn into it; another one means that nodes may stand elsewhere. */
  readonly drawing: unknown;
  /** How long its nodes are on their way there. */
  readonly glideMs: number;
}

/** Draws the lines between the glyphs, wherever the style sheet has put them. */
export interface SceneLines {
  /** Draws them at once, and in every frame as long as their nodes glide. The returned function ends that. */
  follow(scene: DrawnScene): () => void;
  /** The returned function moves the lines of the node and of all in it along with it. */
  startMoving(nodePath: string): (distance: ScenePoint) => void;
}

export function createSceneLines(): SceneLines {
  let scene: HTMLElement | null = null;
  let shown: readonly FolderRelationshipEdge[] = [];
  /** By the path of each card, and by both ends of each line: names may hold anything that a selector may not. */
  let cards: ReadonlyMap<string, Element> = new Map();
  let paths: ReadonlyMap<string, SVGPathElement> = new Map();

  function findElements(within: HTMLElement): void {
    const found = [...within.querySelectorAll<HTMLElement>('.folder-relationship-card')];
    cards = new Map(found.map((card) => [card.dataset['nodePath'] ?? '', findGlyph(card)]));
    const lines = [...within.querySelectorAll<SVGGElement>('.folder-relationship-edge')];
    paths = new Map(
      lines.map((line) => {
        const { sourceId = '', targetId = '' } = line.dataset;
        return [`${sourceId}\0${targetId}`, line.firstElementChild as SVGPathElement];
      }),
    );
  }

  function measure(edges: readonly FolderRelationshipEdge[]): readonly RelationshipRoutingInput[] {
    if (!scene) return [];
    const corner = scene.getBoundingClientRect();
    const scale = corner.width / scene.offsetWidth || 1;
    const rects = new Map<string, RelationshipRouteRect | null>();
    function measureGlyph(id: string): RelationshipRouteRect | null {
      if (!rects.has(id)) {
        const glyph = cards.get(id)?.getBoundingClientRect();
        rects.set(id, glyph ? toRelationshipRouteRect(glyph, corner, scale) : null);
      }
      return rects.get(id)!;
    }
    return edges.flatMap(({ sourceId, targetId }) => {
      const source = measureGlyph(sourceId);
      const target = measureGlyph(targetId);
      return source && target ? [{ id: `${sourceId}\0${targetId}`, source, sourceId, target, targetId }] : [];
    });
  }

  function draw(inputs: readonly RelationshipRoutingInput[]): void {
    for (const { id, path } of routeStraightRelationships(inputs)) paths.get(id)?.setAttribute('d', path);
  }

  return Object.freeze({
    follow({ element, edges, glideMs }: DrawnScene) {
      scene = element;
      shown = edges;
      findElements(element);
      const end = performance.now() + glideMs;
      let frame = 0;
      const drawNow = (): void => draw(measure(shown));
      const drawFrame = (): void => {
        drawNow();
        if (performance.now() < end) frame = requestAnimationFrame(drawFrame);
      };
      drawFrame();
      element.addEventListener('transitionend', drawNow); // on a busy machine they glide longer
      // Fonts that load late, for one, change what stands where.
      const observer = new ResizeObserver(drawNow);
      for (const group of element.querySelectorAll('.folder-relationship-group')) observer.observe(group);
      return () => {
        cancelAnimationFrame(frame);
        element.removeEventListener('transitionend', drawNow);
        observer.disconnect();
      };
    },
    startMoving(nodePath: string) {
      const moves = (id: string): boolean => isAtOrIn(id, nodePath);
      const inputs = measure(shown.filter(({ sourceId, targetId }) => moves(sourceId) || moves(targetId)));
      return (distance: ScenePoint) =>
        draw(
          inputs.map((input) => ({
            ...input,
            source: moves(input.sourceId) ? moveRect(input.source, distance) : input.source,
            target: moves(input.targetId) ? moveRect(input.target, distance) : input.target,
          })),
        );
    },
  });
}

const isAtOrIn = (id: string, nodePath: string): boolean =>
  `${normalizeNodePath(id)}/`.startsWith(`${normalizeNodePath(nodePath)}/`);

const findGlyph = (card: HTMLElement): Element =>
  card.querySelector('.folder-relationship-card-icon svg') ?? card;

const toRelationshipRouteRect = (
  { left, top, width, height }: DOMRect,
  corner: DOMRect,
  scale: number,
): RelationshipRouteRect => ({
  left: (left - corner.left) / scale,
  top: (top - corner.top) / scale,
  width: width / scale,
  height: height / scale,
});

const moveRect = (rect: RelationshipRouteRect, { x, y }: ScenePoint): RelationshipRouteRect => ({
  ...rect,
  left: rect.left + x,
  top: rect.top + y,
});
