/*
 * Loads the graph of a folder, turns it into a projection and a laid-out scene, and draws that on
 * the canvas or shows why it can't. The graph and the set of open folders feed the projection,
 * which feeds both the scene and the edges. Open folders and dragged offsets belong to the caller
 * and change only through its callbacks, while the layout choice and the line filters are held
 * here. Both of these are also published to the pane's menu, whose callbacks write back into the
 * same state.
 */
import { LoaderCircle } from 'lucide-react';
import { useDeferredValue, useLayoutEffect, useMemo, useState, type ReactNode } from 'react';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DataNode } from '../../core/data-node.ts';
import type { FilesVisibilitySettings } from '../../core/files-visibility.ts';
import {
  useEditorPaneMenuContributionPublisher,
  type EditorPaneMenuContribution,
} from '../pane-menu/editor-pane-menu-contribution.tsx';
import { useRetainedEditorViewState } from '../../documents/models/use-retained-editor-view-state.ts';
import type { FileIconThemeId } from '../../kit/file-icons/file-icon-model.ts';
import { FileGlyphIcon } from '../../kit/file-icons/file-icons.tsx';
import { useStableEventCallback } from '../../kit/hooks/use-stable-event-callback.ts';
import { CanvasLayoutIcon, LayeredLayoutIcon, RadialLayoutIcon } from './canvas/layout-icons.tsx';
import { RelationshipCanvas } from './canvas/relationship-canvas.tsx';
import { buildFolderRelationshipProjection } from './graph/folder-relationship-projection.ts';
import {
  DEFAULT_CONTEXT_MAP_LINE_FILTERS,
  isContextMapReferenceVisible,
  updateContextMapLineFilter,
} from './graph/line-filters.ts';
import { keepDraggedPlaces, type NodeOffsets } from './layout/scene-layout.ts';
import type { FolderReader } from '../viewer-services.tsx';
import { useFolderGraph } from './use-folder-graph.ts';
import { useMapScene, type ContextMapLayoutMode } from './use-map-scene.ts';

/**
 * Folder paths and node keys are full paths here, not the ones relative to the map that its
 * document stores.
 */
interface ContextMapSurfaceProps {
  readonly documentId: string;
  readonly folders: FolderReader;
  readonly initialFolder: DataNode;
  readonly expandedFolderPaths: ReadonlySet<string>;
  readonly manualOffsetsByNode: NodeOffsets;
  readonly fileIconTheme: FileIconThemeId;
  readonly filesVisibility: FilesVisibilitySettings | undefined;
  /** With the nodes whose offsets count from another place then. */
  readonly onToggleFolder: (folder: DataNode, moved: NodeOffsets) => void;
  readonly onManualOffsetsChange: (moved: NodeOffsets) => void;
}

/**
 * The ids serve three ends: they are the layout modes, the values of the menu's options and the
 * last part of their label keys.
 */
const LAYOUTS = [
  { id: 'radial', icon: RadialLayoutIcon },
  { id: 'canvas', icon: CanvasLayoutIcon },
  { id: 'layered', icon: LayeredLayoutIcon },
] as const;

