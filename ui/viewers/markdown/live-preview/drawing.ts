import type { Line, Range, Text } from '@codemirror/state';
import { BlockWrapper, Decoration, type WidgetType } from '@codemirror/view';
import type { SourceRange } from '../contract/elements.ts';
import { HiddenMarkdownSyntaxWidget, type MarkdownSourceSyntaxKind } from './widgets.ts';

type MarkSpec = Parameters<typeof Decoration.mark>[0];
/** Of a line, as its element has them. */
export interface LineLook {
  readonly classes: string;
  readonly style: string;
}

const HIDDEN = new Map<MarkdownSourceSyntaxKind, Decoration>();
const SHOWN = new Map<MarkdownSourceSyntaxKind, Decoration>();
/** There are few ways in which a line looks, and the editor quickly compares what is the same. */
const LINES = new Map<string, Decoration>();

/** Collects what is drawn over some lines. */
export class MarkdownDrawing {
  /** What lies within lines. */
  readonly inline: Range<Decoration>[] = [];
  readonly lines: Range<Decoration>[] = [];
  /** What takes the place of whole lines, or of line breaks. */
  readonly blocks: Range<Decoration>[] = [];
  /** What the caret passes in one step. */
  readonly atomicRanges: Range<Decoration>[] = [];
  /** Their look depends on other documents and on headings elsewhere. */
  readonly links: Range<Decoration>[] = [];
  /** Around blocks that stand in lists and quotes. */
  readonly wrappers: Range<BlockWrapper>[] = [];
  readonly #doc: Text;
  #line: Line;
  readonly #looks = new Map<number, LineLook>();
  /** The markers at the beginning of the line in which somebody types them. */
  #typedMarkers: (SourceRange & { readonly kind: MarkdownSourceSyntaxKind }) | null = null;

  constructor(doc: Text) {
    this.#doc = doc;
    this.#line = doc.line(1);
  }

  /** What is drawn one after the other mostly lies in one line. */
  lineAt(position: number): Line {
    const { from, to } = this.#line;
    if (position < from || position > to) this.#line = this.#doc.lineAt(position);
    return this.#line;
  }

  /** Syntax is hidden, or shown for what it is while somebody edits around it. */
  addSyntax({ from, to }: SourceRange, kind: MarkdownSourceSyntaxKind, isRevealed: boolean): void {
    if (from >= to) return;
    if (isRevealed) this.inline.push(once(SHOWN, kind, () => showSyntax(kind)).range(from, to));
    else this.#replace(once(HIDDEN, kind, () => hideSyntax(kind)).range(from, to));
  }

  /**
   * A marker at the beginning of a line. All of them together stand before the text, so that it stays where it is.
   *
   * @param sign Is seen in the place of a hidden one.
   */
  addMarker({ from, to }: SourceRange, kind: MarkdownSourceSyntaxKind, isTyped: boolean, sign = ''): void {
    if (from >= to) return;
    const last = this.inline.at(-1);
    if (isTyped) this.#typedMarkers = { from: this.#typedMarkers?.from ?? from, to, kind };
    else if (sign === '' && last?.to === from && last.value === HIDDEN.get(kind)) {
      // The marks of quotes in quotes are hidden as one.
      this.inline.pop();
      this.atomicRanges.pop();
      this.addSyntax({ from: last.from, to }, kind, false);
    } else if (sign === '') this.addSyntax({ from, to }, kind, false);
    else this.#replace(hideSyntax(kind, sign).range(from, to));
  }

  addMark({ from, to }: SourceRange, spec: MarkSpec): void {
    if (from < to) this.inline.push(Decoration.mark(spec).range(from, to));
  }

  addLink({ from, to }: SourceRange, spec: MarkSpec): void {
    // Else a picture at an end of it would stand outside.
    const link = Decoration.mark({ ...spec, inclusive: true }).range(from, to);
    this.inline.push(link);
    this.links.push(link);
  }

  addWidget(widget: WidgetType, position: number): void {
    this.inline.push(Decoration.widget({ widget, side: -1 }).range(position));
  }

  replaceInline({ from, to }: SourceRange, widget: WidgetType): void {
    if (from < to) this.#replace(Decoration.replace({ widget }).range(from, to));
  }

  /**
   * Whole lines.
   *
   * @param endsText Gives the caret a place behind a block that is the last thing in the text.
   * @param around How lines would look there.
   */
  replaceBlock(
    { from, to }: SourceRange,
    widget: WidgetType,
    endsText: boolean,
    around: LineLook | null,
  ): void {
    const block = Decoration.replace({ widget, block: true, ...(endsText && { inclusiveEnd: false }) });
    this.blocks.push(block.range(from, to));
    this.atomicRanges.push(block.range(from, to));
    if (!around) return;
    const attributes = { class: around.classes, style: around.style };
    this.wrappers.push(BlockWrapper.create({ tagName: 'div', attributes }).range(from, to));
  }

  addLine(lineFrom: number, classes: string, style = ''): void {
    const look = this.#looks.get(lineFrom);
    const isNew = look && !look.classes.includes(classes);
    this.#looks.set(lineFrom, {
      classes: isNew ? `${look.classes} ${classes}` : (look?.classes ?? classes),
      style: look?.style || style,
    });
  }

  hasClass(lineFrom: number, name: string): boolean {
    return this.#looks.get(lineFrom)?.classes.includes(name) ?? false;
  }

  finish(): this {
    if (this.#typedMarkers) {
      const { from, to, kind } = this.#typedMarkers;
      const attributes = { style: `--md-length:${to - from}` };
      this.addMark({ from, to }, { class: `cm-md-typed-markers cm-md-typed-${kind}`, attributes });
    }
    for (const [lineFrom, look] of this.#looks) {
      const line = once(LINES, look.classes + look.style, () => drawLook(look));
      this.lines.push(line.range(lineFrom));
    }
    return this;
  }

  #replace(range: Range<Decoration>): void {
    const isInLine = range.to <= this.lineAt(range.from).to;
    (isInLine ? this.inline : this.blocks).push(range);
    this.atomicRanges.push(range);
  }
}

function once<Key>(known: Map<Key, Decoration>, key: Key, create: () => Decoration): Decoration {
  const decoration = known.get(key) ?? create();
  known.set(key, decoration);
  return decoration;
}

function drawLook({ classes, style }: LineLook): Decoration {
  return Decoration.line({ class: classes, ...(style !== '' && { attributes: { style } }) });
}

function hideSyntax(kind: MarkdownSourceSyntaxKind, sign = ''): Decoration {
  return Decoration.replace({ widget: new HiddenMarkdownSyntaxWidget(kind, sign), syntax: kind });
}

function showSyntax(kind: MarkdownSourceSyntaxKind): Decoration {
  return Decoration.mark({ class: `cm-md-source-syntax cm-md-source-syntax-${kind}` });
}
