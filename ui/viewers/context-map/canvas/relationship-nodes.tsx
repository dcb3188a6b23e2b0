import { ChevronUp } from 'lucide-react';
import { memo, type CSSProperties, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DataNode } from '../../../core/data-node.ts';
import type { FileIconThemeId } from '../../../kit/file-icons/file-icon-model.ts';
import { FileGlyphIcon } from '../../../kit/file-icons/file-icons.tsx';
import { normalizeNodePath } from '../graph/folder-relationship-graph.ts';
import type { FolderRelationshipProjection } from '../graph/folder-relationship-projection.ts';
import {
  buildFolderRelationshipLayoutZones,
  getFolderRelationshipLayoutOffset,
} from '../layout/layout-zones.ts';
import {
  getExpandedFolderWidth,
  type NodeOffsets,
  type RelationshipSceneLayout,
} from '../layout/scene-layout.ts';
import { NodeContent } from './node-content.tsx';

/** What all levels of the scene share. */
interface SceneContext extends FolderRelationshipProjection {
  readonly childrenByFolderPath: ReadonlyMap<string, readonly DataNode[]>;
  readonly expandedFolderPaths: ReadonlySet<string>;
  readonly offsets: NodeOffsets;
  readonly fileIconTheme: FileIconThemeId;
  readonly onToggleFolder: (folder: DataNode) => void;
}

interface RelationshipNodeLayoutProps extends SceneContext {
  readonly className: string;
  readonly nodes: readonly DataNode[];
  readonly depth: number;
  /** On the top level; the entries of a folder stand in rows. */
  readonly sceneLayout?: RelationshipSceneLayout;
  readonly isAnimated?: boolean;
}

/** The entries of one folder. */
export function RelationshipNodeLayout({
  className,
  nodes,
  depth,
  sceneLayout,
  isAnimated = false,
  ...context
}: RelationshipNodeLayoutProps): ReactNode {
  const { edges, relationshipCountByNode, childrenByFolderPath, expandedFolderPaths, offsets } = context;
  return (
    <div
      className={`folder-relationship-layout ${className}`}
      data-depth={depth}
      data-scene={sceneLayout ? 'true' : undefined}
      data-layout-animated={(sceneLayout && isAnimated) || undefined}
      style={sceneLayout && { width: sceneLayout.width, height: sceneLayout.height }}
    >
      {buildFolderRelationshipLayoutZones(nodes, edges, relationshipCountByNode).map((zone) => (
        <div key={zone.role} className="folder-relationship-layout-zone" data-layout-zone={zone.role}>
          {zone.nodes.map(({ node }, index) => {
            const isExpanded = node.type === 'folder' && expandedFolderPaths.has(node.path);
            const children = childrenByFolderPath.get(normalizeNodePath(node.path)) ?? [];
            const offset = offsets.get(node.path);
            const place = sceneLayout?.positions.get(node.path);
            const stagger = getFolderRelationshipLayoutOffset(index, zone.nodes.length, zone.role);
            const style = {
              '--relationship-manual-x': `${offset?.x ?? 0}px`,
              '--relationship-manual-y': `${offset?.y ?? 0}px`,
              '--relationship-layout-offset': `${stagger}px`,
              ...(place && {
                '--relationship-scene-x': `${place.x}px`,
                '--relationship-scene-y': `${place.y}px`,
              }),
              ...(isExpanded && {
                '--relationship-expanded-width': `${getExpandedFolderWidth(node, context)}px`,
              }),
            };
            return (
              <div
                key={node.path}
                className="folder-relationship-layout-slot"
                data-expanded={isExpanded || undefined}
                data-layout-role={zone.role}
                data-node-path={node.path}
                style={style as CSSProperties}
              >
                {isExpanded ? (
                  <RelationshipGroup folder={node} nodes={children} depth={depth} {...context} />
                ) : (
                  <RelationshipCard
                    node={node}
                    depth={depth}
                    fileIconTheme={context.fileIconTheme}
                    onToggleFolder={context.onToggleFolder}
                  />
                )}
              </div>
            );
          })}
        </div>
      ))}
    </div>
  );
}

interface RelationshipGroupProps extends SceneContext {
  readonly folder: DataNode;
  readonly nodes: readonly DataNode[];
  readonly depth: number;
}

/** An open folder, with its entries in it. */
function RelationshipGroup({ folder, nodes, depth, ...context }: RelationshipGroupProps): ReactNode {
  const { t } = useLocalization();
  const collapse = t('workspace.relationships.collapseFolder', { name: bidiIsolate(folder.name) });
  return (
    <section
      className="folder-relationship-group"
      data-depth={depth}
      data-folder-path={folder.path}
      data-node-path={folder.path}
    >
      <header className="folder-relationship-group-header">
        <span className="folder-relationship-group-icon" aria-hidden>
          <FileGlyphIcon name={folder.name} type="folder" size={24} theme={context.fileIconTheme} />
        </span>
        <strong className="folder-relationship-group-name">{folder.name}</strong>
      </header>
      <div className="folder-relationship-group-drag-surface" aria-hidden />
      <button
        type="button"
        className="folder-relationship-collapse mv-icon-button"
        aria-label={collapse}
        title={collapse}
        onClick={() => context.onToggleFolder(folder)}
      >
        <ChevronUp size={14} strokeWidth={1.75} aria-hidden />
      </button>
      {nodes.length === 0 ? (
        <div className="folder-relationship-group-empty">{t('workspace.relationships.empty')}</div>
      ) : (
        <RelationshipNodeLayout
          className="folder-relationship-group-children"
          nodes={nodes}
          depth={depth + 1}
          {...context}
        />
      )}
    </section>
  );
}

interface RelationshipCardProps extends Pick<SceneContext, 'fileIconTheme' | 'onToggleFolder'> {
  readonly node: DataNode;
  readonly depth: number;
}

const RelationshipCard = memo(
  ({ node, depth, fileIconTheme, onToggleFolder }: RelationshipCardProps): ReactNode => {
    const { t } = useLocalization();
    const look = { className: 'folder-relationship-card', 'data-depth': depth, 'data-node-path': node.path };
    const content = <NodeContent node={node} fileIconTheme={fileIconTheme} />;
    if (node.type !== 'folder') {
      return (
        <div {...look} title={node.name}>
          {content}
        </div>
      );
    }
    return (
      <button
        {...look}
        type="button"
        data-folder="true"
        title={t('workspace.relationships.expandFolder', { name: bidiIsolate(node.name) })}
        aria-expanded={false}
        onClick={() => onToggleFolder(node)}
      >
        {content}
      </button>
    );
  },
);
