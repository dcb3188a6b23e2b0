/*
 * Runs one layout participant for an editor view: a change raises `revision`, `read` compares
 * sizes and styles with the last settled ones, `write` publishes changed sizes, and `commit`
 * restores the anchor, flushes the engine and records the outcome in `settled`. `measured` carries
 * the reading to the later steps, which need it in that order and for the same text. Scroll, input
 * and update handlers decide in between whether the anchor still stands. While `revision` equals
 * `settled.revision`, nothing is pending and the stored scroll position may be reused.
 */
import type { Text } from '@codemirror/state';
import { EditorView, logException, ViewPlugin, type ViewUpdate } from '@codemirror/view';
import { registerEditorLayoutParticipant, type EditorLayoutReason } from '../surface/editor-layout.ts';
import { createTextViewLayoutEngine } from './layout-engine.ts';
import { textViewNavigationIntent } from './navigation-intent.ts';
import { hasMoved, ObservedSizes, type SizeChange, type SizeListener } from './observed-sizes.ts';
import {
  captureReadingAnchor,
  mapReadingAnchor,
  restoreReadingAnchor,
  type ReadingAnchor,
} from './reading-anchor.ts';

/*
 * Keeps the line at the upper edge where it is while panes, fonts and widgets change their size:
 *
 *     settled ──anchor taken──> something changes ──> measured ──> anchor restored ──> settled
 *        ^                                                                                │
 *        └── the user or the program goes elsewhere: the anchor is dropped, the next one taken
 */

export interface TextViewViewportLayout {
  /** Tells the sizes of an element inside the view, until the returned function is called. */
  observe(element: Element, onHeight?: SizeListener, onWidth?: SizeListener): () => void;
  /** One measurement together with the view's own; dropped when the text changes meanwhile. */
  schedule<Value>(
    key: object,
    read: (view: EditorView) => Value,
    write: (value: Value, view: EditorView) => void,
  ): void;
  request(): void;
  invalidate(reason: EditorLayoutReason): void;
  update(update: ViewUpdate): void;
  /** The view is about to scroll somewhere. */
  navigation(): void;
  /** For the next view of the text. Asking the view itself costs a layout of the page while it is being taken away. */
  scrollSnapshot(): ReturnType<EditorView['scrollSnapshot']>;
  snapshot(): TextViewLayoutSnapshot;
  dispose(): void;
}

/**
 * The layout is settled while `revision` equals `committedRevision`; `committedWidth` is -1 until
 * the first commit.
 */
interface TextViewLayoutSnapshot {
  readonly revision: number;
  readonly committedRevision: number;
  readonly committedWidth: number;
  readonly commits: number;
  readonly skipped: number;
  readonly maxCommitMs: number;
  readonly disposed: boolean;
  readonly suspended: boolean;
  readonly faulted: boolean;
}

interface Place {
  readonly top: number;
  readonly left: number;
  readonly effect: ReturnType<EditorView['scrollSnapshot']>;
}

/**
 * Handed from `read` to `commit`. `revision` is the one at reading time, so a change noted
 * afterwards leaves the layout unsettled; `text` tells by identity whether the document has been
 * replaced.
 */
interface LayoutRead {
  readonly metrics: string;
  readonly changes: readonly SizeChange[];
  readonly revision: number;
  readonly text: Text;
}

const METRICS = [
  'fontFamily',
  'fontSize',
  'fontWeight',
  'fontStyle',
  'fontStretch',
  'fontFeatureSettings',
  'fontVariationSettings',
  'lineHeight',
  'letterSpacing',
  'whiteSpace',
  'direction',
  'paddingTop',
  'paddingBottom',
  'paddingLeft',
  'paddingRight',
] as const;

