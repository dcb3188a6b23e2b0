import type { Failure } from '#shared/coded-error.ts';
import { waitAtMost } from '#shared/wait-at-most.ts';
import type { FileContent } from '../core/data-node.ts';
import type { DataPort } from '../core/data-port.ts';
import { getDataResourceName, getDataResourceParent } from '../core/data-resource-path.ts';
import { createDocumentNode } from '../core/document-node.ts';
import type { DocumentStorageIdentity } from '../core/document-persistence.ts';
import type { WorkspaceContentChange } from '../core/workspace-content-change.ts';
import { DocumentEditingSession } from './editing/document-editing-session.ts';
import { DocumentModelOwner, type DocumentRemains } from './models/document-model-owner.ts';
import type { DocumentSessionDrainReason } from './editing/document-session-types.ts';
import { tellOfSavedDocument } from './editing/saved-documents.ts';
import { forgetUnsavedText, keepUnsavedText, readUnsavedText } from './editing/unsaved-texts.ts';
import { documentOperationQueue } from './moves/resource-operation-queue.ts';
import { DocumentInputRuntime, type DocumentInputOwner } from './inputs/document-input-runtime.ts';
import { DocumentDependencyIndex } from './tasks/document-dependencies.ts';
import { isEditorRuntimeAdmitted } from './tasks/runtime-admission.ts';

/** The text of a document from its first editor on. */
export interface EditedText {
  readonly session: DocumentEditingSession;
  /** What its editors find again when they come back. */
  readonly models: DocumentModelOwner;
}

/** What comes back with a document that was let go. Its histories fit this version only. */
export interface LeftDocument extends DocumentRemains {
  readonly version: string | null;
}

interface OpenDocumentListener {
  readonly leftSight: () => void;
  /** Of its text: saved, not saved yet, or impossible to save. */
  readonly changedStatus: () => void;
}

/** The text is there as it was read, and once more as its editor has it. */
const BYTES_PER_CHARACTER = 3;
const BYTES_OF_ANY_DOCUMENT = 50_000;
/** How long a document that closes waits for a program that works on its file. */
const LAST_CHANGE_MS = 8_000;

let lastKey = 0;

/**
 * One document that is open in the window, with all that belongs to it. The views of the document share it and come and
 * go; it moves along with its file, and ends as a whole.
 */
export class OpenDocument implements DocumentInputOwner {
  /** Stays the same when the document moves. */
  readonly key = `document:${(lastKey += 1)}`;
  readonly storageIdentity: DocumentStorageIdentity;
  readonly input: DocumentInputRuntime;
  /** What the results of its viewers were made from, besides the document itself. */
  readonly dependencies = new DocumentDependencyIndex();
  /** What a viewer that edits no text wants to find again when it comes back. */
  readonly viewStates: Map<string, unknown>;
  readonly #port: DataPort;
  readonly #listener: OpenDocumentListener;
  readonly #left: LeftDocument | null;
  #path: string;
  #text: EditedText | null = null;
  /** Those that nobody has read yet, while the file is left alone. */
  #heldChanges: WorkspaceContentChange[] | null = null;
  #whileLeftAlone = Promise.resolve();

  /** The path is canonical. */
  constructor(
    port: DataPort,
    storageIdentity: DocumentStorageIdentity,
    path: string,
    left: LeftDocument | null,
    listener: OpenDocumentListener,
  ) {
    this.storageIdentity = storageIdentity;
    this.#port = port;
    this.#path = path;
    this.#left = left;
    this.viewStates = new Map(left?.viewStates);
    this.#listener = listener;
    this.input = new DocumentInputRuntime(port, this);
  }

  get path(): string {
    return this.#path;
  }

  /** Null as long as nobody has edited it, or could have. */
  get session(): DocumentEditingSession | null {
    return this.#text?.session ?? null;
  }

  get canBeSaved(): boolean {
    return this.#port.documentPersistence !== undefined;
  }

