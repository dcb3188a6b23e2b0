/*
 * The surfaces of one document (text views in split panes, widgets inside them) take turns, so that none measures what
 * another is still changing:
 *
 *     invalidated ──> read (all measure) ──> write (all publish) ──> commit (all settle) ──> again if needed
 */

export type EditorLayoutReason = 'host' | 'geometry' | 'content' | 'navigation' | 'typography' | 'appearance';

/**
 * The first four are steps of a participant; 'convergence' is only reported, for one still pending
 * after the last pass.
 */
type EditorLayoutPhase = 'prepare' | 'read' | 'write' | 'commit' | 'convergence';

export interface EditorLayoutParticipant {
  /** Called before the host changes something around the surface. */
  prepare(): void;
  /** False when there is nothing to write. */
  read(reasons: ReadonlySet<EditorLayoutReason>): boolean;
  /**
   * Called only after a read that returned true, once all surfaces of the pass have read.
   */
  write(): void;
  /**
   * Follows the writes of the whole pass. Invalidating from here asks for another pass within the
   * same flush.
   */
  commit(): void;
  /** A participant that failed is never called again. */
  onError?(error: unknown, phase: EditorLayoutPhase): void;
}

export interface EditorLayoutRegistration {
  invalidate(reason: EditorLayoutReason): void;
  /** Calls `changed` and lays out again at each new size of the element, until the returned function is called. */
  observe(element: Element, changed: () => void): () => void;
  dispose(): void;
}

/**
 * Counts since the layout of the document was created. A batch is one flush of up to three passes,
 * while commits counts each participant whose commit succeeded.
 */
export interface EditorLayoutSnapshot {
  readonly participants: number;
  readonly observedElements: number;
  readonly pending: number;
  readonly batches: number;
  readonly commits: number;
  readonly failures: number;
  readonly maxPasses: number;
  readonly recentBatchMs: readonly number[];
}

const MAX_PASSES = 3;
const KEPT_DURATIONS = 128;

/**
 * One registration. Neither `active` nor `faulted` is ever turned back: a surface that was
 * released or has failed needs a new registration to take part again.
 */
interface Entry {
  readonly element: Element;
  readonly participant: EditorLayoutParticipant;
  reasons: Set<EditorLayoutReason>;
  readonly observers: Set<() => void>;
  active: boolean;
  faulted: boolean;
}

/**
 * Holds the turn-taking for one document. Invalidated entries gather in #pending, and #flush works
 * them off in passes; #queued, #flushing and #hostDepth keep a flush from being queued twice, from
 * nesting in itself and from running in the middle of a host change.
 */
class DocumentEditorLayout {
  readonly #entries = new Map<Element, Entry>();
  readonly #pending = new Set<Entry>();
  readonly #observed = new Map<Element, Set<() => void>>();
  #observer: ResizeObserver | null = null;
  #queued = false;
  #flushing = false;
  #hostDepth = 0;
  readonly #hostPrepared = new Set<Entry>();
  #batches = 0;
  #commits = 0;
  #failures = 0;
  #maxPasses = 0;
  readonly #recentBatchMs: number[] = [];

  register(element: Element, participant: EditorLayoutParticipant): EditorLayoutRegistration {
    const known = this.#entries.get(element);
    // Releasing the earlier entry makes its registration inert, so a late dispose or invalidate
    // from it cannot touch the new one.
    if (known) this.#release(known);
    const entry: Entry = {
      element,
      participant,
      reasons: new Set(),
      observers: new Set(),
      active: true,
      faulted: false,
    };
    this.#entries.set(element, entry);
    return Object.freeze({
      invalidate: (reason: EditorLayoutReason) => this.#invalidate(entry, reason),
      observe: (target: Element, changed: () => void) => this.#observe(entry, target, changed),
      dispose: () => this.#release(entry),
    });
  }

