/*
 * Draws a folder relationship graph as a tree, radial or layered, with one component factory
 * serving both. A style object supplies what differs between them: the layout, the root's place,
 * the padding and the routes of the lines. Each canvas builds a scene from the graph and the
 * expanded folders and hands its size, places and bounds to MapCanvas, with the drawing as
 * children. The drawing is an SVG of lines followed by an element for each node. Clicking a folder
 * below the root calls onToggleFolder, and a new expandedFolderPaths then leads to a new scene.
 */
import { memo, useId, useMemo, type CSSProperties, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DataNode } from '../../../core/data-node.ts';
import type { FileIconThemeId } from '../../../kit/file-icons/file-icon-model.ts';
import type { FolderRelationshipGraph } from '../graph/folder-relationship-graph.ts';
import type { FolderRelationshipEdge } from '../graph/folder-relationship-projection.ts';
import { isContextMapReferenceVisible, type ContextMapLineFilterState } from '../graph/line-filters.ts';
import type { RadialRelationshipHierarchyEdge, ScenePoint } from '../layout/disclosure-tree.ts';
import { buildLayeredRelationshipSceneLayout } from '../layout/layered-layout.ts';
import {
  buildRadialRelationshipSceneLayout,
  type RadialRelationshipLayoutNode,
  type RadialRelationshipSceneLayout,
} from '../layout/radial-layout.ts';
import {
  NODE_INSET,
  ROOT_INSET,
  routeLayeredHierarchyRelationships,
  routeLayeredReferenceRelationship,
  routeRadialHierarchyRelationships,
  routeRadialReferenceRelationship,
} from '../layout/relationship-routes.ts';
import { getVisibleBounds } from './fit-viewport.ts';
import { MapCanvas } from './map-canvas.tsx';
import { NodeContent } from './node-content.tsx';

export interface TreeCanvasProps {
  readonly edges: readonly FolderRelationshipEdge[];
  readonly expandedFolderPaths: ReadonlySet<string>;
  readonly fileIconTheme: FileIconThemeId;
  readonly graph: FolderRelationshipGraph;
  readonly lineFilters: ContextMapLineFilterState;
  /** The same at every render. */
  readonly onToggleFolder: (folder: DataNode) => void;
}

interface TreeNodePlace extends ScenePoint {
  readonly node: DataNode;
  readonly depth: number;
}

interface TreeScene<Place extends TreeNodePlace> {
  readonly width: number;
  readonly height: number;
  readonly nodes: readonly Place[];
  /**
   * Looked up with the sourceId and targetId of both hierarchy and reference edges, so its keys
   * have to be the ids that those edges carry. An end without an entry makes its line vanish
   * without an error.
   */
  readonly positions: ReadonlyMap<string, Place>;
  readonly hierarchyEdges: readonly RadialRelationshipHierarchyEdge[];
}

/** How one of the two layouts differs from the other. */
interface TreeStyle<Place extends TreeNodePlace, Scene extends TreeScene<Place>> {
  /**
   * Becomes part of the class names, the view role and the id of the arrow marker, which keeps the
   * two trees apart in each of them.
   */
  readonly name: 'radial' | 'layered';
  /**
   * The input type is taken from the radial builder, so the layered builder has to accept the same
   * input.
   */
  readonly build: (input: Parameters<typeof buildRadialRelationshipSceneLayout>[0]) => Scene;
  /** The place of the root. */
  readonly getCenter: (scene: Scene) => ScenePoint;
  /** The room around the outermost nodes. */
  readonly padding: { readonly x: number; readonly y: number };
  readonly routeHierarchy: (source: Place, target: Place, scene: Scene) => string;
  readonly routeReference: (source: Place, target: Place, scene: Scene) => string;
}

/**
 * Handed to MapCanvas as the minimum scale. At 0.08 a scene 10,000 units wide takes up 800 pixels.
 */
const MIN_TREE_SCALE = 0.08;

/**
 * The factory runs once, while the module loads, so the component keeps its identity between
 * renders; calling it during a render would remount the whole tree each time. It can be called
 * above its declaration because function declarations are hoisted.
 */
export const RadialRelationshipCanvas = createTreeCanvas<
  RadialRelationshipLayoutNode,
  RadialRelationshipSceneLayout
>({
  name: 'radial',
  build: buildRadialRelationshipSceneLayout,
  getCenter: ({ center }) => center,
  padding: { x: 118, y: 118 },
  // The router takes a list of lines, so a single line goes in as a list of one and its path is
  // read from the first result.
  routeHierarchy: (source, target, { center }) =>
    routeRadialHierarchyRelationships([{ id: '', center, source, target }])[0]!.path,
  routeReference: (source, target, { center }) => routeRadialReferenceRelationship(source, target, center),
});

