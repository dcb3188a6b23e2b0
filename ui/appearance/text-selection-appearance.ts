/**
 * Shares one set of listeners among all callers for a document. The first call starts the marking
 * and stores a lease with a count of 1; later calls raise the count. Each caller gets its own
 * release function, and the last release removes listeners and marks and drops the lease, so that
 * a later call starts afresh.
 */
interface SelectionAppearanceLease {
  references: number;
  readonly dispose: () => void;
}

const leases = new WeakMap<Document, SelectionAppearanceLease>();

/**
 * Marks the element that holds the selected text, and whether the window has the focus, so that the style sheets can
 * paint an inactive selection more faintly. Works until all callers have called the returned function.
 */
export function retainTextSelectionAppearance(document: Document): () => void {
  const existing = leases.get(document);
  if (existing) {
    existing.references += 1;
    return releaseOnce(document, existing);
  }
  const view = document.defaultView;
  // A document without a window, such as one from DOMParser, gets no lease, and its release does
  // nothing.
  if (!view) return () => {};
  const lease = { references: 1, dispose: markSelection(document, view) };
  leases.set(document, lease);
  return releaseOnce(document, lease);
}

function releaseOnce(document: Document, lease: SelectionAppearanceLease): () => void {
  let released = false;
  return () => {
    // With two callers, a repeated release by one would otherwise end the marking for the other.
    if (released) return;
    released = true;
    lease.references -= 1;
    if (lease.references > 0) return;
    lease.dispose();
    leases.delete(document);
  };
}

function markSelection(document: Document, view: Window): () => void {
  const root = document.documentElement;
  const listeners = new AbortController();
  const { signal } = listeners;
  let windowActive = document.hasFocus();
  let owner: Element | null = null;

  function update(): void {
    root.dataset['mvWindowActive'] = String(windowActive);
    const next = findSelectionOwner(document);
    if (next !== owner) owner?.removeAttribute('data-mv-native-selection');
    owner = next;
    const active = windowActive && focusIsAround(owner);
    owner?.setAttribute('data-mv-native-selection', active ? 'active' : 'inactive');
  }
  function focusIsAround(element: Element | null): boolean {
    // When no element has the focus, activeElement is the body, which counts as being around the
    // selection. A focused button elsewhere makes the selection inactive.
    const focused = document.activeElement ?? document.body;
    return focused === document.body || focused === root || focused.contains(element);
  }

  document.addEventListener('selectionchange', update, { signal });
  // Unlike focus and blur, focusin and focusout bubble, so the document hears of them.
  document.addEventListener('focusin', update, { signal });
  document.addEventListener('focusout', update, { signal });
  for (const type of ['focus', 'blur']) {
    const handler = () => {
      windowActive = type === 'focus';
      update();
    };
    view.addEventListener(type, handler, { signal });
  }
  // Text may be selected before the first event comes.
  update();
  return () => {
    listeners.abort();
    owner?.removeAttribute('data-mv-native-selection');
    delete root.dataset['mvWindowActive'];
  };
}

/** Ignores editors that draw their selection themselves. */
function findSelectionOwner(document: Document): Element | null {
  const selection = document.getSelection();
  if (!selection || selection.isCollapsed || selection.rangeCount === 0) return null;
  const node = selection.getRangeAt(0).commonAncestorContainer;
  const element = node instanceof Element ? node : node.parentElement;
  return element?.closest('[data-mv-selection-renderer]') ? null : element;
}
