import type { TextViewDocumentModel } from '../../../documents/models/text-view-document-model.ts';
import { createStateStore } from '../../../core/state-store.ts';
import type { PageSource } from '../preview/use-page-source.ts';
import type { HtmlPoint } from './bridge-messages.ts';
import { HtmlVisualSession, type HtmlTextChange } from './visual-session.ts';

interface ShownPage {
  readonly session: HtmlVisualSession;
  readonly source: PageSource;
}

interface WrittenElement {
  readonly session: HtmlVisualSession;
  readonly id: string;
  /** Puts what others have made of its text into what is being typed. */
  readonly join: (change: HtmlTextChange) => void;
  readonly findCaret: () => number | undefined;
}

export type PageSuccession = ReturnType<typeof createPageSuccession>;

/** Whoever has finished one text may have pressed on the next. */
const PAUSE_MS = 500;

/**
 * The pages that show one document, one after the other. When others write to it, a new one is made, and takes its place as
 * soon as it can be seen, unless somebody writes on the page before: that stays until they have finished.
 */
export function createPageSuccession(makeNext: () => void) {
  const { getState, subscribe, replace } = createStateStore<readonly ShownPage[]>([]);
  let seen: HtmlVisualSession | null = null;
  let scroll: HtmlPoint = { x: 0, y: 0 };
  /** What others have written may be far away, and nobody should take it back unseen. */
  let moved: number | null = null;
  let written: WrittenElement | null = null;
  /** The pointer is down on the page that is seen, which has to stay for the click. */
  let isPressed = false;
  let isMaking = false;
  /** Others have written since the latest page was made. */
  let isOutdated = false;
  let pause: ReturnType<typeof setTimeout> | undefined;
  /** Of pages that had to make room, or will. */
  const endings: (() => void)[] = [];

  function followOthers(
    session: HtmlVisualSession,
    findTextChange: (id: string) => HtmlTextChange | null,
  ): void {
    isOutdated = true;
    if (written && written.session !== session) return;
    const change = written && findTextChange(written.id);
    if (written && change) written.join(change);
    else written = null;
    if (!isMaking && !isWriting()) makeNext();
  }

  /** Who has gone to another window may be changing the page there, and looks here how it comes out. */
  function isWriting(): boolean {
    return written !== null && document.hasFocus();
  }

  function renewSoon(): void {
    clearTimeout(pause);
    if (!isMaking && !isWriting() && !isPressed && isOutdated) pause = setTimeout(makeNext, PAUSE_MS);
  }

  function endOthers(): void {
    for (const end of endings.splice(0)) end();
  }

  return Object.freeze({
    getState,
    subscribe,
    /** The next page is being made. */
    begin(): void {
      isMaking = true;
    },
    /** Takes the text for it as it is by now. */
    read(model: TextViewDocumentModel, path: string): HtmlVisualSession {
      isOutdated = false;
      const session = new HtmlVisualSession(model, path, (find) => followOthers(session, find));
      return session;
    },
    /** It lies behind the one that is seen until it can be seen itself. */
    add(page: ShownPage): void {
      replace([...getState().filter(({ session }) => session === seen), page]);
    },
    /** `end` runs when the next page is seen. */
    makeRoom(end: () => void): void {
      clearTimeout(pause);
      endings.push(end);
    },
    endOthers,
    renewSoon,
    /** A page could be shown now, or something is wrong with it. False when it is not wanted any more. */
    noteMade(made: HtmlVisualSession): boolean {
      isMaking = false;
      if (!isWriting() && !isPressed) return true;
      isOutdated = true;
      replace(getState().filter(({ session }) => session !== made));
      return false;
    },
    noteSeen(next: HtmlVisualSession): void {
      seen = next;
      replace(getState().filter(({ session }) => session === next));
      endOthers();
      renewSoon();
    },
    noteWriting(session: HtmlVisualSession, element: WrittenElement | null): void {
      if (element === null && written?.session !== session) return;
      written = element;
      renewSoon();
    },
    notePress(isHeld: boolean): void {
      isPressed = isHeld;
      renewSoon();
    },
    noteScroll(place: HtmlPoint): void {
      scroll = place;
    },
    /** Undo or redo has changed the text here, and not on the page that is seen. */
    noteMoved(place: number): void {
      moved = place;
    },
    /** Where somebody was on the page before, and where they wrote: the element in the source, and the caret in its text. */
    takePlace() {
      const [element, change] = [written, moved];
      [written, moved] = [null, null];
      const start = element?.session.read(element.id)?.start;
      const caret = element?.findCaret();
      const isWritten = start !== undefined && caret !== undefined;
      return { scroll, moved: change, written: isWritten ? { start, caret } : null };
    },
  });
}
