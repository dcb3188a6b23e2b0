import { useLayoutEffect, useMemo, useRef, useState, type CSSProperties, type ReactNode } from 'react';
import type { FolderRelationshipProjection } from '../graph/folder-relationship-projection.ts';
import { isContextMapReferenceVisible } from '../graph/line-filters.ts';
import { arrangeScene, type NodeOffsets } from '../layout/scene-layout.ts';
import { MapCanvas } from './map-canvas.tsx';
import { RelationshipNodeLayout } from './relationship-nodes.tsx';
import { createSceneLines } from './scene-lines.ts';
import type { TreeCanvasProps } from './tree-canvases.tsx';
import { useNodeDrag } from './use-node-drag.ts';
import { MIN_SCALE } from './wheel-gesture.ts';

interface RelationshipCanvasProps extends TreeCanvasProps, FolderRelationshipProjection {
  readonly manualOffsetsByNode: NodeOffsets;
  /** Hears of the node that somebody has dragged, when it is dropped. */
  readonly onManualOffsetsChange: (moved: NodeOffsets) => void;
  readonly onDraggingChange: (isDragging: boolean) => void;
}

/** With more links than this, nodes don't glide: their lines would have to be measured in every frame. */
const MAX_ANIMATED_EDGES = 250;
/** As long as nodes glide in the style sheet. */
const GLIDE_MS = 240;

/** The layout that somebody can arrange: folders open where they stand, and all nodes can be dragged. */
export function RelationshipCanvas(props: RelationshipCanvasProps): ReactNode {
  const { edges, expandedFolderPaths, graph, lineFilters, relationshipCountByNode, manualOffsetsByNode } =
    props;
  const { fileIconTheme, onToggleFolder, onManualOffsetsChange, onDraggingChange } = props;
  const { childrenByFolderPath, rootNodes: nodes } = graph;
  const world = useRef<HTMLDivElement>(null);
  const scene = useMemo(
    () =>
      arrangeScene({
        nodes,
        childrenByFolderPath,
        edges,
        relationshipCountByNode,
        expandedFolderPaths,
        manualOffsetsByNode,
      }),
    [nodes, childrenByFolderPath, edges, relationshipCountByNode, expandedFolderPaths, manualOffsetsByNode],
  );
  const places = useMemo(
    () =>
      new Map(
        [...scene.positions].map(([path, { x, y }]) => {
          const offset = manualOffsetsByNode.get(path);
          return [path, { x: x + (offset?.x ?? 0), y: y + (offset?.y ?? 0) }];
        }),
      ),
    [scene, manualOffsetsByNode],
  );
  const shown = useMemo(
    () => edges.filter((edge) => isContextMapReferenceVisible(edge, lineFilters)),
    [edges, lineFilters],
  );
  const isAnimated = edges.length <= MAX_ANIMATED_EDGES;

  const [lines] = useState(createSceneLines);
  const drag = useNodeDrag({
    lines,
    offsets: manualOffsetsByNode,
    onDrop: onManualOffsetsChange,
    onDraggingChange,
  });
  const drawing = useMemo(
    () => (
      <>
        <svg className="folder-relationship-lines" width={scene.width} height={scene.height} aria-hidden>
          {shown.map(({ sourceId, targetId, count, bidirectional }) => (
            <g
              key={`${sourceId}:${targetId}`}
              className="folder-relationship-edge"
              data-source-id={sourceId}
              data-target-id={targetId}
              data-bidirectional={bidirectional || undefined}
              style={{ '--relationship-strength': Math.min(3, 1 + Math.log2(count)) } as CSSProperties}
            >
              <path className="folder-relationship-line-core" />
            </g>
          ))}
        </svg>
        <RelationshipNodeLayout
          className="folder-relationship-grid"
          nodes={nodes}
          depth={0}
          sceneLayout={scene}
          isAnimated={isAnimated}
          edges={edges}
          relationshipCountByNode={relationshipCountByNode}
          childrenByFolderPath={childrenByFolderPath}
          expandedFolderPaths={expandedFolderPaths}
          offsets={manualOffsetsByNode}
          fileIconTheme={fileIconTheme}
          onToggleFolder={onToggleFolder}
        />
      </>
    ),
    [
      shown,
      scene,
      nodes,
      isAnimated,
      edges,
      relationshipCountByNode,
      childrenByFolderPath,
      expandedFolderPaths,
      manualOffsetsByNode,
      fileIconTheme,
      onToggleFolder,
    ],
  );
  useLayoutEffect(
    () =>
      lines.follow({ element: world.current!, edges: shown, drawing, glideMs: isAnimated ? GLIDE_MS : 0 }),
    [lines, drawing, shown, isAnimated],
  );
  return (
    <MapCanvas
      viewRole="context-map:canvas"
      worldClassName="folder-relationship-world"
      width={scene.width}
      height={scene.height}
      places={places}
      openFolders={expandedFolderPaths}
      minScale={MIN_SCALE}
      areNodesGliding={isAnimated}
      isDragging={drag.isDragging}
    >
      <div ref={world} className="folder-relationship-scene" role="presentation" {...drag.handlers}>
        {drawing}
      </div>
    </MapCanvas>
  );
}
