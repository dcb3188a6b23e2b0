import { failureOf, type Failure } from '#shared/coded-error.ts';
import type { FileContent } from '../../core/data-node.ts';
import type { DataPort } from '../../core/data-port.ts';
import { getDataResourceParent } from '../../core/data-resource-path.ts';
import {
  changesFolder,
  changesResource,
  type WorkspaceContentChange,
} from '../../core/workspace-content-change.ts';
import type { DocumentPersistedCommit } from '../editing/document-session-types.ts';
import { acquireFileResource, isFileGone, type FileResourceHandle } from './file-resource-pool.ts';

/** What has to be read for a document. */
export interface DocumentInputNeeds {
  readonly content: boolean;
  readonly fileUrl: boolean;
  /** Whether what lies beside the document belongs to what it shows. */
  readonly folder: boolean;
}

export interface DocumentInputState {
  /** The last one that was read; it stays while a newer one is loading, and as long as unsaved text depends on it. */
  readonly content: FileContent | null;
  readonly loading: boolean;
  readonly error: Failure | null;
  /** The last load has found no such file. */
  readonly isGone: boolean;
  readonly fileUrl: string | null;
  readonly fileUrlLoading: boolean;
  readonly fileUrlError: Failure | null;
  /** Grows with every load that was accepted. */
  readonly generation: number;
  /** Nothing more comes. Whoever still shows the document has to open it again. */
  readonly isClosed: boolean;
}

/** The document that is read. */
export interface DocumentInputOwner {
  readonly path: string;
  /** What the user has typed is in no file yet: it stays on the screen, whatever becomes of the file. */
  readonly holdsUnsavedText: boolean;
  /** Somebody has written in it: they still see their text when another program takes the file away. */
  readonly wasEdited: boolean;
  /** False while it is being moved or closed: a failed read says nothing then. */
  readonly isFree: boolean;
  /** Hears of every text that is read, before anybody is shown it. */
  takeText(content: string, version: string | null): void;
  /** The file is certainly gone. Answers what it held when somebody typed what an earlier page could not save. */
  loseFile(detail: Failure): FileContent | null;
  /** Nobody shows it any more. */
  leaveSight(): void;
}

/** From pressing a button of the mouse to letting it go, with some patience. */
const READ_AHEAD_MS = 1_000;

/** What a page can show of its folder: what is named so, and folders. Each change of it loads the page anew. */
const SHOWN_BESIDE =
  /(?:^|\/)[^./]*$|\.(?:css|svgz?|png|jpe?g|gif|webp|avif|bmp|ico|woff2?|ttf|otf|mp[34]|webm|og[gv]|wav|vtt)$/i;
const QUIET_MS = 1_000;

/**
 * Reads one document for all views that show it, and again whenever it may have changed. The text and the address that
 * a view gets together always belong to one version of the file.
 */
export class DocumentInputRuntime {
  readonly #port: DataPort;
  readonly #owner: DocumentInputOwner;
  readonly #listeners = new Set<() => void>();
  #needs: DocumentInputNeeds = { content: false, fileUrl: false, folder: false };
  #state: DocumentInputState;
  #address: { readonly handle: FileResourceHandle; readonly end: () => void } | null = null;
  /** Aborted when what it brings would be out of date. */
  #read: AbortController | null = null;
  /** The file has changed since that read began. */
  #isOutdated = false;
  /** Completes with the last read. */
  #lastLoad: Promise<void> = Promise.resolve();
  /** What is shown is not what storage has: unsaved text stands on it. */
  #isKept = false;
  /** Another one gets a new address, although the document itself is the same. */
  #dependencyGeneration = 0;
  /** Waits until nobody writes beside the document any more. */
  #quiet: ReturnType<typeof setTimeout> | undefined;
  /** Until then, what was read ahead counts as read for the first view. */
  #freshUntil = 0;

  constructor(port: DataPort, owner: DocumentInputOwner) {
    this.#port = port;
    this.#owner = owner;
    this.#state = this.#describeStart();
  }