  get isFree(): boolean {
    return isEditorRuntimeAdmitted() && !documentOperationQueue.isBlocked(this.storageIdentity, this.#path);
  }

  get holdsUnsavedText(): boolean {
    const { session } = this;
    return session !== null && (session.hasUnpersistedChanges() || session.getState().hasReplacedText);
  }

  get wasEdited(): boolean {
    return this.session?.wasEdited ?? false;
  }

  get isLeftAlone(): boolean {
    return this.#heldChanges !== null;
  }

  /** Nobody shows it, and opening it again would bring all of it back. */
  get canBeLetGo(): boolean {
    return !this.input.isShown && this.isFree && (this.session?.isSettled ?? true);
  }

  /** About as much memory as it takes. */
  get heldBytes(): number {
    const read = this.input.getSnapshot().content;
    const { length } = read?.content ?? read?.readOnlyText?.text ?? '';
    return BYTES_OF_ANY_DOCUMENT + BYTES_PER_CHARACTER * length + (this.#text?.models.historyBytes ?? 0);
  }

  /** Null for what holds no text or can't be saved, and while the document is being moved or closed. */
  edit(): EditedText | null {
    this.#text ??= this.isFree ? this.#openText() : null;
    return this.#text;
  }

  #openText(): EditedText | null {
    const { content: read, isGone, error } = this.input.getSnapshot();
    const { documentPersistence: storage } = this.#port;
    if (typeof read?.content !== 'string' || !storage) return null;
    const session = new DocumentEditingSession({
      documentId: this.#path,
      initialContent: read.content,
      initialVersion: read.version,
      saveMode: 'manual',
      persistence: {
        ...storage,
        persist: (request) => storage.persist(request).finally(this.input.noteSave),
      },
      onPersisted: (commit) => {
        this.input.applyPersistedCommit(commit);
        tellOfSavedDocument(this.storageIdentity, commit);
      },
      unsaved: readUnsavedText(this),
      onUnsaved: (text) => keepUnsavedText(this, text),
    });
    if (this.#heldChanges) session.setOnHold(true);
    session.subscribe(() => {
      if (!this.holdsUnsavedText) forgetUnsavedText(this);
    });
    session.subscribe(this.input.noteSavedText);
    let { status } = session.getState();
    session.subscribe(() => {
      if (status === session.getState().status) return;
      ({ status } = session.getState());
      this.#listener.changedStatus();
    });
    if (isGone && error) session.markStorageUnavailable(error);
    const left = this.#left;
    const models = new DocumentModelOwner({
      ...left,
      beforeRetiring: (model) => session.releaseSource(model),
      fits(content) {
        const stored = session.getPersistedBaseline();
        return stored.version === left?.version && stored.content === content;
      },
    });
    return { session, models };
  }

  /** Null where there is nothing to keep. */
  readRemains(): LeftDocument | null {
    if (!this.#text) {
      const { viewStates } = this;
      return viewStates.size === 0
        ? this.#left
        : { histories: new Map(), version: null, ...this.#left, viewStates };
    }
    const { session, models } = this.#text;
    return { ...models.readRemains(), version: session.getPersistedBaseline().version };
  }

  /** Completes when everything is stored that is typed by then. */
  async save(reason: DocumentSessionDrainReason): Promise<void> {
    const isTypedMeanwhile = this.session?.isEditedOnHold;
    await this.session?.flushCurrent(reason);
    const goesOn = reason === 'document-switch' || reason === 'git-auto-commit';
    if (goesOn || !isTypedMeanwhile) return;
    // The program may put an older text in its place, and nobody would be left who notices.
    await waitAtMost(this.#whileLeftAlone, LAST_CHANGE_MS, 'The program goes on.').catch(() => {});
    await this.input.readAgain();
    await this.session?.flushCurrent(reason);
  }

  /** Where another program has deleted the file: makes it anew, and never replaces one. */
  async saveAgain(): Promise<void> {
    const { createFile } = this.#port;
    if (!createFile || !this.session) return;
    await createFolders(this.#port, getDataResourceParent(this.#path));
    const content = this.session.readText();
    await createFile(this.#path, content);
    this.session.noteLastText({ content, version: null }); // it is read next
    this.input.refresh();
  }

  /**
   * A program goes over the file in several steps, and only the last one counts: until the returned function is called,
   * nothing is saved by itself or read again. One can type on.
   */
  leaveFileAlone(): () => void {
    const changes: WorkspaceContentChange[] = [];
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#heldChanges = changes;
    this.#whileLeftAlone = promise;
    this.session?.setOnHold(true);
    return () => {
      this.#heldChanges = null;
      for (const change of changes.splice(0)) this.input.invalidate(change);
      this.session?.setOnHold(false);
      resolve();
    };
  }

  invalidate(change: WorkspaceContentChange): void {
    this.dependencies.invalidate(change);
    if (this.#heldChanges) this.#heldChanges.push(change);
    else this.input.invalidate(change);
  }

  /** Its file lies there now. */
  moveTo(path: string): void {
    const unsaved = readUnsavedText(this);
    forgetUnsavedText(this);
    this.#path = path;
    if (unsaved) keepUnsavedText(this, unsaved);
    this.session?.rebindDocument(path);
    this.input.refresh();
  }

  /** Saves nothing; whoever closes a document has done that before. */
  end(): void {
    if (this.session) forgetUnsavedText(this); // else nobody has seen it
    this.session?.dispose(); // while its models can still be read
    this.#text?.models.dispose();
    this.input.dispose();
  }

  takeText(content: string, version: string | null): void {
    if (this.#heldChanges) this.#heldChanges.push({ rootUri: null, paths: null }); // read again once it counts
    else this.session?.reconcileExternalBaseline(content, version);
  }

  loseFile(detail: Failure): FileContent | null {
    this.session?.markStorageUnavailable(detail);
    const unsaved = this.session ? null : readUnsavedText(this);
    const node = createDocumentNode(this.#path, getDataResourceName(this.#path));
    return unsaved && { ...node, content: unsaved.base, version: null };
  }

  leaveSight(): void {
    this.#listener.leftSight();
  }
}

async function createFolders(port: DataPort, folder: string | null): Promise<void> {
  if (folder === null || !port.createFolder || (await port.resolveNode?.(folder)) !== null) return;
  await createFolders(port, getDataResourceParent(folder));
  await port.createFolder(folder);
}
