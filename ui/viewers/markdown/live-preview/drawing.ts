import type { Range } from '@codemirror/state';
import { Decoration, type WidgetType } from '@codemirror/view';
import type { SourceRange } from '../contract/elements.ts';
import { HiddenMarkdownSyntaxWidget, type MarkdownSourceSyntaxKind } from './widgets.ts';

type MarkSpec = Parameters<typeof Decoration.mark>[0];

const HIDDEN = new Map<MarkdownSourceSyntaxKind, Decoration>();
const SHOWN = new Map<MarkdownSourceSyntaxKind, Decoration>();

/** Collects what is drawn over some lines. */
export class MarkdownDrawing {
  readonly decorations: Range<Decoration>[] = [];
  /** What the caret passes in one step. */
  readonly atomicRanges: Range<Decoration>[] = [];
  /** Their look depends on other documents and on headings elsewhere. */
  readonly links: Range<Decoration>[] = [];
  readonly #lines = new Map<number, { readonly classes: Set<string>; readonly style: Map<string, string> }>();

  /** Syntax is hidden, or shown for what it is while somebody edits around it. */
  addSyntax({ from, to }: SourceRange, kind: MarkdownSourceSyntaxKind, isRevealed: boolean): void {
    if (from >= to) return;
    if (isRevealed) this.decorations.push(once(SHOWN, kind, showSyntax).range(from, to));
    else this.#replace(once(HIDDEN, kind, hideSyntax).range(from, to));
  }

  addMark({ from, to }: SourceRange, spec: MarkSpec): void {
    if (from < to) this.decorations.push(Decoration.mark(spec).range(from, to));
  }

  addLink({ from, to }: SourceRange, spec: MarkSpec): void {
    const link = Decoration.mark(spec).range(from, to);
    this.decorations.push(link);
    this.links.push(link);
  }

  addWidget(widget: WidgetType, position: number): void {
    this.decorations.push(Decoration.widget({ widget, side: -1 }).range(position));
  }

  replaceInline({ from, to }: SourceRange, widget: WidgetType): void {
    if (from < to) this.#replace(Decoration.replace({ widget }).range(from, to));
  }

  /** Whole lines. `endsText` gives the caret a place behind a block that is the last thing in the text. */
  replaceBlock({ from, to }: SourceRange, widget: WidgetType, endsText: boolean): void {
    this.#replace(
      Decoration.replace({ widget, block: true, ...(endsText && { inclusiveEnd: false }) }).range(from, to),
    );
  }

  addLine(lineFrom: number, classes: readonly string[], style: Readonly<Record<string, string>> = {}): void {
    const line = this.#lines.get(lineFrom) ?? { classes: new Set(), style: new Map() };
    this.#lines.set(lineFrom, line);
    for (const name of classes) line.classes.add(name);
    for (const [property, value] of Object.entries(style)) line.style.set(property, value);
  }

  finish(): this {
    for (const [lineFrom, { classes, style }] of this.#lines) {
      const properties = [...style].map(([property, value]) => `${property}:${value}`).join(';');
      this.decorations.push(
        Decoration.line({
          class: [...classes].join(' '),
          ...(properties !== '' && { attributes: { style: properties } }),
        }).range(lineFrom),
      );
    }
    return this;
  }

  #replace(range: Range<Decoration>): void {
    this.decorations.push(range);
    this.atomicRanges.push(range);
  }
}

function once<Key>(known: Map<Key, Decoration>, key: Key, create: (key: Key) => Decoration): Decoration {
  const decoration = known.get(key) ?? create(key);
  known.set(key, decoration);
  return decoration;
}

function hideSyntax(kind: MarkdownSourceSyntaxKind): Decoration {
  return Decoration.replace({ widget: new HiddenMarkdownSyntaxWidget(kind), syntax: kind });
}

function showSyntax(kind: MarkdownSourceSyntaxKind): Decoration {
  return Decoration.mark({ class: `cm-md-source-syntax cm-md-source-syntax-${kind}` });
}
