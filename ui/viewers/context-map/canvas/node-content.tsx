/*
 * Draws a node's icon and name as plain spans without position, state or handlers, so whatever
 * wraps them has to supply those.
 */
import type { ReactNode } from 'react';
import type { DataNode } from '../../../core/data-node.ts';
import type { FileIconThemeId } from '../../../kit/file-icons/file-icon-model.ts';
import { FileGlyphIcon } from '../../../kit/file-icons/file-icons.tsx';

interface NodeContentProps {
  readonly node: DataNode;
  readonly fileIconTheme: FileIconThemeId;
  readonly iconSize?: number;
}

/** What a node shows in every layout. Most are notes, and need no ending to tell so. */
export function NodeContent({ node, fileIconTheme, iconSize = 24 }: NodeContentProps): ReactNode {
  // The lookbehind asks for a character before the ending: "Plan.MD" becomes "Plan", but a name
  // that is just ".md" stays whole.
  return (
    <span className="folder-relationship-card-hitarea">
      <span className="folder-relationship-card-icon" aria-hidden>
        <FileGlyphIcon name={node.name} type={node.type} size={iconSize} theme={fileIconTheme} />
      </span>
      <span className="folder-relationship-card-copy">
        <strong>{node.name.replace(/(?<=.)\.md$/i, '')}</strong>
      </span>
    </span>
  );
}
