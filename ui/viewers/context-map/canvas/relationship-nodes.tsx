/*
 * Draws a node in one of two forms: a card at a point, or a section with the size of its frame
 * around the entries. Both put the node's path on their outermost element, where the canvas looks
 * it up for clicks, focus and pointing. They hold no state of their own and only report a toggle
 * through onToggleFolder. Since both are memoized, a prop that is a new object at every render
 * would make all of them render again.
 */
import { ChevronUp } from 'lucide-react';
import { memo, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DataNode } from '../../../core/data-node.ts';
import type { FileIconThemeId } from '../../../kit/file-icons/file-icon-model.ts';
import { FileGlyphIcon } from '../../../kit/file-icons/file-icons.tsx';
import type { MapNode } from '../layout/map-scene.ts';

interface SharedNodeProps {
  readonly place: MapNode;
  /**
   * Multiplies places and frames but not icons: at 0.5, a node at x 400 gets a left of 200, and
   * its icon keeps its size.
   */
  readonly unit: number;
  readonly fileIconTheme: FileIconThemeId;
  /** The same at every render. */
  readonly onToggleFolder: (folder: DataNode) => void;
  /** Somebody drags it, or the folder that it is in. */
  readonly isDragged: boolean;
}

interface RelationshipNodeProps extends SharedNodeProps {
  readonly className: string;
  /** The node under the pointer, or one that is linked with it. */
  readonly mark: 'focused' | 'related' | null;
  /** From afar not all have room for it. */
  readonly hasName: boolean;
  /** Until the keyboard comes to it. */
  readonly isHidden: boolean;
}

/** A document, or a folder that shows no entries here. */
export const RelationshipNode = memo(
  ({
    className,
    place: { node, depth, isOpen, x, y },
    unit,
    mark,
    hasName,
    isHidden,
    isDragged,
    fileIconTheme,
    onToggleFolder,
  }: RelationshipNodeProps): ReactNode => {
    const { t } = useLocalization();
    // Anything that isn't a folder is treated as a document below.
    const isFolder = node.type === 'folder';
    const isRoot = depth === 0;
    // Shared by the div and the button below, so both look and are found alike. A flag that is
    // false becomes undefined, because React would write false into a data attribute as text, and
    // a selector for the mere attribute would match. The depth is passed as it is, so the root
    // keeps its 0.
    const look = {
      className: `folder-relationship-card ${className}-node`,
      style: { left: x * unit, top: y * unit },
      'data-depth': depth,
      'data-node-path': node.path,
      'data-folder': isFolder || undefined,
      'data-root': isRoot || undefined,
      'data-expanded': isOpen || undefined,
      'data-focused': mark === 'focused' || undefined,
      'data-related': mark === 'related' || undefined,
      'data-dragging': isDragged || undefined,
      'data-hidden': isHidden || undefined,
    };
    // The name may lack its ending or be missing altogether; the title of the element around it
    // has it in full.
    const content = (
      <span className="folder-relationship-card-hitarea">
        <span className="folder-relationship-card-icon" aria-hidden>
          <FileGlyphIcon name={node.name} type={node.type} size={isRoot ? 30 : 24} theme={fileIconTheme} />
        </span>
        {hasName && (
          <span className="folder-relationship-card-copy">
            {/* Most are notes, and need no ending to tell so. */}
            <strong>{node.name.replace(/(?<=.)\.md$/i, '')}</strong>
          </span>
        )}
      </span>
    );
    // Neither the root nor a document can be toggled, so they get no button and Tab passes them
    // by.
    if (isRoot || !isFolder) {
      return (
        <div {...look} title={node.name}>
          {content}
        </div>
      );
    }
    // A folder card can be open too, namely where the layout draws no frame around its entries.
    const message = isOpen ? 'collapseFolder' : 'expandFolder';
    return (
      <button
        {...look}
        type="button"
        title={t(`workspace.relationships.${message}`, { name: bidiIsolate(node.name) })}
        aria-expanded={isOpen}
        onClick={() => onToggleFolder(node)}
      >
        {content}
      </button>
    );
  },
);

interface RelationshipGroupProps extends SharedNodeProps {
  /**
   * Worked out by the canvas from the folder's children, so that an open folder without entries
   * shows a message and not a bare frame.
   */
  readonly isEmpty: boolean;
}

/** An open folder that lies around its entries. */
export const RelationshipGroup = memo(
  ({
    place: { node, frame },
    unit,
    isEmpty,
    isDragged,
    fileIconTheme,
    onToggleFolder,
  }: RelationshipGroupProps): ReactNode => {
    const { t } = useLocalization();
    // Serves as label and as title, since the button shows nothing but an icon.
    const collapse = t('workspace.relationships.collapseFolder', { name: bidiIsolate(node.name) });
    // The canvas picks this form only for places that have a frame. Without one this line would
    // throw.
    const { x, y, width, height } = frame!;
    return (
      <section
        className="folder-relationship-group"
        style={{ left: x * unit, top: y * unit, width: width * unit, height: height * unit }}
        data-node-path={node.path}
        data-dragging={isDragged || undefined}
      >
        <header className="folder-relationship-group-header">
          <span className="folder-relationship-group-icon" aria-hidden>
            <FileGlyphIcon name={node.name} type="folder" size={24} theme={fileIconTheme} />
          </span>
          <strong className="folder-relationship-group-name">{node.name}</strong>
        </header>
        <div className="folder-relationship-group-drag-surface" aria-hidden />
        <button
          type="button"
          className="folder-relationship-collapse mv-icon-button"
          aria-label={collapse}
          title={collapse}
          onClick={() => onToggleFolder(node)}
        >
          <ChevronUp size={14} strokeWidth={1.75} aria-hidden />
        </button>
        {isEmpty && (
          <div className="folder-relationship-group-empty">{t('workspace.relationships.empty')}</div>
        )}
      </section>
    );
  },
);
