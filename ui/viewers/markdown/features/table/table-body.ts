/*
 * The rows of a table. A long one draws only those near the view: its rows are in sections, and one that is far away
 * keeps nothing but its height.
 */

export interface RowDrawer {
  create(line: string): HTMLTableRowElement;
  /** Shows another text in a row; whoever writes in it stays there. */
  update(row: HTMLTableRowElement, line: string): void;
  /** What is in an element is about to leave. */
  end(element: Element): void;
}

export interface DrawnRow {
  readonly index: number;
  readonly element: HTMLTableRowElement;
}

interface Section {
  readonly element: HTMLTableSectionElement;
  size: number;
  isDrawn: boolean;
}

interface Span {
  readonly from: number;
  readonly to: number;
}

/** So few that none of them holds up a frame. */
const SECTION_ROWS = 8;
/** As many as the first view shows. */
const FIRST_ROWS = 48;
export const ROW_HEIGHT = 35;

export class TableBody {
  readonly #table: HTMLTableElement;
  readonly #drawer: RowDrawer;
  readonly #scroller: HTMLElement;
  #lines: readonly string[] = [];
  #sections: Section[] = [];
  /** Null while all rows are drawn. */
  #observer: IntersectionObserver | null = null;

  constructor(table: HTMLTableElement, scroller: HTMLElement, drawer: RowDrawer) {
    this.#table = table;
    this.#scroller = scroller;
    this.#drawer = drawer;
  }