export const LayeredRelationshipCanvas = createTreeCanvas({
  name: 'layered',
  build: buildLayeredRelationshipSceneLayout,
  getCenter: ({ anchor }) => anchor,
  padding: { x: 118, y: 88 },
  // Only the source can be the root here: depth 0 gives it ROOT_INSET, any other depth NODE_INSET.
  // The target is treated as an ordinary node, since a hierarchy line ends at an entry of a
  // folder.
  routeHierarchy({ x, y, depth }, target) {
    const source = { x, y, inset: depth === 0 ? ROOT_INSET : NODE_INSET };
    const end = { x: target.x, y: target.y, inset: NODE_INSET };
    return routeLayeredHierarchyRelationships([{ id: '', source, target: end }])[0]!.path;
  },
  routeReference: routeLayeredReferenceRelationship,
});

function createTreeCanvas<Place extends TreeNodePlace, Scene extends TreeScene<Place>>(
  style: TreeStyle<Place, Scene>,
): (props: TreeCanvasProps) => ReactNode {
  const { name } = style;
  return function TreeCanvas({
    edges,
    expandedFolderPaths,
    graph,
    lineFilters,
    fileIconTheme,
    onToggleFolder,
  }) {
    const { folder, rootNodes, childrenByFolderPath } = graph;
    // The layout is computed again only when one of these four inputs is another object, so a
    // change to the expanded folders must come as a new set and not as a mutation of the old one.
    // The style is no dependency because it is fixed for each component that the factory makes.
    const scene = useMemo(
      () => style.build({ root: folder, rootNodes, childrenByFolderPath, expandedFolderPaths }),
      [folder, rootNodes, childrenByFolderPath, expandedFolderPaths],
    );
    const center = style.getCenter(scene);
    const bounds = useMemo(() => getVisibleBounds(scene.nodes, style.padding), [scene]);
    // React skips children that are the very same element as last time, so a render that changes
    // none of these inputs leaves lines and nodes alone. Anything new that the drawing reads has
    // to join the dependencies, or it shows stale values. Nodes are keyed by path, so one that
    // stays between two scenes keeps its DOM element and only its position changes.
    const drawing = useMemo(
      () => (
        <>
          <TreeLines style={style} scene={scene} edges={edges} lineFilters={lineFilters} />
          {scene.nodes.map(({ node, depth, x, y }) => (
            <TreeNode
              key={node.path || node.id}
              className={`folder-relationship-card folder-relationship-${name}-node`}
              node={node}
              isRoot={depth === 0}
              isExpanded={depth > 0 && node.type === 'folder' && expandedFolderPaths.has(node.path)}
              x={x}
              y={y}
              fileIconTheme={fileIconTheme}
              onToggleFolder={onToggleFolder}
            />
          ))}
        </>
      ),
      [scene, edges, lineFilters, expandedFolderPaths, fileIconTheme, onToggleFolder],
    );
    return (
      <MapCanvas
        viewRole={`context-map:${name}`}
        className={`folder-relationship-${name}-canvas`}
        worldClassName={`folder-relationship-${name}-world`}
        width={scene.width}
        height={scene.height}
        places={scene.positions}
        openFolders={expandedFolderPaths}
        center={center}
        bounds={bounds}
        minScale={MIN_TREE_SCALE}
      >
        {drawing}
      </MapCanvas>
    );
  };
}

interface TreeLinesProps<Place extends TreeNodePlace, Scene extends TreeScene<Place>> extends Pick<
  TreeCanvasProps,
  'edges' | 'lineFilters'
> {
  readonly style: TreeStyle<Place, Scene>;
  readonly scene: Scene;
}

