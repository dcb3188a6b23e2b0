/*
 * Shows the headings of a long text as a rail of ticks, with a list of names that opens on hover
 * or focus. A new syntax tree leads, after a pause, to reading the headings; the buttons are drawn
 * again only if levels or texts differ. Measuring then places the rail and marks the heading being
 * read, as it also does on scrolling and on changes of geometry. Headings, ticks and items share
 * one index, so the three arrays must be replaced together.
 */
import { syntaxTree } from '@codemirror/language';
import { ViewPlugin, type EditorView, type ViewUpdate } from '@codemirror/view';
import { scrollTextViewIntoView } from '../../text/navigation-intent.ts';
import { getMarkdownLocalization, markdownLocalizationFacet } from '../contract/localization.ts';
import { getMarkdownHeadings, type MarkdownHeading } from '../links/heading-index.ts';
import './heading-outline.css';

/** A shorter text is its own outline. */
const MIN_HEADING_COUNT = 3;
/** Between two ticks of a rail that has room. */
const TICK_SPACING = 19;
const TICK_HEIGHT = 14;
const RAIL_MARGIN = 16;
/** Where the rail begins, as a part of the height, while there is room below. */
const RAIL_TOP = 0.18;
const LIST_HEIGHT = 320;
/** The list reaches out so far above and below the rail. */
const LIST_OVERHANG = 8;
/** A heading counts as read while it is this near below the upper edge. */
const ACTIVE_OFFSET = 24;
/** After the last key, so that a long text is not read at each. */
const READ_DELAY_MS = 200;
/**
 * A pointer or focus that returns within this time keeps the list open.
 */
const CLOSE_DELAY_MS = 140;

/**
 * Carries the results from the reading phase of a measurement to the writing phase, so that layout
 * is not read between writes.
 */
interface OutlineMeasure {
  readonly isShown: boolean;
  readonly top: number;
  readonly height: number;
  readonly listHeight: number;
  readonly active: number;
}

/** A rail beside a long text: a tick for each heading, and their names under the pointer. */
class HeadingOutline {
  readonly #view: EditorView;
  readonly #layer = document.createElement('nav');
  readonly #list = document.createElement('div');
  readonly #listening = new AbortController();
  /**
   * As of the last `#read`. Until the next one the positions may be out of date, which is why they
   * are limited to the length of the text before use.
   */
  #headings: readonly MarkdownHeading[] = [];
  #ticks: readonly HTMLButtonElement[] = [];
  #items: readonly HTMLButtonElement[] = [];
  #reading: ReturnType<typeof setTimeout> | undefined;
  #closing: ReturnType<typeof setTimeout> | undefined;