/** The map itself, in the layout that the user has chosen from the pane's menu. */
export function ContextMapSurface({
  documentId,
  folders,
  initialFolder,
  expandedFolderPaths,
  manualOffsetsByNode,
  fileIconTheme,
  filesVisibility,
  onToggleFolder,
  onManualOffsetsChange,
}: ContextMapSurfaceProps): ReactNode {
  const { t } = useLocalization();
  // Kept under this key in the editor's view state. Radial applies only while nothing is stored
  // there.
  const [layoutMode, setLayoutMode] = useRetainedEditorViewState<ContextMapLayoutMode>(
    'context-map:layout',
    'radial',
  );
  // Plain component state, so the filters start from their defaults whenever the map is mounted
  // anew.
  const [lineFilters, setLineFilters] = useState(DEFAULT_CONTEXT_MAP_LINE_FILTERS);
  const { loader, graph, failure } = useFolderGraph({
    folders,
    folder: initialFolder,
    expandedFolderPaths,
    filesVisibility,
  });
  // Both conditions are needed: a truncated graph without links gets no note.
  const isLimitShown = useDeferredValue(graph?.truncated === true && graph.hasLinks); // the lines come first
  const projection = useMemo(
    () => graph && buildFolderRelationshipProjection(graph, expandedFolderPaths),
    [graph, expandedFolderPaths],
  );
  // Filtered apart from the projection, which goes to the scene whole. Switching a filter
  // therefore hides lines without changing what the layout is computed from, so no card moves.
  const edges = useMemo(
    () => projection?.edges.filter((edge) => isContextMapReferenceVisible(edge, lineFilters)) ?? [],
    [projection, lineFilters],
  );
  const scene = useMapScene({
    layout: layoutMode,
    graph,
    projection,
    expandedFolderPaths,
    manualOffsetsByNode,
  });
  // Computes the map as it is and as it will be after the toggle, because dragged offsets count
  // from places that shift when a folder opens or closes. The caller gets the folder and the
  // adjusted offsets together and can store both in one step.
  const toggleFolder = useStableEventCallback((folder: DataNode) => {
    if (!graph) return;
    const { rootNodes: nodes, childrenByFolderPath } = graph;
    // The symmetric difference adds the path if it is missing and removes it if it is there:
    // {Plans} with Plans gives {}, and {} gives {Plans}. It returns a new set, so the current one
    // stays intact for the first of the two.
    const [before, after] = [
      expandedFolderPaths,
      expandedFolderPaths.symmetricDifference(new Set([folder.path])),
    ].map((open) => ({
      nodes,
      childrenByFolderPath,
      expandedFolderPaths: open,
      ...buildFolderRelationshipProjection(graph, open),
    }));
    // Both entries exist, since the list they come from has exactly two; the assertions only tell
    // the compiler so.
    onToggleFolder(folder, keepDraggedPlaces(before!, after!, manualOffsetsByNode));
  });

  const publish = useEditorPaneMenuContributionPublisher();
  // Publishes again whenever a shown value or a label changes, so that the menu doesn't keep an
  // old check mark or language. As a layout effect it runs before the browser paints.
  useLayoutEffect(() => {
    if (!publish) return;
    // One key picks both the label and the filter field, so the two can't drift apart.
    const describeFilter = (
      id: string,
      key: keyof typeof lineFilters,
    ): EditorPaneMenuContribution['viewItems'][number] => ({
      kind: 'toggle',
      id,
      label: t(`workspace.relationships.filter.${key}`),
      checked: lineFilters[key],
      // Builds on the last state rather than on the rendered one, so two toggles in quick
      // succession both take effect.
      setChecked: (isShown) => setLineFilters((last) => updateContextMapLineFilter(last, key, isShown)),
    });
    publish({
      documentId,
      viewItems: [
        {
          kind: 'segmented',
          id: 'context-map-layout',
          label: t('workspace.relationships.layoutSwitcher'),
          value: layoutMode,
          options: LAYOUTS.map(({ id, icon: Icon }) => ({
            id,
            label: t(`workspace.relationships.layout.${id}`),
            icon: <Icon size={12} />,
          })),
          // Looking the value up in the list narrows it to a known layout; an unknown one leaves
          // the current layout as it is.
          setValue: (chosen) => setLayoutMode((last) => LAYOUTS.find(({ id }) => id === chosen)?.id ?? last),
        },
        describeFilter('context-map-filter-one-way-links', 'oneWayLinks'),
        describeFilter('context-map-filter-bidirectional-links', 'bidirectionalLinks'),
      ],
    });
    // Runs before each new publication as well as on unmount, so no entry outlives the map it
    // controls.
    return () => publish(null);
  }, [publish, documentId, layoutMode, setLayoutMode, lineFilters, t]);

  // The order of the checks matters: a failure is shown even if a graph is there, and emptiness
  // can only be judged once the graph has loaded.
  function drawBody(): ReactNode {
    if (failure) {
      return (
        <div className="folder-relationship-state is-error" role="alert">
          <strong>{t('workspace.relationships.failed')}</strong>
          <span>{explainFailure(failure, t)}</span>
        </div>
      );
    }
    // Covers the time in which the graph is there but its layout isn't yet.
    if (!graph || !scene) {
      return (
        <div className="folder-relationship-state" role="status">
          <LoaderCircle className="folder-relationship-spinner" size={18} strokeWidth={1.75} aria-hidden />
          <span>{t('workspace.relationships.loading')}</span>
        </div>
      );
    }
    if (graph.rootNodes.length === 0) {
      return (
        <div className="folder-relationship-state" role="status">
          <FileGlyphIcon name="folder" type="folder" size={24} theme={fileIconTheme} />
          <strong>{t('workspace.relationships.empty')}</strong>
          <span>{t('workspace.relationships.emptyDetail')}</span>
        </div>
      );
    }
    // The key mounts a new canvas for each layout, so nothing the old one held internally carries
    // over. Cards can be arranged in the canvas layout only; the others get null. The loader's
    // hold function is handed over to hear about dragging.
    return (
      <RelationshipCanvas
        key={layoutMode}
        layout={layoutMode}
        scene={scene}
        edges={edges}
        childrenByFolderPath={graph.childrenByFolderPath}
        openFolders={expandedFolderPaths}
        fileIconTheme={fileIconTheme}
        onToggleFolder={toggleFolder}
        arranging={
          layoutMode === 'canvas'
            ? { offsets: manualOffsetsByNode, onDrop: onManualOffsetsChange, onDraggingChange: loader.hold }
            : null
        }
      />
    );
  }

  // The note checks the graph once more, since the deferred flag can lag behind and still be true
  // when the graph is gone.
  return (
    <section className="folder-relationship-view" aria-label={t('workspace.relationships.title')}>
      <div className="folder-relationship-body" data-mv-scrollbar="content">
        {drawBody()}
        {graph && isLimitShown && (
          <div className="folder-relationship-limit-note" role="status">
            {t('workspace.relationships.truncated', { count: graph.scannedFileCount })}
          </div>
        )}
      </div>
    </section>
  );
}