  readonly getSnapshot = (): DocumentInputState => this.#state;

  /** A view that comes after all others have left makes the document be read again. */
  readonly subscribe = (listener: () => void): (() => void) => {
    const isFirst = !this.isShown;
    this.#listeners.add(listener);
    if (isFirst && this.#read === null && performance.now() >= this.#freshUntil) this.refresh();
    return () => {
      if (this.#listeners.delete(listener) && !this.isShown) this.#owner.leaveSight();
    };
  };

  get isShown(): boolean {
    return this.#listeners.size > 0;
  }

  /** All views of a document need the same; only another name makes that something else. */
  need(needs: DocumentInputNeeds): void {
    const known = this.#needs;
    if (JSON.stringify(needs) === JSON.stringify(known)) return;
    this.#needs = needs;
    this.#state = this.#describeStart(); // nobody is told, since a view asks for it while it is drawn
    if (this.isShown) this.refresh();
  }

  /** Somebody is about to open the document, and sees it at once if it has been read by then. */
  readAhead(): void {
    if (this.isShown || this.#read) return;
    this.#freshUntil = performance.now() + READ_AHEAD_MS;
    this.refresh();
  }

  /** Several calls in one step make one load. */
  refresh(): void {
    if (this.#state.isClosed) return;
    this.#read?.abort();
    const read = new AbortController();
    this.#read = read;
    this.#isOutdated = false;
    this.#lastLoad = Promise.resolve().then(() => (read.signal.aborted ? undefined : this.#load(read)));
  }

  /** Completes when the views have what storage holds now. */
  async readAgain(): Promise<void> {
    this.refresh();
    for (let load; load !== this.#lastLoad;) await (load = this.#lastLoad); // another change makes it begin anew
  }

  invalidate(change: WorkspaceContentChange): void {
    const { path } = this.#owner;
    const { content, fileUrl, folder } = this.#needs;
    // Whether its file has changed is found out by its address.
    if (change.isGuess && fileUrl && !content && !this.#state.fileUrlError) return;
    const isBeside = folder && !change.isGuess && changesFolder(change, getDataResourceParent(path) ?? '');
    if (changesResource(change, path)) {
      if (isBeside) this.#dependencyGeneration += 1;
      // A long text to which a program adds something all the time would never be read to its end.
      if (this.#read && !this.#owner.wasEdited) this.#isOutdated = true;
      else this.refresh();
    } else if (isBeside && change.paths?.some((changed) => SHOWN_BESIDE.test(changed))) {
      clearTimeout(this.#quiet);
      this.#quiet = setTimeout(() => {
        this.#dependencyGeneration += 1;
        this.refresh();
      }, QUIET_MS);
    }
  }

  /** A read that was under way may bring the text from before the save, and nothing would tell. */
  readonly noteSave = (): void => {
    if (this.#read) this.refresh();
  };

  /** The document's own save needs no read. */
  readonly applyPersistedCommit = ({ content, version }: DocumentPersistedCommit): void => {
    const read = this.#state.content;
    if (read) this.#publish({ content: { ...read, content, version } });
  };

  /** Once nothing unsaved is left, the document is shown as storage has it. */
  readonly noteSavedText = (): void => {
    if (this.#isKept && !this.#owner.holdsUnsavedText) this.refresh();
  };

  dispose(): void {
    clearTimeout(this.#quiet);
    this.#read?.abort();
    this.#takeAddress(null)();
    this.#publish({ fileUrl: null, isClosed: true });
    this.#listeners.clear();
  }

  /** What storage can give. */
  get #reads(): Pick<DocumentInputNeeds, 'content' | 'fileUrl'> {
    const { content, fileUrl } = this.#needs;
    return {
      content: content && this.#port.readFile !== undefined,
      fileUrl: fileUrl && this.#port.getFileUrl !== undefined,
    };
  }

  #describeStart(): DocumentInputState {
    const { content: loading, fileUrl: fileUrlLoading } = this.#reads;
    return Object.freeze({
      content: null,
      loading,
      error: null,
      isGone: false,
      fileUrl: null,
      fileUrlLoading,
      fileUrlError: null,
      generation: 0,
      isClosed: false,
    });
  }

  async #load(read: AbortController): Promise<void> {
    const { signal } = read;
    const { path } = this.#owner;
    const reads = this.#reads;
    this.#publish({ loading: reads.content, error: null, fileUrlLoading: reads.fileUrl, fileUrlError: null });
    let content: FileContent | null = null;
    let address: FileResourceHandle | null = null;
    try {
      if (reads.content) content = await this.#port.readFile!(path, { signal });
      signal.throwIfAborted();
      if (reads.fileUrl) address = await this.#acquireAddress(path, content, signal);
      if (signal.aborted) address?.revoke();
      else this.#accept(content, address);
    } catch (error) {
      if (!signal.aborted) await this.#fail(error, content, signal);
    } finally {
      if (this.#read === read) this.#read = null;
      if (!this.#read && this.#isOutdated) this.refresh();
    }
  }

  /** With a text, for exactly the version that was read. */
  #acquireAddress(
    path: string,
    content: FileContent | null,
    signal: AbortSignal,
  ): Promise<FileResourceHandle> {
    if (!content) return acquireFileResource(this.#port, path, {}, signal);
    const { version, readOnlyText } = content;
    if (version === null) throw new Error('A version is required to combine text and resource inputs.');
    const options = {
      ...(!readOnlyText && { expectedVersion: version }), // it may be too long to be held as one version
      inputGeneration: this.#dependencyGeneration,
    };
    return acquireFileResource(this.#port, path, options, signal);
  }

  #accept(content: FileContent | null, address: FileResourceHandle | null): void {
    const isText = typeof content?.content === 'string';
    if (isText) this.#owner.takeText(content.content, content.version);
    this.#isKept = !isText && this.#owner.holdsUnsavedText;
    const release = this.#takeAddress(address);
    this.#publish({
      ...(!this.#isKept && { content }),
      loading: false,
      isGone: false,
      fileUrl: address?.url ?? null,
      fileUrlLoading: false,
      generation: this.#state.generation + 1,
    });
    release(); // the views have the new address
  }

  /** What was read before stays, unless the document is certainly gone. */
  async #fail(reason: unknown, read: FileContent | null, signal: AbortSignal): Promise<void> {
    const { path } = this.#owner;
    const newer = read && (await this.#port.readFile!(path).catch(() => null));
    const isGone = !newer && (await isFileGone(this.#port, path)) && this.#owner.isFree;
    if (signal.aborted) return;
    if (newer && newer.version !== read.version) {
      this.refresh(); // there was no address for a version that is no longer the newest
      return;
    }
    const failure = failureOf(reason);
    let lost: FileContent | null = null;
    if (isGone) {
      lost = this.#owner.loseFile(failure);
      this.#isKept = this.#owner.holdsUnsavedText;
      this.#takeAddress(null)();
    }
    this.#publish({
      loading: false,
      fileUrlLoading: false,
      isGone,
      ...(this.#needs.content ? { error: failure } : { fileUrlError: failure }),
      ...(isGone && { fileUrl: null }),
      ...(isGone && !this.#owner.wasEdited && { content: lost }),
    });
  }

  /** Returns the function that releases the previous address. */
  #takeAddress(handle: FileResourceHandle | null): () => void {
    const previous = this.#address;
    previous?.end();
    const end = handle?.subscribe((fileUrl) => {
      const fileUrlError = fileUrl === null ? { message: 'The resource is no longer available.' } : null;
      this.#publish({ fileUrl, fileUrlError });
    });
    this.#address = handle && { handle, end: end ?? (() => {}) };
    return () => previous?.handle.revoke();
  }

  #publish(change: Partial<DocumentInputState>): void {
    this.#state = Object.freeze({ ...this.#state, ...change });
    for (const listener of this.#listeners) listener();
  }
}