  constructor(view: EditorView) {
    this.#view = view;
    this.#layer.className = 'cm-md-heading-outline';
    this.#layer.hidden = true;
    this.#list.className = 'cm-md-heading-outline-popover';
    this.#list.dataset['mvScrollbar'] = 'content';
    this.#list.hidden = true;
    // `aria-controls` refers to this id, which must differ between editors on one page.
    this.#list.id = `heading-outline-${crypto.randomUUID()}`;
    view.dom.append(this.#layer);
    const { signal } = this.#listening;
    view.scrollDOM.addEventListener('scroll', () => this.#measure(), { passive: true, signal });
    // `pointerover` bubbles, so `#open` runs again for each tick the pointer enters. When focus
    // goes from tick to tick, `focusout` starts the closing and the `focusin` after it calls that
    // off.
    for (const event of ['pointerover', 'focusin']) {
      this.#layer.addEventListener(event, ({ target }) => this.#open(target), { signal });
    }
    for (const event of ['pointerleave', 'focusout']) {
      this.#layer.addEventListener(event, () => this.#closeSoon(), { signal });
    }
    this.#layer.addEventListener('keydown', (event) => this.#onKey(event), { signal });
    this.#read();
  }

  /** Of a long text the parser reads the end after it is shown. */
  update({ geometryChanged, startState, state }: ViewUpdate): void {
    const isOtherLanguage =
      startState.facet(markdownLocalizationFacet) !== state.facet(markdownLocalizationFacet);
    if (isOtherLanguage) this.#draw();
    // The tree is replaced by edits and by progress of the parser alike. Each new one restarts the
    // delay; the measuring is left to `#read`.
    if (syntaxTree(startState) !== syntaxTree(state)) {
      clearTimeout(this.#reading);
      this.#reading = setTimeout(() => this.#read(), READ_DELAY_MS);
    } else if (geometryChanged || isOtherLanguage) this.#measure();
  }

  destroy(): void {
    // A timer left running would read or close for a view that is gone.
    clearTimeout(this.#reading);
    clearTimeout(this.#closing);
    this.#listening.abort();
    this.#layer.remove();
  }

  #read(): void {
    const before = this.#headings;
    this.#headings = getMarkdownHeadings(this.#view.state);
    // If only positions have moved, the buttons stay and keep their focus. Their click handlers
    // look the heading up by index at the click, and so find the new position.
    if (!isSameOutline(before, this.#headings)) this.#draw();
    this.#measure();
  }

  #draw(): void {
    const { t } = getMarkdownLocalization(this.#view);
    this.#layer.ariaLabel = t('editor.markdown.outline');
    const nameOf = ({ text }: MarkdownHeading) => text || t('editor.markdown.untitledHeading');
    const create = (index: number, className: string): HTMLButtonElement => {
      const button = document.createElement('button');
      button.type = 'button';
      button.className = className;
      button.dataset['mvInteraction'] = 'navigation';
      button.addEventListener('click', () => this.#goTo(this.#headings[index]!));
      return button;
    };
    this.#ticks = this.#headings.map((heading, index) => {
      const tick = create(index, 'cm-md-heading-outline-tick');
      tick.ariaLabel = nameOf(heading);
      tick.setAttribute('aria-controls', this.#list.id);
      tick.ariaExpanded = 'false';
      // Levels 3 to 6 look alike here; the list below tells one more apart, with indents from 0 to
      // 3.
      tick.dataset['level'] = String(Math.min(heading.level, 3));
      return tick;
    });
    this.#items = this.#headings.map((heading, index) => {
      const item = create(index, 'cm-md-heading-outline-item');
      item.textContent = nameOf(heading);
      item.tabIndex = -1; // the ticks say the same to the keyboard
      item.style.setProperty('--cm-md-heading-indent', String(Math.min(heading.level - 1, 3)));
      return item;
    });
    this.#list.replaceChildren(...this.#items);
    // The new buttons carry no active mark until `#measure` has written it.
    this.#layer.replaceChildren(...this.#ticks, this.#list);
  }

  #measure(): void {
    // Requests with the same key replace one another, so many scroll events cost one measurement.
    this.#view.requestMeasure<OutlineMeasure>({
      key: this,
      read: (view) => {
        const { scrollDOM } = view;
        const room = scrollDOM.clientHeight;
        const count = this.#headings.length;
        // With 600 pixels of room, 10 headings want 9 * 19 + 14 = 185 and begin at 108. 50
        // headings want 945, get 568 and begin at 16; the ticks then have to share less space.
        const wanted = (count - 1) * TICK_SPACING + TICK_HEIGHT;
        const height = Math.max(TICK_HEIGHT, Math.min(room - 2 * RAIL_MARGIN, wanted));
        const top = Math.max(RAIL_MARGIN, Math.min(room * RAIL_TOP, room - height - RAIL_MARGIN));
        const marker = scrollDOM.scrollTop + ACTIVE_OFFSET;
        const isLong = scrollDOM.scrollHeight > room + 8;
        const end = view.state.doc.length; // the headings may be those of a longer text
        // Finds the first heading below the marker; the one before it is active. If that is
        // heading 3, 2 is active. With none below it is the last, and above the first heading it
        // is still 0.
        const next = this.#headings.findIndex(
          ({ position }) => view.lineBlockAt(Math.min(position, end)).top > marker,
        );
        return {
          isShown: count >= MIN_HEADING_COUNT && isLong,
          top,
          height,
          listHeight: Math.min(LIST_HEIGHT, room - top),
          active: Math.max(0, (next === -1 ? count : next) - 1),
        };
      },
      write: ({ isShown, top, height, listHeight, active }) => {
        this.#layer.hidden = !isShown;
        this.#layer.style.top = `${top}px`;
        this.#layer.style.height = `${height}px`;
        this.#list.style.maxHeight = `${listHeight}px`;
        for (const [index, tick] of this.#ticks.entries()) {
          // Only the active tick is a stop for Tab; the arrow keys reach the others.
          tick.tabIndex = index === active ? 0 : -1;
          tick.ariaCurrent = this.#items[index]!.ariaCurrent = index === active ? 'location' : null;
        }
      },
    });
  }

