/*
 * Connects a map's document with the surface that draws it. The document stores paths relative to
 * the map's own folder, while the surface works with full paths, so open folders and offsets are
 * translated on the way in and back again on the way out. Changes from the surface become edits of
 * the structured document model, which also supplies the undo keys. When the text can't be parsed,
 * open folders are kept in component state instead, and a reset is offered if the map may be
 * edited.
 */
import { useMemo, useRef, useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DataNode } from '../../core/data-node.ts';
import { getDataResourceNames, isDataResourceUri } from '../../core/data-resource-path.ts';
import { useStructuredDocumentModel } from '../../documents/models/use-structured-document-model.ts';
import { Button } from '../../kit/controls/button.tsx';
import { useStableEventCallback } from '../../kit/hooks/use-stable-event-callback.ts';
import type { PresetViewerRenderContext } from '../viewer-contract.ts';
import { useViewerServices } from '../viewer-services.tsx';
import { ContextMapSurface } from './context-map-surface.tsx';
import './context-map-viewer.css';
import {
  createDefaultContextMapDocument,
  parseContextMapDocument,
  serializeContextMapDocument,
  type ContextMapDocument,
  type ContextMapNodeOffset,
} from './document/context-map-document.ts';
import {
  fromContextMapRelativePath,
  getContextMapScopePath,
  toContextMapRelativePath,
} from './document/map-paths.ts';