  /** Runs the mutation on settled layout, and settles it again before it returns. */
  commit(root: Element, mutation: () => void): void {
    // Only the outermost change settles what was pending, so that participants prepare on a
    // finished layout. A nested one runs amid a mutation and must not measure.
    if (this.#hostDepth === 0) this.#flush();
    this.#hostDepth += 1;
    try {
      for (const entry of this.#entries.values()) {
        // Nested changes share one set, so a surface prepares once however many of them contain
        // it.
        if (!root.contains(entry.element) || this.#hostPrepared.has(entry)) continue;
        if (this.#call(entry, 'prepare', ({ participant }) => participant.prepare())) {
          this.#hostPrepared.add(entry);
        }
      }
      mutation();
    } finally {
      this.#hostDepth -= 1;
      if (this.#hostDepth === 0) {
        // This also queues a microtask, but the flush below comes first and the microtask usually
        // finds nothing left. If a flush is already running, the entries wait for its next pass.
        for (const entry of this.#hostPrepared) this.#invalidate(entry, 'host');
        this.#hostPrepared.clear();
        this.#flush();
      }
    }
  }

  snapshot(): EditorLayoutSnapshot {
    return Object.freeze({
      participants: this.#entries.size,
      observedElements: this.#observed.size,
      pending: this.#pending.size,
      batches: this.#batches,
      commits: this.#commits,
      failures: this.#failures,
      maxPasses: this.#maxPasses,
      recentBatchMs: Object.freeze([...this.#recentBatchMs]),
    });
  }

  #invalidate(entry: Entry, reason: EditorLayoutReason): void {
    if (!entry.active || entry.faulted) return;
    entry.reasons.add(reason);
    this.#pending.add(entry);
    // Nothing needs queuing in these cases: the waiting microtask, the next pass or the end of the
    // host change picks the entry up. Several reasons in one task thus share one flush.
    if (this.#queued || this.#flushing || this.#hostDepth > 0) return;
    this.#queued = true;
    queueMicrotask(() => {
      this.#queued = false;
      this.#flush();
    });
  }

  #flush(): void {
    if (this.#flushing || this.#hostDepth > 0 || this.#pending.size === 0) return;
    this.#flushing = true;
    const start = performance.now();
    let passes = 0;
    try {
      while (this.#pending.size > 0 && passes < MAX_PASSES) {
        passes += 1;
        this.#runPass();
      }
      // Whatever the third pass has invalidated again is faulted, which keeps surfaces that
      // trigger each other from looping forever. Faulting deletes from the set during iteration,
      // which a Set allows.
      for (const entry of this.#pending) {
        const error = new Error(`Editor layout did not converge in ${MAX_PASSES} passes`);
        this.#fault(entry, error, 'convergence');
      }
    } finally {
      this.#flushing = false;
      this.#batches += 1;
      this.#maxPasses = Math.max(this.#maxPasses, passes);
      this.#recentBatchMs.push(performance.now() - start);
      if (this.#recentBatchMs.length > KEPT_DURATIONS) this.#recentBatchMs.shift();
    }
  }

  #runPass(): void {
    // The set is copied and emptied first, so that anything invalidated during this pass lands in
    // the next one.
    const batch = [...this.#pending];
    this.#pending.clear();
    const ready = batch.filter((entry) => {
      const { reasons } = entry;
      // A fresh set instead of clearing the old one: the participant still reads the old set, and
      // new reasons must not mix into it.
      entry.reasons = new Set();
      let hasChanges = false;
      // The flag stays false when the call is skipped or throws, which keeps such an entry out of
      // the write and commit steps.
      this.#call(entry, 'read', ({ participant }) => void (hasChanges = participant.read(reasons)));
      return hasChanges;
    });
    for (const entry of ready) this.#call(entry, 'write', ({ participant }) => participant.write());
    for (const entry of ready) {
      if (this.#call(entry, 'commit', ({ participant }) => participant.commit())) this.#commits += 1;
    }
  }

  /** False when the participant was not called, or failed. */
  #call(entry: Entry, phase: EditorLayoutPhase, action: (entry: Entry) => void): boolean {
    const { element, active, faulted } = entry;
    // Tested anew before each step, because an earlier callback may have removed, replaced or
    // faulted this entry. A detached element is skipped without counting as a failure.
    if (!active || faulted || !element.isConnected || this.#entries.get(element) !== entry) return false;
    try {
      action(entry);
      return true;
    } catch (error) {
      this.#fault(entry, error, phase);
      return false;
    }
  }

  /**
   * Takes one entry out of all further layout without disturbing the others. It stays registered,
   * and is counted as a participant, until it is released. An error thrown by onError is only
   * logged, so it cannot break off the pass.
   */
  #fault(entry: Entry, error: unknown, phase: EditorLayoutPhase): void {
    entry.faulted = true;
    entry.reasons.clear();
    this.#pending.delete(entry);
    for (const stop of entry.observers) stop();
    this.#failures += 1;
    try {
      if (entry.participant.onError) entry.participant.onError(error, phase);
      else console.error(`Editor layout failed during ${phase}`, error);
    } catch (reportError) {
      console.error('Editor layout error reporting failed', reportError);
    }
  }

  #observe(entry: Entry, element: Element, changed: () => void): () => void {
    if (!entry.active || entry.faulted) return () => {};
    const notify = (): void => {
      try {
        changed();
      } catch (error) {
        this.#fault(entry, error, 'read');
      }
      // Does nothing if the callback has just failed, since the entry is then faulted.
      this.#invalidate(entry, 'geometry');
    };
    const stop = (): void => {
      entry.observers.delete(stop);
      const callbacks = this.#observed.get(element);
      // A second call finds its callback already gone and ends here. The element stays observed as
      // long as another callback is left.
      if (!callbacks?.delete(notify) || callbacks.size > 0) return;
      this.#observed.delete(element);
      this.#observer?.unobserve(element);
    };
    entry.observers.add(stop);
    const callbacks = this.#observed.get(element) ?? new Set();
    callbacks.add(notify);
    // The element is already being observed for an earlier callback; one observer serves them all.
    if (callbacks.size > 1) return stop;
    this.#observed.set(element, callbacks);
    this.#observer ??= this.#createObserver(element);
    this.#observer?.observe(element);
    return stop;
  }

  #createObserver(element: Element): ResizeObserver | null {
    const window = element.ownerDocument.defaultView;
    // Without a window or ResizeObserver the callbacks are kept but not called, and the next newly
    // observed element tries again.
    if (!window?.ResizeObserver) return null;
    return new window.ResizeObserver((changes) => {
      for (const { target } of changes) {
        for (const notify of this.#observed.get(target) ?? []) notify();
      }
      this.#flush(); // before the browser paints what was measured
    });
  }

  #release(entry: Entry): void {
    if (!entry.active) return;
    entry.active = false;
    this.#pending.delete(entry);
    this.#hostPrepared.delete(entry);
    for (const stop of entry.observers) stop();
    if (this.#entries.get(entry.element) === entry) this.#entries.delete(entry.element);
    // With the last entry the observer goes too; a later observe creates a new one.
    if (this.#entries.size > 0) return;
    this.#observer?.disconnect();
    this.#observer = null;
  }
}

/**
 * Keyed weakly, so a layout lasts no longer than its document.
 */
const layouts = new WeakMap<Document, DocumentEditorLayout>();

function layoutOf(document: Document): DocumentEditorLayout {
  const known = layouts.get(document);
  if (known) return known;
  const layout = new DocumentEditorLayout();
  layouts.set(document, layout);
  return layout;
}

/** A surface that registers again takes its own place. */
export function registerEditorLayoutParticipant(
  element: Element,
  participant: EditorLayoutParticipant,
): EditorLayoutRegistration {
  return layoutOf(element.ownerDocument).register(element, participant);
}

/** For every change that a host makes around editors: they keep their reading positions. */
export function commitEditorLayout(root: Element, mutation: () => void): void {
  layoutOf(root.ownerDocument).commit(root, mutation);
}

/**
 * Creates the layout if the document has none yet, and then reports zeros.
 */
export function getEditorLayoutSnapshot(document: Document): EditorLayoutSnapshot {
  return layoutOf(document).snapshot();
}