  #goTo({ position }: MarkdownHeading): void {
    const { doc } = this.#view.state;
    // The margin of 16 is less than `ACTIVE_OFFSET`, so a heading that reaches this place counts
    // as the one being read.
    scrollTextViewIntoView(this.#view, Math.min(position, doc.length), { y: 'start', yMargin: RAIL_MARGIN });
    this.#view.focus();
  }

  /** Beside a tick one reads its name. */
  #open(target: EventTarget | null): void {
    clearTimeout(this.#closing);
    // Must come before the sizes are read below: a hidden list has none.
    this.#list.hidden = false;
    // -1 for anything but a tick, such as an item of the list. Then no name is highlighted and the
    // list stays where it is.
    const index = this.#ticks.indexOf(target as HTMLButtonElement);
    for (const [place, each] of this.#items.entries()) {
      each.classList.toggle('is-pointed', place === index);
      this.#ticks[place]!.ariaExpanded = String(place === index);
    }
    const tick = this.#ticks[index];
    const item = this.#items[index];
    if (!tick || !item) return;
    const { clientHeight, offsetHeight } = this.#list;
    // Brings the name to the middle of the list, as far as it can scroll.
    this.#list.scrollTop = item.offsetTop - (clientHeight - item.offsetHeight) / 2;
    const beside = tick.offsetTop + (tick.offsetHeight - offsetHeight) / 2;
    const lowest = this.#layer.offsetHeight + LIST_OVERHANG - offsetHeight;
    // Beside a rail of 185, a list of 150 may lie between -8 and 43. A tick at 0 would put it at
    // -68, so it gets -8. A list too high for the range also begins at -8.
    this.#list.style.top = `${Math.max(-LIST_OVERHANG, Math.min(beside, lowest))}px`;
  }

  #closeSoon(): void {
    clearTimeout(this.#closing);
    this.#closing = setTimeout(() => this.#close(), CLOSE_DELAY_MS);
  }

  #close(): void {
    this.#list.hidden = true;
    for (const tick of this.#ticks) tick.ariaExpanded = 'false';
  }

  #onKey(event: KeyboardEvent): void {
    const index = this.#ticks.indexOf(event.target as HTMLButtonElement);
    const last = this.#ticks.length - 1;
    // Stops at both ends instead of going round.
    const [next, previous] = [Math.min(index + 1, last), Math.max(index - 1, 0)];
    const targets: Readonly<Record<string, number>> = {
      ArrowDown: next,
      ArrowRight: next,
      ArrowUp: previous,
      ArrowLeft: previous,
      Home: 0,
      End: last,
    };
    const target = targets[event.key];
    if (index === -1 || (target === undefined && event.key !== 'Escape')) return;
    // With the list closed, Escape is left to whoever else wants it.
    if (target === undefined && this.#list.hidden) return;
    event.preventDefault();
    if (target === undefined) this.#close();
    else this.#ticks[target]!.focus();
  }
}

function isSameOutline(before: readonly MarkdownHeading[], after: readonly MarkdownHeading[]): boolean {
  const isSame = ({ level, text }: MarkdownHeading, index: number) =>
    before[index]!.level === level && before[index]!.text === text;
  // The lengths come first: `isSame` relies on `before` having an entry for each index. Positions
  // are left out on purpose, since they do not show in the buttons.
  return before.length === after.length && after.every(isSame);
}

export const markdownHeadingOutline = ViewPlugin.fromClass(HeadingOutline);
