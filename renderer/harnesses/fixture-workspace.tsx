/*
 * Shows a `DataWorkspace` of fixed size over a data port that keeps its files in memory. The port
 * lists the given files, reads them from the map it was handed and lays saved texts over them.
 * Project and port are made once per mount, so edits last as long as the component.
 */
import { useState, type ReactNode } from 'react';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import type { DataNode, DocumentDataNodeKind } from '#ui/core/data-node.ts';
import type { DataPort } from '#ui/core/data-port.ts';
import { DataWorkspace } from '#ui/explorer/workspace/data-workspace.tsx';

/**
 * Without a path, the project `demo` lies at `/demo`.
 */
export function createFixtureProject(id: string, name: string, path = `/${id}`): Workspace {
  return {
    id,
    name,
    path,
    status: 'recording',
    hydrationState: 'ready',
    cloudState: 'local',
    workspaceInstanceId: `${id}-instance`,
    fsIdentity: id,
  };
}

interface FixtureWorkspaceProps {
  readonly id: string;
  /**
   * Holds for all files alike, whatever their names end in.
   */
  readonly type: DocumentDataNodeKind;
  /** The texts by the names of their files. Edits stay in memory. */
  readonly files: ReadonlyMap<string, string>;
  /** The file that is open from the beginning. */
  readonly openFile?: string | null;
  readonly explorerWidth: number;
  /** In pixels. */
  readonly size: readonly [width: number, height: number];
}

/** Files as the application shows and edits them, without a disk. */
export function FixtureWorkspace({
  id,
  type,
  files,
  openFile = null,
  explorerWidth,
  size: [width, height],
}: FixtureWorkspaceProps): ReactNode {
  const [workspace] = useState(() => createFixtureProject(id, id));
  // Must outlive a render, since the saved texts live inside it. Another `files` map passed later
  // is not taken up.
  const [port] = useState(() => createFixturePort(id, type, files));
  return (
    <div className="harness-workspace" style={{ width, height }}>
      <DataWorkspace
        workspace={workspace}
        dataPort={port}
        capabilities={CAPABILITIES}
        defaultActivePath={openFile}
        showHeader={false}
        showExplorerRoot={false}
        showExplorerToolbar={false}
        showPreviewHeader={false}
        hidePreviewSourceView
        editorSaveMode="manual"
        explorerWidth={explorerWidth}
      />
    </div>
  );
}

/**
 * Kept outside the component so that each render passes the same object.
 */
const CAPABILITIES = { write: true };

function createFixturePort(
  storageIdentity: string,
  type: DocumentDataNodeKind,
  files: ReadonlyMap<string, string>,
): DataPort {
  // Saved texts are kept apart, so the caller's map stays as it was.
  const saved = new Map<string, { readonly content: string; readonly version: string }>();
  // The list is flat: name, id and path are the same, and a slash in a name makes no folder.
  const nodes = [...files.keys()].map((path): DataNode => ({ id: path, name: path, path, type }));
  return {
    // Null asks for the root; any folder is empty.
    listChildren: async (folder) => (folder === null ? nodes : []),
    async readFile(path) {
      // What was saved last wins over the given text. A path that is in neither map reads as empty
      // text instead of failing.
      const { content, version } = saved.get(path) ?? {
        content: files.get(path) ?? '',
        version: 'fixture-v1',
      };
      return { path, name: path, type, content, version };
    },
    documentPersistence: {
      kind: 'local-fs',
      storageIdentity,
      // Each save succeeds. The revision that comes with it is stored as the version, so the next
      // read returns the one the editor already knows.
      async persist({ path, content, revision: version }) {
        saved.set(path, { content, version });
        return { ok: true, version };
      },
    },
  };
}