/** Links lie below the lines from folders to their entries. */
function TreeLines<Place extends TreeNodePlace, Scene extends TreeScene<Place>>({
  style: { name, routeHierarchy, routeReference },
  scene,
  edges,
  lineFilters,
}: TreeLinesProps<Place, Scene>): ReactNode {
  // A url(#…) reference is resolved by id across the whole document, so two mounted canvases need
  // different marker ids. The colons that useId may contain are taken out to keep the reference
  // plain.
  const markerId = `context-map-${name}-reference-arrow-${useId().replaceAll(':', '')}`;
  const { width, height, positions, hierarchyEdges } = scene;
  // The filters apply to references only; hierarchy lines are drawn whatever they say.
  const shown = edges.filter((edge) => isContextMapReferenceVisible(edge, lineFilters));
  /** Nothing for a line of which one end can't be seen. */
  function draw(
    { sourceId, targetId }: RadialRelationshipHierarchyEdge,
    route: TreeStyle<Place, Scene>['routeHierarchy'],
    bidirectional = false,
  ): ReactNode {
    const source = positions.get(sourceId);
    const target = positions.get(targetId);
    // The key consists of the two ends, so within one group no two edges may share both source and
    // target. A false flag becomes undefined because React would write data-bidirectional="false",
    // which a selector for the bare attribute would still match.
    return (
      source &&
      target && (
        <path
          key={`${sourceId}:${targetId}`}
          data-source-id={sourceId}
          data-target-id={targetId}
          data-bidirectional={bidirectional || undefined}
          d={route(source, target, scene)}
        />
      )
    );
  }
  // The viewBox equals the size, so one unit of a route is one CSS pixel and the lines meet the
  // nodes, which are placed by left and top in the same coordinates. The marker's address travels
  // as a CSS variable, so that a style sheet can put the arrow on either end of a line.
  return (
    <svg
      className={`folder-relationship-${name}-lines`}
      width={width}
      height={height}
      viewBox={`0 0 ${width} ${height}`}
      aria-hidden
    >
      <ContextMapReferenceArrowMarker id={markerId} />
      <g
        className={`folder-relationship-${name}-references`}
        style={{ '--relationship-arrow': `url(#${markerId})` } as CSSProperties}
      >
        {shown.map((edge) => draw(edge, routeReference, edge.bidirectional))}
      </g>
      <g className={`folder-relationship-${name}-hierarchy`}>
        {hierarchyEdges.map((edge) => draw(edge, routeHierarchy))}
      </g>
    </svg>
  );
}

/** Its tip is where the line ends; at the beginning of a line it points backwards. */
function ContextMapReferenceArrowMarker({ id }: { readonly id: string }): ReactNode {
  // With userSpaceOnUse and a viewBox as large as the marker, the arrow stays 8 by 8 units however
  // thick the line is. The reference point (7, 4) is the tip of the path.
  return (
    <defs>
      <marker
        id={id}
        viewBox="0 0 8 8"
        markerWidth={8}
        markerHeight={8}
        refX={7}
        refY={4}
        orient="auto-start-reverse"
        markerUnits="userSpaceOnUse"
      >
        <path className="folder-relationship-reference-arrow" d="M 0.75 0.75 L 7 4 L 0.75 7.25 Z" />
      </marker>
    </defs>
  );
}

interface TreeNodeProps extends ScenePoint, Pick<TreeCanvasProps, 'fileIconTheme' | 'onToggleFolder'> {
  readonly className: string;
  readonly node: DataNode;
  readonly isRoot: boolean;
  /**
   * False for the root and for files, even when their path is among the expanded ones.
   */
  readonly isExpanded: boolean;
}

/**
 * The memo compares props one by one: after a folder opens, only nodes whose place or state
 * differs render again. This holds only while onToggleFolder and the node objects keep their
 * identity.
 */
const TreeNode = memo(
  ({
    className,
    node,
    isRoot,
    isExpanded,
    x,
    y,
    fileIconTheme,
    onToggleFolder,
  }: TreeNodeProps): ReactNode => {
    const { t } = useLocalization();
    const isFolder = node.type === 'folder';
    // Shared by the div and the button below. Flags that are false become undefined, which leaves
    // the attribute out altogether.
    const look = {
      className,
      style: { left: x, top: y },
      'data-node-path': node.path,
      'data-folder': isFolder || undefined,
      'data-root': isRoot || undefined,
      'data-expanded': isExpanded || undefined,
    };
    const content = <NodeContent node={node} fileIconTheme={fileIconTheme} iconSize={isRoot ? 30 : 24} />;
    // The root can't be collapsed and a file has nothing to open, so neither is a button or reacts
    // to a click.
    if (isRoot || !isFolder) {
      return (
        <div {...look} title={node.name}>
          {content}
        </div>
      );
    }
    const message = isExpanded ? 'collapseFolder' : 'expandFolder';
    // The name is isolated so that one written in the other direction can't reorder the words of
    // the translated sentence around it.
    return (
      <button
        {...look}
        type="button"
        title={t(`workspace.relationships.${message}`, { name: bidiIsolate(node.name) })}
        aria-expanded={isExpanded}
        onClick={() => onToggleFolder(node)}
      >
        {content}
      </button>
    );
  },
);
