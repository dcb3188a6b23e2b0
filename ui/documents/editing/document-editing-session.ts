import { codedError, failureOf, type Failure } from '#shared/coded-error.ts';
import type {
  DocumentPersistencePort,
  DocumentPersistenceReason,
  DocumentPersistenceResult,
} from '../../core/document-persistence.ts';
import { createImmediateAutoSaveScheduler } from './auto-save-scheduler.ts';
import type {
  DocumentEditingSessionHandle,
  DocumentEditingSessionOptions,
  DocumentPersistedCommit,
  DocumentSessionDrainReason,
  DocumentSessionState,
  DocumentSessionStatus,
  DocumentSessionView,
  EditorSaveMode,
  ExternalBaselineResult,
} from './document-session-types.ts';
import { DocumentTextHolders } from './document-text-holders.ts';
import type {
  EditorSourceRevision,
  EditorSourceSnapshot,
  EditorSourceSnapshotPort,
} from '../models/editor-source.ts';
import { StoredText, type TextVersion } from './stored-text.ts';
import type { UnsavedText } from './unsaved-texts.ts';
import { findTextChange } from '#shared/files/text-changes.ts';

interface Waiter {
  resolve(): void;
  reject(error: Error): void;
}

/** A wish that the newest text be stored. It is read only when its turn comes. */
interface Save {
  reason: DocumentPersistenceReason;
  readonly waiters: Waiter[];
}

interface Write extends Save {
  readonly path: string;
  readonly text: EditorSourceSnapshot;
  /** How many edits the text holds. */
  readonly edits: number;
  /** What it replaces. */
  readonly base: TextVersion;
  readonly epoch: number;
  readonly ended: Promise<void>;
  /** What the file held when it was read meanwhile. Only the answer tells whether that came before the write. */
  readMeanwhile: TextVersion | null;
}

/** What the user had typed, until somebody else's text took its place. */
interface ReplacedText {
  readonly content: string;
  /** The last text that both had in common; the new text where that is not known. */
  readonly base: string;
}

const REASON_PRIORITY: Readonly<Record<DocumentPersistenceReason, number>> = {
  edit: 0,
  manual: 2,
  'document-close': 4,
  'document-switch': 5,
  'workspace-switch': 6,
  'git-auto-commit': 7,
  destroy: 8,
  'app-close': 9,
};
const SAVED_STATUS_DURATION_MS = 1200;
/** Putting together a long text keeps the page busy, and a pause of this measure is a good moment for it. */
const CHARACTERS_PER_MS_OF_PAUSE = 4000;
/** A disk has room again, or a drive is back, without telling anybody. */
const TRY_AGAIN_MS = 5000;

/**
 * Stores what the user types into one document.
 *
 *     edits ──> wanted save ──> write ──ok──> stored
 *                    ^            │──failed──> error, until a later try succeeds
 *                    └──(newer)───┘──conflict──> both texts, when they don't touch the same words; else
 *                                      the other one, and the typed one can be brought back
 *
 * At most one write runs and one save waits. Every write names the version that it replaces, so nobody else's text is
 * ever overwritten unseen. Only edits that the user has made are stored, never what an editor makes of a file.
 */
export class DocumentEditingSession implements DocumentEditingSessionHandle {
  readonly #persistence: DocumentPersistencePort;
  readonly #onPersisted: ((commit: DocumentPersistedCommit) => void) | undefined;
  readonly #onUnsaved: ((text: UnsavedText) => void) | undefined;
  readonly #holders = new DocumentTextHolders();
  readonly #views = new Set<DocumentSessionView>();
  readonly #listeners = new Set<() => void>();
  readonly #drains: DocumentSessionDrainReason[] = [];
  readonly #autoSaves = createImmediateAutoSaveScheduler(() => this.#autoSave());
  #documentId: string;
  #saveMode: EditorSaveMode;
  readonly #stored: StoredText;
  #edits = 0;
  #storedEdits = 0;
  #currentRevision: string | null = null;
  #persistedRevision: string | null = null;
  #wanted: Save | null = null;
  #write: Write | null = null;
  /** Answers to writes of an earlier epoch no longer count. */
  #epoch = 0;
  /** The newest last. */
  #replaced: readonly ReplacedText[] = [];
  #error: Failure | null = null;
  #unavailable: Failure | null = null;
  #savedTimer: ReturnType<typeof setTimeout> | undefined;
  #tryAgainTimer: ReturnType<typeof setTimeout> | undefined;
  #operations = 0;
  /** The stored edits when a program began to work on the file; null while none does. */
  #storedBeforeHold: number | null = null;
  #disposed = false;
  #state: DocumentSessionState;

