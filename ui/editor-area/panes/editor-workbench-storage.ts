import type { Workspace } from '#shared/projects/workspace-record.ts';
import type { ResourceUri } from '../../core/resource-uri.ts';
import {
  EMPTY_EDITOR_WORKBENCH,
  parseEditorGroupOnly,
  parseEditorWorkbenchState,
  type EditorWorkbenchState,
} from './editor-workbench-state.ts';

const EDITOR_WORKBENCH_KEY_PREFIX = 'marrovek.editor-workbench';
/** Under these two, earlier builds kept their records; they are only read. */
const LEGACY_EDITOR_WORKBENCH_KEY_PREFIX = 'marrovek.editor-area';
const EDITOR_GROUP_KEY_PREFIX = 'marrovek.editor-group';

/** Where the editors of a folder are stored, or those of several folders that a window shows together. */
export interface EditorWorkbenchKeys {
  /** Null when nothing is stored. */
  readonly current: string | null;
  /** Folders that are shown together for the first time begin with the editors of the first one. */
  readonly compositionFallback: string | null;
  readonly older: string | null;
  readonly groupOnly: string | null;
}

export function editorWorkbenchKeys(
  folder: Pick<Workspace, 'id' | 'path'> | null,
  compositionId: string | null,
): EditorWorkbenchKeys {
  const ofFolder = (prefix: string) => (folder ? `${prefix}:${folder.id}:${folder.path}` : null);
  const single = ofFolder(EDITOR_WORKBENCH_KEY_PREFIX);
  return {
    current: compositionId === null ? single : `${EDITOR_WORKBENCH_KEY_PREFIX}:composition:${compositionId}`,
    compositionFallback: compositionId === null ? null : single,
    older: ofFolder(LEGACY_EDITOR_WORKBENCH_KEY_PREFIX),
    groupOnly: ofFolder(EDITOR_GROUP_KEY_PREFIX),
  };
}

export function readEditorWorkbenchState(
  { current, compositionFallback, older, groupOnly }: EditorWorkbenchKeys,
  rootUri: ResourceUri | null,
): EditorWorkbenchState {
  try {
    for (const key of [current, compositionFallback, older]) {
      const text = key === null ? null : localStorage.getItem(key);
      if (text) return parseEditorWorkbenchState(text, rootUri);
    }
    const text = groupOnly === null ? null : localStorage.getItem(groupOnly);
    return text ? parseEditorGroupOnly(text, rootUri) : EMPTY_EDITOR_WORKBENCH;
  } catch {
    return EMPTY_EDITOR_WORKBENCH; // what cannot be read counts as nothing
  }
}

type TimerHost = Pick<typeof globalThis, 'setTimeout' | 'clearTimeout'>;

/** Writes once for a burst of changes. */
export class EditorWorkbenchStateWriter {
  readonly #storage: Pick<Storage, 'setItem'>;
  readonly #timerHost: TimerHost;
  readonly #delayMs: number;
  #pending: { readonly storageKey: string; readonly state: EditorWorkbenchState } | null = null;
  #timerId: ReturnType<typeof setTimeout> | undefined;

  constructor(storage: Pick<Storage, 'setItem'>, timerHost: TimerHost, delayMs = 200) {
    this.#storage = storage;
    this.#timerHost = timerHost;
    this.#delayMs = delayMs;
  }

  schedule(storageKey: string, state: EditorWorkbenchState): void {
    if (this.#pending && this.#pending.storageKey !== storageKey) this.flush();
    this.#pending = { storageKey, state };
    this.#timerHost.clearTimeout(this.#timerId);
    this.#timerId = this.#timerHost.setTimeout(() => this.writePending(), this.#delayMs);
  }

  /** Writes at once what is scheduled. */
  flush(): void {
    this.#timerHost.clearTimeout(this.#timerId);
    this.writePending();
  }

  writePending(): void {
    const pending = this.#pending;
    this.#pending = null;
    if (!pending) return;
    try {
      this.#storage.setItem(pending.storageKey, JSON.stringify(pending.state));
    } catch {
      // The next change tries again.
    }
  }
}
