/*
 * Brings dropped, picked or typed files into a draft and has the main process stage or resolve
 * them. Each enters as a placeholder with an id of the page, and `settle` later replaces it with
 * the found file or an error. The draft belongs to the caller and is read anew after each wait,
 * since the user may have changed it meanwhile. Kept here are the ways to retry, the previews and
 * the main process's names. `forget` clears the first two, while `revoke` gives tokens back to the
 * main process.
 */
import { failureOf } from '#shared/coded-error.ts';
import type { MembersOf } from '#shared/bridge-member.ts';
import type { AgentAttachmentBridge } from '#shared/agents/agent-attachment-bridge.ts';
import type { agentBridge } from '#shared/agents/agent-bridge.ts';
import { agentReferenceDisplayName } from '#shared/agents/contract/reference-identity.ts';
import type { AgentDraftReference } from '#shared/agents/contract/references.ts';
import { parseWorkspaceResourceReference } from '#shared/files/workspace-resource-reference.ts';
import type { WorkspaceFileBridge } from '#shared/files/workspace-file-bridge.ts';
import type { ProjectSessionContext } from '#shared/projects/project-session-contract.ts';
import type { ExplorerReferenceDragEntry } from '#ui/explorer/tree/explorer-reference-drag.ts';
import { isPicture, visibleReferences, type DraftReference, type PromptDraft } from './prompt-draft.ts';

export type ReferenceDesktop = Pick<
  MembersOf<typeof agentBridge>,
  'pickAgentWorkspaceReferences' | 'resolveAgentWorkspaceReferences' | 'revokeAgentAttachments'
> &
  AgentAttachmentBridge &
  Pick<WorkspaceFileBridge, 'getFileUrl' | 'revokeFileUrl'>;

interface ReferenceDraftsOptions {
  readonly desktop: ReferenceDesktop;
  readonly project: ProjectSessionContext;
  /** Whose attachments these are. */
  readonly epoch: string;
  readonly readDraft: () => PromptDraft;
  readonly changeReferences: (
    change: (references: readonly DraftReference[]) => readonly DraftReference[],
  ) => void;
}

/**
 * Pictures from a drop have an object URL and those of the project one from the main process, so
 * each brings its own way to be released.
 */
interface Preview {
  readonly url: string;
  readonly release: () => void;
}

/**
 * Per call, not for the whole draft: of 40 dropped files the first 32 are taken.
 */
const MAX_ADDED = 32;