function createTextViewViewportLayout(view: EditorView): TextViewViewportLayout {
  const { scrollDOM: scroller, contentDOM: content } = view;
  const engine = createTextViewLayoutEngine(view);
  const sizes = new ObservedSizes();
  const listening = new AbortController();
  let anchor: ReadingAnchor | null = null;
  let measured: LayoutRead | null = null;
  // No element has a size of -1, so `hasSettledSize` is false until the first commit.
  let settled = { width: -1, height: -1, contentHeight: -1, metrics: '', revision: 0 };
  /** Where the layout itself has last scrolled to. */
  let expectedScrollTop = scroller.scrollTop;
  let place: Place | null = null;
  let revision = 0;
  let commits = 0;
  let skipped = 0;
  let maxCommitMs = 0;
  let suspended = true;
  let committing = false;
  let faulted = false;
  let disposed = false;
  const isActive = () => !faulted && !disposed;
  const contentHeight = () => content.getBoundingClientRect().height;
  const hasSettledSize = () =>
    scroller.clientWidth === settled.width && scroller.clientHeight === settled.height;
  // Scroll positions can be fractions: 600.4 against an expected 600 is no scroll, 601 is one.
  const hasScrolled = () => Math.abs(scroller.scrollTop - expectedScrollTop) > 0.5;
  const isAtEnd = () => scroller.scrollHeight - scroller.clientHeight - scroller.scrollTop <= 1;
  const noteChange = () => void (revision += 1);

  /** Somebody may have scrolled, and the event comes only after this. A text that became shorter scrolls by itself. */
  function forgetOtherPlace(): void {
    // Say 600 was expected and 450 is found, with 850 of content in a view 400 high: 850 - 400 -
    // 450 = 0, so the shorter text has pulled the view up and the anchor stays.
    const isPulledUp = scroller.scrollTop < expectedScrollTop && isAtEnd();
    if (hasSettledSize() && hasScrolled() && !isPulledUp) anchor = null;
  }

  function capture(): void {
    anchor = captureReadingAnchor(view);
    expectedScrollTop = scroller.scrollTop;
  }

  function read(reasons: ReadonlySet<EditorLayoutReason>): boolean {
    measured = null;
    if (!isActive()) return false;
    const wasSuspended = suspended;
    suspended = scroller.clientWidth === 0 || scroller.clientHeight === 0;
    if (suspended) return false;
    const mayLookOtherwise = reasons.has('appearance') || reasons.has('typography');
    const metrics = mayLookOtherwise ? readMetrics(content) : settled.metrics;
    const changes = sizes.read();
    const hasChanged =
      wasSuspended ||
      !hasSettledSize() ||
      hasMoved(contentHeight(), settled.contentHeight) ||
      metrics !== settled.metrics ||
      changes.length > 0;
    // These three reasons lead to a commit even when all values are equal: a font that finishes
    // loading, for one, can change the glyphs but no computed style.
    if (!hasChanged && !['content', 'navigation', 'typography'].some((each) => reasons.has(each as never))) {
      skipped += 1;
      // Nothing needs a commit, so the pending revision counts as settled.
      settled.revision = revision;
      return false;
    }
    measured = { metrics, changes, revision, text: view.state.doc };
    return true;
  }

  function commit(): void {
    const settling = measured;
    measured = null;
    if (!settling || !isActive()) return;
    // What was measured in the old text may not fit the new one, so another pass is asked for
    // instead.
    if (settling.text !== view.state.doc) {
      invalidate('content');
      return;
    }
    const start = performance.now();
    // While this is set, `update`, `onScroll` and `navigation` leave the anchor alone, since what
    // happens now comes from the commit itself.
    committing = true;
    forgetOtherPlace();
    try {
      if (anchor) restoreReadingAnchor(view, anchor);
      engine.flush(anchor?.position ?? view.state.selection.main.head);
      // The scroll event of a restore arrives when `committing` is false again. The position
      // remembered here keeps `onScroll` from taking it for the user's.
      if (anchor) expectedScrollTop = scroller.scrollTop;
      else capture();
      settled = {
        width: scroller.clientWidth,
        height: scroller.clientHeight,
        contentHeight: contentHeight(),
        metrics: settling.metrics,
        revision: settling.revision,
      };
      place = { top: scroller.scrollTop, left: scroller.scrollLeft, effect: view.scrollSnapshot() };
      commits += 1;
    } finally {
      committing = false;
      maxCommitMs = Math.max(maxCommitMs, performance.now() - start);
    }
  }

  const registration = registerEditorLayoutParticipant(view.dom, {
    prepare() {
      if (!isActive()) return;
      forgetOtherPlace();
      if (!anchor) capture();
    },
    read,
    write() {
      if (isActive() && measured?.text === view.state.doc) sizes.publish(measured.changes);
    },
    commit,
    onError(error, phase) {
      // One error ends the layout for good: `isActive` stays false, no further pass commits, and
      // `scrollSnapshot` asks the view directly.
      faulted = true;
      measured = null;
      anchor = null;
      logException(view.state, error, `editor viewport layout (${phase})`);
    },
  });

  function invalidate(reason: EditorLayoutReason): void {
    if (!isActive()) return;
    noteChange();
    registration.invalidate(reason);
  }

  function onScroll(): void {
    // With `place` null the first comparison is already true, so `place.left` is read only when
    // there is one.
    if (scroller.scrollTop !== place?.top || scroller.scrollLeft !== place.left) place = null;
    if (!isActive() || committing || !hasScrolled()) return;
    // While everything moves, the view has scrolled by itself.
    if (anchor && (!hasSettledSize() || hasMoved(contentHeight(), settled.contentHeight))) return;
    const end = { position: view.state.doc.length, offset: 0, edge: 'end', snapshot: null } as const;
    // At the end, the anchor becomes the last position of the text; elsewhere the next `prepare`
    // captures a new one.
    anchor = isAtEnd() ? end : null;
    invalidate('navigation');
  }

  // Drops the anchor, not `place`, and asks for no pass: a wheel turn or a key need not scroll,
  // and if it does, `onScroll` hears of it.
  const forgetPlace = () => void (anchor = null);
  const { signal } = listening;
  // Not the content: its size is what the layout makes.
  registration.observe(scroller, noteChange);
  // Scroll events of elements don't bubble, but capturing also sees those from inside the
  // scroller; `onScroll` therefore compares the scroller's own position.
  scroller.addEventListener('scroll', onScroll, { passive: true, capture: true, signal });
  for (const intent of ['wheel', 'touchstart']) {
    scroller.addEventListener(intent, forgetPlace, { passive: true, signal });
  }
  for (const intent of ['pointerdown', 'keydown']) content.addEventListener(intent, forgetPlace, { signal });
  const onFonts = ({ fontfaces }: FontFaceSetLoadEvent) => {
    if (fontfaces.length > 0) invalidate('typography');
  };
  view.dom.ownerDocument.fonts.addEventListener('loadingdone', onFonts, { signal });
  invalidate('geometry');

  return Object.freeze({
    observe(element, onHeight, onWidth) {
      return isActive() ? sizes.observe(registration, element, noteChange, onHeight, onWidth) : () => {};
    },
    schedule(key, readValue, write) {
      const { doc } = view.state;
      // CodeMirror's documents are immutable, so identity tells whether the text is still the one
      // the caller saw.
      const isCurrent = () => isActive() && view.state.doc === doc;
      if (!isActive()) return;
      view.requestMeasure({
        key,
        // The wrapping object keeps a read value of null or false apart from a dropped
        // measurement.
        read: () => (isCurrent() ? { value: readValue(view) } : null),
        write(result) {
          if (result && isCurrent()) write(result.value, view);
        },
      });
    },
    request: () => invalidate('geometry'),
    invalidate,
    update(update) {
      if (!isActive() || committing) return;
      // The anchor is carried through the edit first; a changed selection or a navigation then
      // drops it, while a plain edit keeps it.
      anchor = mapReadingAnchor(anchor, update);
      const { transactions, selectionSet, docChanged, geometryChanged } = update;
      const isNavigation = transactions.some(
        (each) => each.scrollIntoView || each.annotation(textViewNavigationIntent),
      );
      if (selectionSet || isNavigation) {
        anchor = null;
        invalidate('navigation');
      }
      if (docChanged) invalidate('content');
      else if (transactions.some(({ reconfigured }) => reconfigured)) invalidate('appearance');
      // The size comes last: asking for it costs a layout of the page.
      if (geometryChanged && revision === settled.revision && hasSettledSize()) invalidate('geometry');
    },
    navigation() {
      if (!committing) anchor = null;
    },
    scrollSnapshot() {
      // With a change pending, the stored effect could name an outdated place, so the view is
      // asked after all.
      const isSettled = isActive() && revision === settled.revision;
      return (isSettled && place?.effect) || view.scrollSnapshot();
    },
    snapshot: () => ({
      revision,
      committedRevision: settled.revision,
      committedWidth: settled.width,
      commits,
      skipped,
      maxCommitMs,
      disposed,
      suspended,
      faulted,
    }),
    dispose() {
      if (disposed) return;
      disposed = true;
      anchor = null;
      measured = null;
      listening.abort();
      registration.dispose();
      sizes.clear();
    },
  } satisfies TextViewViewportLayout);
}

function readMetrics(content: HTMLElement): string {
  const style = getComputedStyle(content);
  return METRICS.map((name) => style[name]).join(';');
}

/** Gives every view that has it a layout of its own. */
export const textViewViewportLayout = ViewPlugin.define(
  (view) => {
    const layout = createTextViewViewportLayout(view);
    // `update` and `dispose` work on closures and not on `this`, so they can be handed over
    // detached from `layout`.
    return { layout, update: layout.update, destroy: layout.dispose };
  },
  {
    provide: (plugin) =>
      EditorView.scrollHandler.of((view) => {
        // Only takes note of the coming scroll; returning false leaves the scrolling itself to
        // CodeMirror.
        view.plugin(plugin)?.layout.navigation();
        return false;
      }),
  },
);