  constructor(options: DocumentEditingSessionOptions) {
    this.#documentId = options.documentId;
    const { initialContent: content, initialVersion: version = null } = options;
    this.#stored = new StoredText({ content, version });
    this.#saveMode = options.saveMode;
    this.#persistence = options.persistence;
    this.#onPersisted = options.onPersisted;
    this.#onUnsaved = options.onUnsaved;
    const { unsaved } = options;
    if (unsaved?.base === content) {
      this.#holders.keep({ content: unsaved.content, revision: 'unsaved' });
      this.#edits = 1;
    } else if (unsaved && unsaved.content !== content) this.#replaced = [unsaved];
    this.#state = this.#describe();
  }

  get documentId(): string {
    return this.#documentId;
  }

  get #hasUnstoredEdits(): boolean {
    return this.#edits !== this.#storedEdits;
  }

  getState(): DocumentSessionState {
    return this.#state;
  }

  subscribe(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  getPersistedBaseline(): TextVersion {
    return this.#stored.current;
  }

  /** With all that is typed by now. */
  readText(): string {
    return (this.#holders.read() ?? this.#stored.current).content;
  }

  /** A write whose answer no longer counts is a change too: it may still reach the file. */
  hasUnpersistedChanges(): boolean {
    return this.#hasUnstoredEdits || this.#write !== null;
  }

  get wasEdited(): boolean {
    return this.#edits > 0;
  }

  /** The program that works on the file may know nothing of the last edits, saved or not. */
  get isEditedOnHold(): boolean {
    return this.#storedBeforeHold !== null && this.#edits > this.#storedBeforeHold;
  }

  /** Nobody shows it, storage holds all there is, and nobody is about to write an older text over it. */
  get isSettled(): boolean {
    const isStored = !this.hasUnpersistedChanges() && this.#replaced.length === 0;
    return isStored && this.#stored.isSettled && this.#views.size === 0 && this.#operations === 0;
  }

  // Editors

  attachSource(source: EditorSourceSnapshotPort): () => void {
    if (this.#disposed) return () => {};
    const storedText = () => (this.#hasUnstoredEdits ? null : this.#stored.current.content);
    this.#holders.attach(source, storedText());
    return () => this.#holders.detach(source, storedText());
  }

  /** Called before a model ends that may hold the text. */
  releaseSource(model: EditorSourceSnapshotPort): void {
    this.#holders.release(model, this.#hasUnstoredEdits);
  }

  reportRevision({ revision, origin }: EditorSourceRevision): void {
    if (this.#disposed) return;
    this.#currentRevision = revision;
    if (origin === 'local-edit') {
      this.#edits += 1;
      this.#stored.noteTyping();
      this.#scheduleAutoSave();
    } else if (!this.#hasUnstoredEdits) {
      this.#persistedRevision = revision;
    }
    this.#publish();
  }

  /** Shows what the user had typed before somebody else's text took its place, beside all that is shown now. */
  bringBackReplacedText(): void {
    const replaced = this.#replaced.at(-1);
    if (!replaced || !this.#holders.read()) return;
    const text = this.#holders.replace(this.#holders.bringBack(replaced.base, replaced.content), true);
    if (!text) return; // there is no editor to show it in
    this.#replaced = this.#replaced.slice(0, -1);
    this.reportRevision({ revision: text.revision, origin: 'local-edit' });
  }

  dismissReplacedText(): void {
    this.#replaced = this.#replaced.slice(0, -1);
    this.#publish();
  }

  /** Gives up what has not been stored, because the user wants it so. */
  discardChanges(): void {
    const text = this.#holders.replace(this.#stored.current.content);
    this.#stored.forgetUnconfirmed();
    this.#storedEdits = this.#edits;
    this.#currentRevision = text?.revision ?? null;
    this.#persistedRevision = this.#currentRevision;
    this.#replaced = [];
    this.#error = null;
    this.#endEpoch();
    this.#write = null; // it may never be answered
    this.#publish();
  }

  // Saving

  setSaveMode(mode: EditorSaveMode): void {
    this.#saveMode = mode;
    if (mode === 'auto') this.#scheduleAutoSave();
    else this.#autoSaves.cancel();
  }

  /**
   * On hold, as long as a program works on the file, nothing is saved by itself; it is kept for the case that the browser
   * dies.
   */
  setOnHold(isOnHold: boolean): void {
    this.#storedBeforeHold = isOnHold ? this.#storedEdits : null;
    this.#stored.noteProgram(isOnHold);
    if (!isOnHold) this.#scheduleAutoSave();
  }

  async requestSave(): Promise<void> {
    if (this.#hasUnstoredEdits) await this.#save('manual');
  }

  async flushCurrent(reason: DocumentSessionDrainReason = 'app-close'): Promise<void> {
    const replacedBefore = this.#replaced;
    this.#drains.push(reason);
    try {
      // It ends what somebody is composing, who knows nothing of an automatic commit.
      const endsInput = this.#unavailable === null && reason !== 'git-auto-commit';
      if (endsInput) await this.#holders.prepareDetach();
      while (this.hasUnpersistedChanges()) {
        if (this.#hasUnstoredEdits) await this.#save(reason);
        else await this.#write?.ended;
      }
    } finally {
      this.#drains.splice(this.#drains.indexOf(reason), 1);
    }
    this.#refuseToForget(reason, replacedBefore);
  }

  /** What the user had typed would end with the document: they choose which text stays. */
  #refuseToForget(reason: DocumentSessionDrainReason, replacedBefore: unknown): void {
    if (this.#replaced.length === 0 || reason === 'document-switch' || reason === 'destroy') return;
    if (reason === 'git-auto-commit' && this.#replaced === replacedBefore) return;
    throw new Error('Another program changed the file during editing. Undo brings the typed text back.');
  }

  #scheduleAutoSave(): void {
    this.#autoSaves.schedule(Math.floor(this.#stored.current.content.length / CHARACTERS_PER_MS_OF_PAUSE));
  }

  #autoSave(): void {
    const due = this.#saveMode === 'auto' && this.#hasUnstoredEdits && this.#unavailable === null;
    if (!due || this.#disposed || this.#operations > 0) return;
    if (this.#storedBeforeHold === null) this.#save('edit').catch(() => {}); // the state shows it
    else this.#onUnsaved?.({ content: this.readText(), base: this.#stored.current.content });
  }

  /** Completes when everything that is typed by now is stored. */
  async #save(reason: DocumentPersistenceReason): Promise<void> {
    if (this.#unavailable !== null) throw toError(this.#unavailable);
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    const write = this.#write;
    if (write?.epoch === this.#epoch && write.edits === this.#edits) {
      write.waiters.push({ resolve, reject });
    } else {
      this.#want({ reason, waiters: [{ resolve, reject }] });
      this.#writeNext();
    }
    await promise;
  }

  #want({ reason, waiters }: Save): void {
    const earlier = this.#wanted;
    this.#wanted = {
      reason: strongest([reason, ...(earlier ? [earlier.reason] : [])]),
      waiters: [...(earlier?.waiters ?? []), ...waiters],
    };
  }

  #writeNext(): void {
    const save = this.#wanted;
    if (!save || this.#write) return;
    this.#wanted = null;
    let text: EditorSourceSnapshot | null;
    try {
      text = this.#holders.read();
      if (!text) throw new Error(`Unable to flush ${this.#documentId}: its editor source is unavailable.`);
    } catch (error) {
      this.#fail(save, failureOf(error));
      return;
    }
    this.#currentRevision = text.revision;
    if (this.#stored.isSurely(text.content)) {
      this.#markStored(text, this.#edits);
      settle(save.waiters);
      this.#publish();
      return;
    }
    const { promise: ended, resolve: end } = Promise.withResolvers<void>();
    const reason = strongest([save.reason, ...this.#drains]);
    const write: Write = {
      ...save,
      path: this.#documentId,
      reason,
      text,
      edits: this.#edits,
      base: this.#stored.current,
      epoch: this.#epoch,
      ended,
      readMeanwhile: null,
    };
    this.#write = write;
    this.#publish();
    void this.#persist(write).then((result) => {
      const isAwaited = this.#write === write;
      if (isAwaited) this.#write = null;
      try {
        if (write.epoch === this.#epoch) this.#takeAnswer(write, result);
        else if (isAwaited && result.ok) this.noteLastText({ ...write.text, version: result.version });
      } catch (error) {
        this.#fail(write, failureOf(error)); // an editor could not show what the file holds now
      }
      end();
      this.#writeNext();
    });
  }

  async #persist({ path, text, reason, base }: Write): Promise<DocumentPersistenceResult> {
    try {
      // Half a letter is stored as a replacement mark: the stored text is not the one that we know.
      const change = base.content.isWellFormed() ? findTextChange(base.content, text.content) : null;
      const request = { path, ...text, baseVersion: base.version, reason };
      return await this.#persistence.persist({ ...request, ...(change && { change }) });
    } catch (error) {
      return { ok: false, kind: 'io', ...failureOf(error) };
    }
  }

  #takeAnswer(write: Write, result: DocumentPersistenceResult): void {
    const { text, readMeanwhile } = write;
    if (result.ok) {
      this.#stored.confirm(write.base, { content: text.content, version: result.version });
      this.#markStored(text, write.edits);
      this.#forgetReturned(text.content); // undo has brought it back
      settle(write.waiters);
      const { reason } = write;
      this.#tellHost(
        Object.freeze({ documentId: this.#documentId, ...text, reason, version: result.version }),
      );
      if (!this.hasUnpersistedChanges() && !this.#disposed) this.#showSaved();
      this.#publish();
    } else if (write.path !== this.#documentId) {
      this.#want(write); // the file has moved away under it
    } else if (result.kind !== 'conflict') {
      this.#stored.doubt(text.content);
      this.#onUnsaved?.({ content: text.content, base: write.base.content });
      this.#fail(write, result);
    } else if (this.#storedBeforeHold !== null && write.reason === 'manual') {
      settle(write.waiters); // the program may take its text back: this one is saved by itself after that
      this.#publish();
    } else if (result.version !== write.base.version && this.#followStorage(result.content, result.version)) {
      this.#want(write); // once more, over the version that is there now
    } else {
      this.#adopt(result.content, result.version);
      settle(write.waiters);
    }
    if (!readMeanwhile || (!result.ok && result.kind === 'conflict')) return; // a conflict has brought a newer text
    this.reconcileExternalBaseline(readMeanwhile.content, readMeanwhile.version);
  }

  /** What the file holds again need not be brought back. */
  #forgetReturned(stored: string): void {
    if (!this.#replaced.some(({ content }) => content === stored)) return;
    this.#replaced = this.#replaced.filter(({ content }) => content !== stored);
  }

  #markStored(text: EditorSourceSnapshot, edits: number): void {
    this.#storedEdits = edits;
    this.#persistedRevision = text.revision;
    this.#error = null;
  }

  #fail(save: Save, { message, code }: Failure): void {
    if (this.#wanted) {
      this.#want({ reason: this.#wanted.reason, waiters: save.waiters }); // a newer text is about to be tried
      return;
    }
    this.#error = { message, ...(code !== undefined && { code }) };
    this.#publish();
    settle(save.waiters, this.#error);
    clearTimeout(this.#tryAgainTimer);
    this.#tryAgainTimer = setTimeout(() => this.#autoSave(), TRY_AGAIN_MS);
  }

  #tellHost(commit: DocumentPersistedCommit): void {
    try {
      this.#onPersisted?.(commit);
    } catch (error) {
      console.error('Unable to apply persisted document acknowledgement:', error);
    }
  }

  // What others do to the file

  reconcileExternalBaseline(content: string, version: string | null = null): ExternalBaselineResult {
    const write = this.#write?.epoch === this.#epoch ? this.#write : null;
    const isRecovery = this.#unavailable !== null;
    this.#unavailable = null;
    if (isRecovery) this.#updateInput();
    if (write?.text.content === content) {
      write.readMeanwhile = null; // seen before the answer has come
      return 'acknowledged';
    }

    const isKnown = this.#stored.isOwn(content) || this.#holders.read()?.content === content;
    if (write) {
      write.readMeanwhile = content === write.base.content ? null : { content, version };
      return isKnown ? 'acknowledged' : 'applied';
    }
    const isSameVersion = version !== null && version === this.#stored.current.version;
    if (!isSameVersion && !this.#followStorage(content, version)) this.#adopt(content, version);
    this.#forgetReturned(content); // a program may write a file in steps
    this.#scheduleAutoSave();
    this.#publish();
    return isKnown ? 'acknowledged' : 'applied';
  }

  /** Goes on from what storage holds now, where that leaves everything in place that the user has typed. */
  #followStorage(content: string, version: string | null): boolean {
    const merge = (base: string, isBaseSure: boolean): boolean => {
      const merged = this.#holders.hasEditor ? this.#holders.merge(base, content, { isBaseSure }) : null;
      if (merged !== null) this.#show(merged);
      return merged !== null;
    };
    const outcome = this.#stored.follow({ content, version }, this.#hasUnstoredEdits, merge);
    if (outcome === 'restored') this.#edits += 1; // it has to be stored once more
    return outcome !== 'theirs';
  }

  #show(content: string): EditorSourceSnapshot | null {
    const before = this.readText();
    if (content !== before) this.#stored.noteChangeOfOthers(before);
    return this.#holders.replace(content);
  }

  /** The user is about to have the file replaced: the next text is wanted, also where it lacks what was just saved. */
  expectOtherText(): void {
    this.#stored.expectOther();
  }

  /** Storage wins. What the user had typed stays in the editor's history, and here until it is no longer wanted. */
  #adopt(content: string, version: string | null): void {
    const held = this.#holders.read();
    const isShown = held?.content === content;
    const text = isShown ? held : this.#show(content);
    const base = this.#stored.findTextBehind(content);
    if (held && !isShown && (this.#hasUnstoredEdits || base !== this.#stored.current.content)) {
      this.#replaced = [...this.#replaced, { content: held.content, base: base ?? content }];
    }
    this.#stored.adopt({ content, version });
    this.#storedEdits = this.#edits;
    this.#currentRevision = text?.revision ?? null;
    this.#persistedRevision = this.#currentRevision;
    this.#error = null;
    this.#endEpoch();
    this.#publish();
  }

  /** The file is gone. The text stays and can be copied; `reconcileExternalBaseline` is the way back. */
  markStorageUnavailable(detail: Failure): void {
    this.#unavailable = detail;
    if (this.#write?.epoch === this.#epoch) this.#stored.doubt(this.#write.text.content);
    this.#endEpoch(detail);
    this.#updateInput();
    this.#publish();
  }

  /** What the missing file held when it went, or has been made anew with: from there others go on when it is back. */
  noteLastText({ content, version }: TextVersion): void {
    if (this.#unavailable !== null) this.#stored.confirm(this.#stored.current, { content, version });
  }

  #endEpoch(failure?: Failure): void {
    this.#epoch += 1;
    const waiters = [...(this.#write?.waiters.splice(0) ?? []), ...(this.#wanted?.waiters ?? [])];
    this.#wanted = null;
    settle(waiters, failure);
  }

  // What happens to the document

  registerView(view: DocumentSessionView): () => void {
    this.#views.add(view);
    view.setInputEnabled(!this.#isFrozen);
    return () => void this.#views.delete(view);
  }

  /** Nothing more can be typed until the returned function is called. */
  async prepareOperation(): Promise<() => void> {
    if (this.#disposed) throw new Error('The document has already been closed.');
    for (const view of this.#views) view.prepare();
    await this.#holders.prepareDetach();
    this.#operations += 1;
    this.#updateInput();
    let released = false;
    return () => {
      if (released) return;
      released = true;
      this.#operations -= 1;
      this.#updateInput();
      this.#scheduleAutoSave();
    };
  }

  /** The document has another path now, and goes on there. */
  rebindDocument(documentId: string): void {
    this.#documentId = documentId;
    this.#error = null;
    this.#unavailable = null;
    this.#updateInput();
    this.#scheduleAutoSave();
    this.#publish();
  }

  get #isFrozen(): boolean {
    return this.#disposed || this.#operations > 0;
  }

  #updateInput(): void {
    for (const view of this.#views) view.setInputEnabled(!this.#isFrozen);
    this.#holders.setInputEnabled(!this.#isFrozen && this.#unavailable === null);
  }

  /** Editors are let go. What is not stored yet still is by a later flush. */
  dispose(): void {
    if (this.#disposed) return;
    this.#disposed = true;
    this.#updateInput();
    this.#holders.releaseAll(this.#hasUnstoredEdits);
    this.#views.clear();
    this.#listeners.clear();
    this.#autoSaves.dispose();
    clearTimeout(this.#savedTimer);
    clearTimeout(this.#tryAgainTimer);
  }

  // What others see

  #showSaved(): void {
    clearTimeout(this.#savedTimer);
    this.#savedTimer = setTimeout(() => {
      this.#savedTimer = undefined;
      this.#publish();
    }, SAVED_STATUS_DURATION_MS);
  }

  #publish(): void {
    const next = this.#describe();
    if (JSON.stringify(next) === JSON.stringify(this.#state)) return;
    this.#state = next;
    for (const listener of this.#listeners) listener();
  }

  #describe(): DocumentSessionState {
    const detail = this.#unavailable ?? this.#error;
    return Object.freeze({
      documentId: this.#documentId,
      status: this.#status,
      error: detail === null ? null : Object.freeze({ code: 'persistence-failed', detail }),
      currentRevision: this.#currentRevision,
      persistedRevision: this.#persistedRevision,
      storageVersion: this.#stored.current.version,
      isFileMissing: this.#unavailable !== null,
      hasReplacedText: this.#replaced.length > 0,
    });
  }

  get #status(): DocumentSessionStatus {
    if (this.#unavailable !== null || this.#error !== null) return 'error';
    if (this.#write?.epoch === this.#epoch) return 'saving';
    if (this.#hasUnstoredEdits) return 'dirty';
    return this.#savedTimer === undefined ? 'clean' : 'saved';
  }
}

function strongest(reasons: readonly DocumentPersistenceReason[]): DocumentPersistenceReason {
  return reasons.reduce((one, other) => (REASON_PRIORITY[other] > REASON_PRIORITY[one] ? other : one));
}

function settle(waiters: readonly Waiter[], failure?: Failure): void {
  for (const { resolve, reject } of waiters) {
    if (failure === undefined) resolve();
    else reject(toError(failure));
  }
}

function toError({ message, code }: Failure): Error {
  return code === undefined ? new Error(message) : codedError(code, message);
}