/** The files of a draft, from the drop to what the main process has authorised. */
export function createReferenceDrafts(options: ReferenceDraftsOptions) {
  const { desktop, project, epoch, readDraft, changeReferences } = options;
  const target = { projectContext: project };
  /** How each can be tried again; what came with the last page cannot. */
  const acquisitions = new Map<string, () => Promise<AgentDraftReference | undefined>>();
  /** Also of pictures that were sent: the conversation shows them. */
  const previews = new Map<string, Preview>();
  /** By the names of the main process. */
  const ids = new Map<string, string>();

  /** It stands in the draft at once, and is ready when the main process has it. */
  function add(placeholder: DraftReference, acquire: () => Promise<AgentDraftReference | undefined>): void {
    // Only visible references count, so a file whose mention was deleted can be added again.
    const isKnown = visibleReferences(readDraft()).some(({ source }) => source === placeholder.source);
    if (isKnown) return;
    // Has to be there before `settle`, which calls it without checking.
    acquisitions.set(placeholder.id, acquire);
    changeReferences((references) => [...references, placeholder]);
    void settle(placeholder);
  }

  async function settle({ id, source }: DraftReference): Promise<void> {
    let found: AgentDraftReference | undefined;
    try {
      found = await acquisitions.get(id)!();
      // An empty answer is treated like a failure, so the placeholder does not stay resolving.
      if (!found) throw new Error('The selected attachment was not staged.');
      const { id: knownAs } = found;
      // The conversation uses the main process's name while the preview is filed under the page's,
      // and this leads from one to the other.
      ids.set(knownAs, id);
      // The page's id wins over the found one, because mentions point to it. The source is carried
      // along for the check for duplicates.
      replace(id, { ...found, id, knownAs, ...(source !== undefined && { source }) });
    } catch (error) {
      const current = readDraft().references.find((reference) => reference.id === id);
      if (current) replace(id, { ...current, status: 'error', error: failureOf(error) });
    }
    // Removed while it was under way: the placeholder had no token to revoke then, so the one that
    // has now arrived is given back here.
    const isGone = readDraft().references.every((reference) => reference.id !== id);
    if (isGone && found) revoke([found]);
  }

  function replace(id: string, next: DraftReference): void {
    // An id that is gone matches nothing, so a late answer cannot bring a removed file back.
    changeReferences((references) => references.map((reference) => (reference.id === id ? next : reference)));
  }

  function revoke(references: readonly DraftReference[]): void {
    // Only staged attachments have tokens; entries of the project and unfinished placeholders
    // leave nothing to revoke.
    const tokens = references.flatMap((reference) =>
      reference.kind === 'staged-attachment' && reference.token !== undefined ? [reference.token] : [],
    );
    if (tokens.length > 0) void desktop.revokeAgentAttachments({ ...target, tokens }).catch(() => {}); // they go with the project
  }

  function addFiles(files: readonly File[]): void {
    dropUnseen();
    for (const file of files.slice(0, MAX_ADDED)) {
      // The id is new each time, the source is not: notes.txt with 2048 bytes, changed at 1000,
      // gives notes.txt/2048/1000. Dropped again it is recognised; edited since, it is another
      // file.
      const reference: DraftReference = {
        id: `file-${crypto.randomUUID()}`,
        source: [file.name, file.size, file.lastModified].join('/'),
        kind: 'staged-attachment',
        displayName: agentReferenceDisplayName(file.name),
        mime: file.type || 'application/octet-stream',
        size: file.size,
        status: 'resolving',
      };
      // Before `add`, so that the preview is there when the placeholder is first drawn.
      if (isPicture(reference)) {
        const url = URL.createObjectURL(file);
        previews.set(reference.id, { url, release: () => URL.revokeObjectURL(url) });
      }
      // One request per file, so that a failure marks only its own reference and a retry repeats
      // only that one.
      add(
        reference,
        async () => (await desktop.stageAgentAttachments({ ...target, epoch, files: [file] }))[0],
      );
    }
  }

  async function resolve(path: string): Promise<AgentDraftReference | undefined> {
    const [found] = await desktop.resolveAgentWorkspaceReferences({ ...target, paths: [path] });
    return found;
  }

  /** What was deleted from the prompt would count for its limits. */
  function dropUnseen(): void {
    const visible = visibleReferences(readDraft());
    // Without capabilities `visibleReferences` returns the very objects of the draft, so comparing
    // by identity works. From here on the draft no longer holds these files for undoing.
    const unseen = readDraft().references.filter((reference) => !visible.includes(reference));
    if (unseen.length === 0) return;
    changeReferences(() => visible);
    forget(unseen);
    revoke(unseen);
  }

  /** Entries of the explorer, by their resources or by their paths in the project. */
  function addEntries(entries: readonly ExplorerReferenceDragEntry[]): void {
    for (const { path, name, entryType } of entries.slice(0, MAX_ADDED)) {
      // The source keeps the path as it was given, because `loadPreview` needs the whole resource.
      // Only `relativePath` is cut down from it.
      const reference: DraftReference = {
        id: `entry-${crypto.randomUUID()}`,
        source: path,
        kind: 'workspace-entry',
        entryType,
        relativePath: path.includes('://') ? parseWorkspaceResourceReference(path).relativePath : path,
        displayName: agentReferenceDisplayName(name),
        status: 'resolving',
      };
      add(reference, () => resolve(path));
      if (isPicture(reference)) void loadPreview(reference);
    }
  }

  function addFound(references: readonly AgentDraftReference[]): void {
    for (const reference of references) {
      const { id, displayName: name } = reference;
      if (reference.kind !== 'workspace-entry') continue;
      // The resource is preferred to the relative path, as a preview can only be loaded from it.
      const { resourceUri: path = reference.relativePath, entryType } = reference;
      // Only path, name and type go on. The entry is resolved once more under a placeholder of its
      // own, and can be retried like the others.
      if (readDraft().references.every((known) => known.id !== id)) addEntries([{ path, name, entryType }]);
    }
  }

  async function loadPreview({ id, source = '' }: DraftReference): Promise<void> {
    const owner = source.includes('://') ? parseWorkspaceResourceReference(source) : null;
    // Previews are for files in this project's own folder; an entry given by a plain path goes
    // without.
    if (!owner || owner.folderId !== project.projectId) return;
    const file = { rootPath: project.rootPath, path: owner.relativePath };
    const { url } = await desktop.getFileUrl(file).catch(() => ({ url: '' }));
    if (url === '') return;
    previews.set(id, { url, release: () => void desktop.revokeFileUrl({ url }).catch(() => {}) });
    // The map tells nobody about a new URL, so the same entries in a new array announce the
    // change.
    changeReferences((references) => [...references]);
  }

  function forget(references: readonly DraftReference[]): void {
    for (const { id } of references) {
      acquisitions.delete(id);
      previews.get(id)?.release();
      previews.delete(id);
    }
  }

  return Object.freeze({
    addFiles,
    addEntries,
    /** Those that the user chooses in a dialog, which opens in the project. */
    async pick(entryType: 'file' | 'directory'): Promise<void> {
      addFound(await desktop.pickAgentWorkspaceReferences({ ...target, entryType }));
    },
    /** Whether the text names an entry of the project. */
    async addPath(text: string): Promise<boolean> {
      // A failed lookup means the text names no entry, and the caller gets false instead of an
      // error.
      const found = await resolve(text).catch(() => undefined);
      if (found) addFound([found]);
      return found !== undefined;
    },
    canRetry: (id: string) => acquisitions.has(id),
    retry(id: string) {
      const reference = readDraft().references.find((each) => each.id === id);
      if (!reference || !acquisitions.has(id)) return;
      const { error: _, ...rest } = reference;
      // The old error is left out, or it would stay on the reference while that is resolving
      // again.
      replace(id, { ...rest, status: 'resolving' });
      void settle(reference);
    },
    remove(id: string) {
      // Taken before the change, for afterwards the draft no longer has their tokens.
      const removed = readDraft().references.filter((reference) => reference.id === id);
      changeReferences((references) => references.filter((reference) => reference.id !== id));
      forget(removed);
      revoke(removed);
    },
    // Accepts either name: with att-9 noted for file-1, both lead to the preview of file-1.
    previewUrl: (id: string) => previews.get(ids.get(id) ?? id)?.url ?? null,
    /** The agent has some of them; nobody needs the others. */
    finish(draft: PromptDraft) {
      const sent = visibleReferences(draft);
      // Of a sent picture, a sent text file and an unsent file, the last two are forgotten and
      // only the unsent one is revoked.
      forget(draft.references.filter((reference) => !sent.includes(reference) || !isPicture(reference)));
      revoke(draft.references.filter((reference) => !sent.includes(reference)));
    },
    /** The draft is given up. */
    discard() {
      // Emptying the draft is left to the caller. Previews of pictures sent earlier stay until
      // `dispose`.
      const { references } = readDraft();
      forget(references);
      revoke(references);
    },
    /** The page goes; the next one has the draft. */
    dispose() {
      // Only URLs are released. The tokens stay valid, as the stored draft still refers to them.
      for (const { release } of previews.values()) release();
      previews.clear();
    },
  });
}
