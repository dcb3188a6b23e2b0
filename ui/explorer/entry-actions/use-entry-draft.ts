import { useState } from 'react';
import type { DataNode } from '../../core/data-node.ts';
import type { EntryKind } from '../workspace/entry-names.ts';
import type { ExplorerPopoverAnchor } from './place-explorer-popover.ts';

/** What is being created: first its kind is chosen in a menu, then its name is typed in a dialog. */
export interface CreateEntryDraft {
  readonly anchor: ExplorerPopoverAnchor;
  readonly parentPath: string;
  readonly selectedKind: EntryKind | null;
  readonly name: string;
  readonly error: unknown;
  /** Set while storage works. */
  readonly creatingKind: EntryKind | null;
}

/** What is being done with entries. */
export interface NodeActionDraft {
  readonly anchor: ExplorerPopoverAnchor;
  readonly mode: 'menu' | 'rename' | 'delete';
  /** The entry whose menu was opened. */
  readonly node: DataNode;
  /** The entries to act on: the whole selection when the entry is part of it. */
  readonly nodes: readonly DataNode[];
  /** Set while it runs. */
  readonly operation: 'duplicate' | 'open' | 'reveal' | 'delete' | 'rename' | null;
  readonly error: unknown;
  readonly renameNameValue: string;
  /** With its dot; empty for a name without extension. */
  readonly renameExtensionValue: string;
  readonly renameFocus: 'name' | 'type';
}

export type ChangeDraft<Draft> = (update: (draft: Draft) => Draft) => void;

type AnyDraft = Pick<CreateEntryDraft, 'anchor' | 'error'>;

/** The state of an open menu or dialog. */
export function useEntryDraft<Draft extends AnyDraft>() {
  const [draft, setDraft] = useState<Draft | null>(null);
  const change: ChangeDraft<Draft> = (update) => setDraft((known) => known && update(known));

  /** Closes the menu or dialog when the work succeeds, and shows there why it failed. */
  async function run(
    running: Partial<Draft>,
    idle: Partial<Draft>,
    work: () => Promise<void>,
  ): Promise<void> {
    /** The user may have closed it meanwhile, and opened another. */
    const changeOwn = (update: (own: Draft) => Draft | null) =>
      setDraft((known) => (known && known.anchor === draft?.anchor ? update(known) : known));
    changeOwn((own) => ({ ...own, ...running, error: null }));
    try {
      await work();
      changeOwn(() => null);
    } catch (error) {
      changeOwn((own) => ({ ...own, ...idle, error }));
    }
  }
  return { draft, setDraft, change, run };
}
