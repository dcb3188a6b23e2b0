import type { Line } from '@codemirror/state';
import type { MarkdownElement } from '../contract/elements.ts';
import type { LineLook, MarkdownDrawing } from './drawing.ts';

/** A list item or a quote, with what is around it. */
interface Container {
  readonly to: number;
  readonly lists: number;
  readonly quotes: number;
  /** Around the outermost quote. */
  readonly listsAroundQuotes: number;
  /** The line on which the innermost item begins. */
  readonly itemFrom: number;
  readonly quotesInItem: number;
}

const PAGE: Container = {
  to: Infinity,
  lists: 0,
  quotes: 0,
  listsAroundQuotes: 0,
  itemFrom: -1,
  quotesInItem: 0,
};

/**
 * Lays out the lines of lists and quotes while the elements go by in the order of the source: each line once, however
 * deep it stands.
 */
export class MarkdownContainers {
  readonly #drawing: MarkdownDrawing;
  readonly #open: Container[] = [PAGE];
  /** The next line to lay out. */
  #next: number;

  constructor(from: number, drawing: MarkdownDrawing) {
    this.#next = from;
    this.#drawing = drawing;
  }

  enter({ kind, from, to }: MarkdownElement): void {
    const line = this.#drawing.lineAt(from);
    this.drawTo(line.from);
    const around = this.#open.at(-1)!;
    const isItem = kind === 'list';
    this.#open.push({
      to,
      lists: around.lists + (isItem ? 1 : 0),
      quotes: around.quotes + (isItem ? 0 : 1),
      listsAroundQuotes: around.quotes === 0 ? around.lists : around.listsAroundQuotes,
      itemFrom: isItem ? line.from : around.itemFrom,
      quotesInItem: isItem ? 0 : around.quotesInItem + 1,
    });
  }

  /** Lays out the lines that begin before the position; those of code keep their indentation. */
  drawTo(position: number, isCode = false): void {
    while (this.#next < position) {
      const container = this.#leave(this.#next);
      if (container === PAGE) break;
      const line = this.#drawing.lineAt(this.#next);
      const { classes, style } = describe(container, line.from);
      this.#drawing.addLine(line.from, classes, style);
      if (!isCode && container.lists > 0) this.#hideIndentation(line, container);
      this.#next = line.to + 1;
    }
    this.#next = Math.max(this.#next, position);
    this.#leave(position);
  }

  /** Passes lines in whose place something else is shown, and tells how that has to stand. */
  skipTo(position: number): LineLook | null {
    const container = this.#open.at(-1)!;
    this.#next = Math.max(this.#next, position);
    return container === PAGE ? null : describe(container, position);
  }

  #leave(position: number): Container {
    while (this.#open.at(-1)!.to < position) this.#open.pop();
    return this.#open.at(-1)!;
  }

  /** It says where a line belongs, and that is seen already. */
  #hideIndentation({ from, text }: Line, { quotes, itemFrom }: Container): void {
    if (text.trim() === '') return;
    const space = /[ \t]*/y;
    for (let mark = 0; ; mark += 1) {
      const start = space.lastIndex;
      space.exec(text);
      const end = space.lastIndex;
      const isLast = mark === quotes || text[end] !== '>';
      // Before the marker of an item it is a part of that.
      if (!isLast || from !== itemFrom) {
        this.#drawing.addSyntax({ from: from + start, to: from + end }, 'indentation', false);
      }
      if (isLast) return;
      space.lastIndex = end + (text[end + 1] === ' ' ? 2 : 1);
    }
  }
}

function describe(container: Container, lineFrom: number): LineLook {
  const { lists, quotes, listsAroundQuotes, itemFrom, quotesInItem } = container;
  const inList = lists > 0 ? 'cm-md-list-line' : '';
  if (quotes === 0) return { classes: inList, style: `--md-lists:${lists}` };
  const inItem = lineFrom === itemFrom ? quotesInItem : 0;
  return {
    classes: `${inList} cm-md-blockquote`.trim(),
    style: `--md-lists:${lists};--md-quotes:${quotes};--md-lists-around-quotes:${listsAroundQuotes};--md-quotes-in-item:${inItem}`,
  };
}
