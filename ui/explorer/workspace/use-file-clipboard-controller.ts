/*
 * Keeps a clipboard of tree entries for one workspace at a time and runs copy, move and duplicate
 * jobs against the storage one after another. Copying and cutting only record nodes in state;
 * pasting and duplicating go through run, which claims the running ref, shows progress as a notice
 * and ends with a notice of the result. The two refs hold what must be known before the next
 * render, the state holds what is drawn. A change of workspace resets both, so a job begun earlier
 * can no longer report.
 */
import { useEffect, useMemo, useRef, useState } from 'react';
import { failureOf } from '#shared/coded-error.ts';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import type { DataNode } from '../../core/data-node.ts';
import type { DataPort } from '../../core/data-port.ts';
import {
  subscribeResourceMoves,
  withEditorDocumentOperations,
} from '../../documents/moves/document-resource-operations.ts';
import { useStableEventCallback } from '../../kit/hooks/use-stable-event-callback.ts';
import type { FileClipboardNotice } from './file-clipboard-notice.ts';
import {
  canPasteInto,
  duplicateDataNodes,
  pasteFileClipboard,
  rebaseFileClipboard,
  selectTransferableNodes,
  type FileClipboard,
  type FileTransferOutcome,
} from './file-clipboard.ts';

interface FileClipboardOptions {
  readonly dataPort: DataPort | null;
  readonly workspace: Workspace | null;
  /** The user has begun something whose result is to be seen. */
  readonly onEnterDataView?: () => void;
  readonly onWorkspaceContentChanged: () => void;
  /** Gets the first entry that was made or moved. */
  readonly onActivateNode?: (node: DataNode) => void | Promise<void>;
}

/** Copy, cut, paste and duplicate for the explorer. */
export interface FileClipboardController {
  readonly clipboard: FileClipboard | null;
  readonly cutPaths: ReadonlySet<string>;
  readonly operation: 'paste' | 'duplicate' | null;
  readonly notice: FileClipboardNotice | null;
  readonly canCopy: boolean;
  readonly canCut: boolean;
  readonly canDuplicate: boolean;
  readonly canPasteInto: (folderPath: string | null) => boolean;
  readonly copyNodes: (nodes: readonly DataNode[]) => void;
  readonly cutNodes: (nodes: readonly DataNode[]) => void;
  readonly forgetCut: () => void;
  readonly pasteNodes: (targetFolderPath: string | null) => Promise<void>;
  readonly duplicateNodes: (nodes: readonly DataNode[]) => Promise<void>;
}

interface ClipboardState {
  readonly workspaceKey: string;
  readonly clipboard: FileClipboard | null;
  readonly operation: FileClipboardController['operation'];
  readonly notice: FileClipboardNotice | null;
}

/**
 * Errors stay on screen longer than information. Neither time starts to count while an operation
 * runs.
 */
const ERROR_NOTICE_MS = 6000;
const INFO_NOTICE_MS = 2600;