/** Shows how the documents of a folder hang together, and lets the user arrange that. */
export default function ContextMapViewer({
  document: { path },
  content,
  canEdit,
  fileIconTheme,
  filesVisibility,
  workspaceRoot,
}: PresetViewerRenderContext): ReactNode {
  const { t } = useLocalization();
  const { folders } = useViewerServices();
  const { state, edit, reset, onHistoryKeyDown } = useStructuredDocumentModel({
    kind: 'context-map',
    documentId: path,
    content,
    canEdit,
    parse: parseContextMapDocument,
    serialize: serializeContextMapDocument,
  });
  // Null as long as the text could be read.
  const { error } = state;
  const { expanded, offsets } = state.document.layout;
  // Null for a map at the top of a workspace with plain paths; a map addressed by a URI gets the
  // root's URI there.
  const scopePath = getContextMapScopePath(path);
  const folder = useMemo(() => describeScope(scopePath, workspaceRoot), [scopePath, workspaceRoot]);

  const shell = useRef<HTMLDivElement>(null);
  // A map that can't be read stays as it is; its folders open for the eye only.
  const [shownFolders, setShownFolders] = useState<readonly string[]>([]);
  const openFolders = error === null ? expanded : shownFolders;
  // Entries that lead out of the map's folder come back as null and are left out of the set. They
  // are dropped from the view only, not from the document. The memo keeps the set's identity, on
  // which the graph and the layout below depend.
  const expandedFolderPaths = useMemo(
    () => new Set(openFolders.flatMap((each) => fromContextMapRelativePath(scopePath, each) ?? [])),
    [openFolders, scopePath],
  );
  const manualOffsetsByNode = useMemo(
    () =>
      new Map(
        [...offsets].flatMap(([each, offset]) => {
          const node = fromContextMapRelativePath(scopePath, each);
          return node === null ? [] : [[node, offset] as const];
        }),
      ),
    [offsets, scopePath],
  );

  const toggleFolder = useStableEventCallback(
    ({ path: folderPath }: DataNode, moved: ReadonlyMap<string, ContextMapNodeOffset>) => {
      const name = toContextMapRelativePath(scopePath, folderPath);
      // Null is a folder outside the map's own, and '.' is that folder itself; neither can be
      // listed as expanded.
      if (name === null || name === '.') return;
      // Takes the list as an argument so that it works on the latest one, whether React state or
      // the edited map supplies it.
      const toggle = (open: readonly string[]): readonly string[] =>
        open.includes(name) ? open.filter((each) => each !== name) : [...open, name];
      // In a readable map the folder and the offsets that it shifts change in a single edit. As
      // two edits, there would be a state between them in which cards lie in the wrong places.
      if (error !== null) setShownFolders(toggle);
      else edit((map) => withOffsets(withLayout(map, { expanded: toggle(map.layout.expanded) }), moved));
    },
  );
  const updateManualOffsets = useStableEventCallback((moved: ReadonlyMap<string, ContextMapNodeOffset>) =>
    edit((map) => withOffsets(map, moved)),
  );

  /** Those that are given; the others stay, also those of nodes that are not there now. */
  function withOffsets(
    map: ContextMapDocument,
    moved: ReadonlyMap<string, ContextMapNodeOffset>,
  ): ContextMapDocument {
    // Leaves out nodes that can't be stored and those whose place is unchanged. Spreading the
    // known entry first keeps its other fields: {x: 1, y: 1, z: 3} moved to 5, 6 becomes {x: 5, y:
    // 6, z: 3}.
    const changed = [...moved].flatMap(([node, { x, y }]) => {
      const name = toContextMapRelativePath(scopePath, node);
      const known = name === null ? undefined : map.layout.offsets.get(name);
      const isSame = known?.x === x && known.y === y;
      return name === null || name === '.' || isSame ? [] : [[name, { ...known, x, y }] as const];
    });
    // With nothing to change the very same map is returned. Otherwise the later entries of the new
    // map win over stored ones of the same name.
    return changed.length === 0
      ? map
      : withLayout(map, { offsets: new Map([...map.layout.offsets, ...changed]) });
  }

  // Has to stay below the hooks, which React needs to run in the same order on every render.
  if (!folders) {
    return (
      <section className="folder-relationship-view" aria-label={t('workspace.relationships.title')}>
        <div className="folder-relationship-state is-error" role="alert">
          <strong>{t('workspace.relationships.failed')}</strong>
          <span>{t('workspace.relationships.unavailable')}</span>
        </div>
      </section>
    );
  }
  // The capture phase lets the history keys be handled before anything inside the shell sees them.
  // The negative tab index keeps the shell out of the tab order but lets the reset focus it.
  return (
    <div
      ref={shell}
      className="context-map-viewer-shell"
      role="presentation"
      tabIndex={-1}
      onKeyDownCapture={onHistoryKeyDown}
      onKeyDown={(event) => {
        // A map has no text, so the browser would mark that of the next document.
        if ((event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'a') event.preventDefault();
      }}
    >
      {error !== null && (
        <div className="context-map-parse-error" role="alert">
          <span>{t('workspace.relationships.invalidFile', { detail: bidiIsolate(error) })}</span>
          {canEdit && (
            <Button
              isCompact
              onClick={() => {
                reset(createDefaultContextMapDocument());
                // Without this the focus would be lost along with the button, and the undo keys
                // would no longer reach the shell.
                shell.current!.focus(); // the button goes, and undo brings the old text back
              }}
            >
              {t('workspace.relationships.resetFile')}
            </Button>
          )}
        </div>
      )}
      <ContextMapSurface
        documentId={path}
        folders={folders}
        initialFolder={folder}
        expandedFolderPaths={expandedFolderPaths}
        manualOffsetsByNode={manualOffsetsByNode}
        fileIconTheme={fileIconTheme}
        filesVisibility={filesVisibility}
        onToggleFolder={toggleFolder}
        onManualOffsetsChange={updateManualOffsets}
      />
    </div>
  );
}

function withLayout(
  map: ContextMapDocument,
  fields: Partial<ContextMapDocument['layout']>,
): ContextMapDocument {
  // Copies both levels, so the previous map stays unchanged and fields that this code doesn't know
  // are carried along.
  return { ...map, layout: { ...map.layout, ...fields } };
}

/** The map's folder as a node of its own. */
function describeScope(scopePath: string | null, workspaceRoot: string | null | undefined): DataNode {
  // An empty path stands for the top of the workspace when there is no scope.
  return {
    id: `context-map-scope:${scopePath ?? ''}`,
    name: getScopeName(scopePath, workspaceRoot),
    path: scopePath ?? '',
    source: 'local',
    type: 'folder',
  };
}

function getScopeName(scopePath: string | null, workspaceRoot: string | null | undefined): string {
  const names = getDataResourceNames(scopePath);
  // Decides whether the map lies at the top: no names for a plain path, just the id for a URI.
  const isProject = names.length === (isDataResourceUri(scopePath) ? 1 : 0); // its URI holds an id, and no name
  // At the top the last part of the workspace's folder is taken, with either kind of slash: both
  // /work/garden and C:\work\garden\ give garden, since empty parts are skipped. An empty or
  // missing name ends in the fallback.
  return (isProject ? workspaceRoot?.split(/[/\\]/).findLast(Boolean) : names.at(-1)) || 'Workspace';
}