  /**
   * @param overscan How many rows around the view are drawn; null for all.
   * @param kept A row that stays the same element: its old and its new place.
   */
  show(
    lines: readonly string[],
    overscan: number | null,
    kept: { readonly from: number; readonly to: number } | null = null,
  ): void {
    const old = this.#lines;
    this.#lines = lines;
    const isOther = (overscan === null) !== (this.#observer === null);
    if (this.#sections.length === 0 || isOther || lines.length - old.length > FIRST_ROWS) {
      this.#build(overscan);
      return;
    }
    if (kept) {
      this.#replace(old, { from: kept.from, to: old.length }, { from: kept.to, to: lines.length });
      this.#replace(old, { from: 0, to: kept.from }, { from: 0, to: kept.to });
    } else this.#replace(old, { from: 0, to: old.length }, { from: 0, to: lines.length });
  }

  /** Rows of the old lines become those of the new ones. */
  #replace(lines: readonly string[], old: Span, next: Span): void {
    let { from } = old;
    let { from: start, to: end } = next;
    let { to } = old;
    while (from < to && start < end && lines[from] === this.#lines[start])
      [from, start] = [from + 1, start + 1];
    while (to > from && end > start && lines[to - 1] === this.#lines[end - 1]) [to, end] = [to - 1, end - 1];
    for (; from < to && start < end; from += 1, start += 1) {
      const row = this.#findDrawnRow(from);
      if (row) this.#drawer.update(row, this.#lines[start]!);
    }
    if (start < end) this.#insert(from, this.#lines.slice(start, end));
    else this.#remove(from, to - from);
  }

  /** Shows all rows anew that are drawn. */
  updateAll(): void {
    for (const { index, element } of this.getDrawnRows()) this.#drawer.update(element, this.#lines[index]!);
  }

  /** Draws it, if it isn't there. */
  getRow(index: number): HTMLTableRowElement | null {
    const place = this.#locate(index, true);
    if (!place) return null;
    this.#draw(place.section);
    return place.section.element.rows[place.offset] ?? null;
  }

  getDrawnRows(): readonly DrawnRow[] {
    const rows: DrawnRow[] = [];
    let from = 0;
    for (const { element, size, isDrawn } of this.#sections) {
      if (isDrawn)
        rows.push(...[...element.rows].map((row, offset) => ({ index: from + offset, element: row })));
      from += size;
    }
    return rows;
  }

  indexOf(row: HTMLTableRowElement): number {
    let index = 0;
    for (const { element, size } of this.#sections) {
      if (element === row.parentElement) return index + row.sectionRowIndex;
      index += size;
    }
    return -1;
  }

  end(): void {
    this.#observer?.disconnect();
  }

  #build(overscan: number | null): void {
    this.#observer?.disconnect();
    for (const { element } of this.#sections) {
      this.#drawer.end(element);
      element.remove();
    }
    this.#observer =
      overscan === null
        ? null
        : new IntersectionObserver((entries) => this.#follow(entries), {
            root: this.#scroller,
            rootMargin: `${overscan * ROW_HEIGHT}px 0px`,
          });
    const sectionRows = overscan === null ? Math.max(1, this.#lines.length) : SECTION_ROWS;
    this.#sections = [];
    let from = 0;
    do {
      const element = document.createElement('tbody');
      const size = Math.min(sectionRows, this.#lines.length - from);
      const section = { element, size, isDrawn: false };
      this.#sections.push(section);
      if (overscan === null || from < FIRST_ROWS) this.#draw(section);
      else this.#leaveHeight(section, size * ROW_HEIGHT);
      this.#table.append(element);
      this.#observer?.observe(element);
      from += size;
    } while (from < this.#lines.length);
  }

  #follow(entries: readonly IntersectionObserverEntry[]): void {
    const { top } = this.#scroller.getBoundingClientRect();
    const above: { readonly element: HTMLElement; readonly height: number }[] = [];
    for (const { target, isIntersecting, boundingClientRect } of entries) {
      const section = this.#sections.find(({ element }) => element === target);
      if (!section || section.isDrawn === isIntersecting) continue;
      if (isIntersecting) {
        this.#draw(section);
        if (boundingClientRect.bottom <= top)
          above.push({ element: section.element, height: boundingClientRect.height });
      } else if (!target.contains(document.activeElement))
        this.#leaveHeight(section, boundingClientRect.height);
    }
    // What somebody reads stays where it is when rows above it are higher than they seemed.
    const growth = above.reduce((sum, { element, height }) => sum + element.offsetHeight - height, 0);
    if (growth !== 0) this.#scroller.scrollTop += growth;
  }

  #draw(section: Section): void {
    if (section.isDrawn) return;
    section.isDrawn = true;
    const from = this.#sections
      .slice(0, this.#sections.indexOf(section))
      .reduce((sum, { size }) => sum + size, 0);
    const lines = this.#lines.slice(from, from + section.size);
    section.element.replaceChildren(...lines.map((line) => this.#drawer.create(line)));
    this.#number(section, from);
  }

  #leaveHeight(section: Section, height: number): void {
    section.isDrawn = false;
    this.#drawer.end(section.element);
    const row = document.createElement('tr');
    row.className = 'cm-md-table-virtual-spacer';
    row.ariaHidden = 'true';
    row.style.height = `${height}px`;
    section.element.replaceChildren(row);
  }

  /** Where not all rows are drawn, each says which one it is. */
  #number({ element }: Section, from: number): void {
    if (!this.#observer) return;
    for (const [offset, row] of [...element.rows].entries()) row.ariaRowIndex = String(from + offset + 2);
  }

  #insert(index: number, lines: readonly string[]): void {
    const { section, offset } = this.#locate(index)!;
    section.size += lines.length;
    if (section.isDrawn) {
      const rows = lines.map((line) => this.#drawer.create(line));
      const next = section.element.rows[offset];
      if (next) next.before(...rows);
      else section.element.append(...rows);
    }
    this.#numberAll();
  }

  #remove(index: number, count: number): void {
    for (let left = count; left > 0; left -= 1) {
      const { section, offset } = this.#locate(index, true)!;
      section.size -= 1;
      if (section.isDrawn) {
        const row = section.element.rows[offset]!;
        this.#drawer.end(row);
        row.remove();
      }
      if (section.size > 0 || this.#sections.length === 1) continue;
      section.element.remove();
      this.#sections = this.#sections.filter((each) => each !== section);
    }
    if (count > 0) this.#numberAll();
  }

  #numberAll(): void {
    let from = 0;
    for (const section of this.#sections) {
      if (section.isDrawn) this.#number(section, from);
      from += section.size;
    }
  }

  #findDrawnRow(index: number): HTMLTableRowElement | null {
    const { section, offset } = this.#locate(index, true)!;
    return section.isDrawn ? section.element.rows[offset]! : null;
  }

  /** @param isRow Leaves out the place behind the last row of a section. */
  #locate(index: number, isRow = false): { readonly section: Section; readonly offset: number } | null {
    let offset = index;
    for (const section of this.#sections) {
      if (offset < section.size || (!isRow && offset === section.size)) return { section, offset };
      offset -= section.size;
    }
    return null;
  }
}