export function useFileClipboardController(options: FileClipboardOptions): FileClipboardController {
  const { workspace, onEnterDataView } = options;
  const port = options.dataPort && withEditorDocumentOperations(options.dataPort);
  // Id and path together: a workspace that keeps its id but lies at another path counts as another
  // one, and its clipboard begins empty.
  const workspaceKey = workspace ? `${workspace.id}\n${workspace.path}` : '';
  const [stored, setState] = useState(() => createState(workspaceKey));
  const state = stored.workspaceKey === workspaceKey ? stored : createState(workspaceKey);
  // Setting state while rendering makes React render again at once, so the clipboard of the
  // workspace before is never drawn.
  if (state !== stored) setState(state);
  const { clipboard, operation, notice } = state;

  /** Known at once, before the page draws again. What it was begun for may have gone meanwhile. */
  const running = useRef<object | null>(null);
  /** Whoever presses the keys five times wants five copies. */
  const waiting = useRef<readonly (readonly DataNode[])[]>([]);
  // The cleanup runs on a change of workspace and on unmount. It does not stop the storage: a job
  // under way goes on there, but finds its token gone and drops its result.
  useEffect(() => {
    return () => {
      running.current = null;
      waiting.current = [];
    };
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- another workspace has a clipboard of its own
  }, [workspaceKey]);

  useEffect(() => {
    // A progress notice stays as long as its job. When run sets the operation to null, this effect
    // runs again and starts the time for the result, for example 2600 ms after a full success and
    // 6000 ms after a partial one.
    if (notice === null || operation !== null) return;
    const lifetime = notice.tone === 'error' ? ERROR_NOTICE_MS : INFO_NOTICE_MS;
    const timer = setTimeout(() => setState((known) => ({ ...known, notice: null })), lifetime);
    return () => clearTimeout(timer);
  }, [notice, operation]);

  // Entries can be renamed or moved between copying and pasting, so the clipboard follows them;
  // otherwise a later paste would ask for the old paths.
  useEffect(
    () =>
      subscribeResourceMoves((from, to) =>
        setState((known) => ({
          ...known,
          clipboard: known.clipboard && rebaseFileClipboard(known.clipboard, from, to),
        })),
      ),
    [],
  );

  // Compares the key of the render that made this function with the one in state, so an update
  // that arrives late cannot write into another workspace's clipboard.
  const change = (update: Partial<ClipboardState>) =>
    setState((known) => (known.workspaceKey === workspaceKey ? { ...known, ...update } : known));

  // Asks the ref and not the operation in state, which may lag behind until the next render. An
  // empty selection, a running job or a storage without the needed method leaves the old clipboard
  // as it is.
  const take = useStableEventCallback((mode: FileClipboard['mode'], selected: readonly DataNode[]) => {
    const nodes = selectTransferableNodes(selected);
    const isPossible = mode === 'copy' ? port?.copyNode : port?.moveNode;
    if (!workspace || running.current || !isPossible || nodes.length === 0) return;
    const selection = { tone: 'info', code: 'selected', mode, count: nodes.length } as const;
    change({ clipboard: { mode, nodes }, notice: selection });
    onEnterDataView?.();
  });

  // Callers must have found the running ref empty, because the token set here replaces whatever it
  // held. A failure of the storage becomes an error notice and does not reject, so callers can go
  // on with the duplicates that wait.
  async function run(
    mode: 'copy' | 'move' | 'duplicate',
    nodes: readonly DataNode[],
    targetFolderPath: string | null,
  ): Promise<void> {
    if (!port) return;
    // A fresh object is equal only to itself. A cleanup or a later job changes the ref, and from
    // then on isCurrent is false for this one.
    const token = {};
    const isCurrent = () => running.current === token;
    // Remembers where the focus was at the start. Only a move to another element that takes text,
    // or to an iframe, counts as writing elsewhere.
    const place = document.activeElement;
    const writesElsewhere = () =>
      document.activeElement !== place && Boolean(document.activeElement?.matches(':read-write, iframe'));
    running.current = token;
    change({
      operation: mode === 'duplicate' ? 'duplicate' : 'paste',
      notice: { tone: 'info', code: 'in-progress', mode, count: nodes.length },
    });
    onEnterDataView?.();
    let result: FileClipboardNotice;
    try {
      const outcome = await (mode === 'duplicate'
        ? duplicateDataNodes(port, nodes)
        : pasteFileClipboard(port, { mode: mode === 'copy' ? 'copy' : 'cut', nodes }, targetFolderPath));
      if (!isCurrent()) return;
      if (mode === 'move') {
        const moved = new Set(outcome.completedSourcePaths);
        // Entries that failed to move stay cut and can be pasted again: with three cut and two
        // moved, one is left. After a copy the clipboard keeps everything, so it can be pasted
        // many times.
        const left = nodes.filter(({ path }) => !moved.has(path));
        change({ clipboard: left.length > 0 ? { mode: 'cut', nodes: left } : null });
      }
      // The storage has already changed here, so the host must hear of it even when opening the
      // first entry fails.
      try {
        const [first] = outcome.destinationNodes;
        // Whoever has begun to write meanwhile would write on in the copy.
        if (first && !writesElsewhere()) await options.onActivateNode?.(first);
      } finally {
        options.onWorkspaceContentChanged();
      }
      result = describeOutcome(outcome, mode, await findFolderName(targetFolderPath));
    } catch (error) {
      result = { tone: 'error', code: 'failed', detail: failureOf(error) };
    }
    // Opening the entry and finding the folder name both take time, so the workspace may have
    // changed since the first check.
    if (!isCurrent()) return;
    // Must be cleared before run ends, since duplicateWaiting goes on only when it finds the ref
    // empty.
    running.current = null;
    change({ operation: null, notice: result });
  }

  // A null path stands for the root and gives the name of the workspace. A rejected lookup falls
  // back to the same name, so that a finished paste is not reported as failed.
  async function findFolderName(folderPath: string | null): Promise<string> {
    const folder = folderPath === null ? null : await port?.resolveNode?.(folderPath).catch(() => null);
    return folder?.name ?? workspace?.name ?? '';
  }

  // Unlike a duplicate, a paste asked for during another job is dropped and not queued. Duplicates
  // that were asked for during this paste have only been put in line, so they are started
  // afterwards.
  const pasteNodes = useStableEventCallback(async (targetFolderPath: string | null) => {
    if (!clipboard || running.current) return;
    const { mode, nodes } = clipboard;
    if (canPasteInto(clipboard, targetFolderPath)) {
      await run(mode === 'copy' ? 'copy' : 'move', nodes, targetFolderPath);
      await duplicateWaiting();
    } else change({ notice: { tone: 'error', code: 'invalid-target' } });
  });

  // Each call adds its nodes to the line. If a job is running, the call returns at once and the
  // loop already under way makes the copies, so its promise may resolve before they exist.
  const duplicateNodes = useStableEventCallback(async (selected: readonly DataNode[]) => {
    const nodes = selectTransferableNodes(selected);
    if (!port?.copyNode || nodes.length === 0) return;
    waiting.current = [...waiting.current, nodes];
    await duplicateWaiting();
  });

  async function duplicateWaiting(): Promise<void> {
    while (running.current === null) {
      const [next, ...others] = waiting.current;
      if (!next) return;
      // Taken out of the line before it runs, so that no batch is made twice. Batches added during
      // the run join behind the others.
      waiting.current = others;
      await run('duplicate', next, null);
    }
  }

  const cutPaths = useMemo(
    () => new Set(clipboard?.mode === 'cut' ? clipboard.nodes.map(({ path }) => path) : []),
    [clipboard],
  );
  const isIdle = operation === null;
  const canCopy = isIdle && port?.copyNode !== undefined;
  const canCut = isIdle && port?.moveNode !== undefined;
  return {
    clipboard,
    cutPaths,
    operation,
    notice,
    canCopy,
    canCut,
    canDuplicate: canCopy,
    // A copied clipboard needs copyNode and a cut one moveNode, so the same folder may accept one
    // and not the other.
    canPasteInto: (folderPath) =>
      clipboard !== null &&
      (clipboard.mode === 'copy' ? canCopy : canCut) &&
      canPasteInto(clipboard, folderPath),
    copyNodes: (nodes) => take('copy', nodes),
    cutNodes: (nodes) => take('cut', nodes),
    forgetCut: () => change({ clipboard: null, notice: null }),
    pasteNodes,
    duplicateNodes,
  };
}

function createState(workspaceKey: string): ClipboardState {
  return { workspaceKey, clipboard: null, operation: null, notice: null };
}

function describeOutcome(
  { completedSourcePaths, failures }: FileTransferOutcome,
  mode: 'copy' | 'move' | 'duplicate',
  target: string,
): FileClipboardNotice {
  const [first] = failures;
  const completedCount = completedSourcePaths.length;
  if (!first) return { tone: 'info', code: 'completed', mode, count: completedCount, target };
  // The failed entry is named only when there was more than one. Two done and one failed give a
  // partial notice with the counts 2 and 1 and the name; a single entry that failed gives the bare
  // failure.
  const detail = completedCount + failures.length > 1 ? { ...first, subject: first.name } : first;
  if (completedCount === 0) return { tone: 'error', code: 'failed', detail };
  return { tone: 'error', code: 'partial', mode, completedCount, failedCount: failures.length, detail };
}
