import type { SourceRange } from './elements.ts';
import type {
  MarkdownCodeSourceReference,
  MarkdownImageDisplayMode,
  MarkdownMdxTab,
  MarkdownPictureModel,
  MarkdownTable,
  MarkdownVideoModel,
} from './feature-data.ts';
import type { MarkdownBlockComplexity, MarkdownMountedBlockExecution } from './render-budget.ts';

/*
 * How an element is shown. Whoever draws it, moves the caret over it or deletes its markers reads that here, and never
 * concludes it from the kind of the element.
 */

/** Why something stays source, or what a feature left out. */
export interface MarkdownDiagnostic {
  /** Such as "task.missing-data". */
  readonly code: string;
  readonly message: string;
}

interface PlanBase {
  /** What is drawn otherwise. */
  readonly sourceRange: SourceRange;
  readonly diagnostics: readonly MarkdownDiagnostic[];
}

interface Capabilities {
  /** The hidden source may be seen while the caret is in it. */
  readonly reveal: boolean;
  /** The caret takes it as one step. */
  readonly atomic: boolean;
  /** What Backspace behind it and Delete before it take away at once. */
  readonly deleteUnits: readonly SourceRange[];
}

/** The source as it was typed. */
export interface VisibleSourcePlan extends PlanBase {
  readonly presentation: 'visibleSource';
  readonly capabilities: Capabilities;
}

/** The content is styled, and its markers are hidden. */
export interface InlineMarkPlan extends PlanBase {
  readonly presentation: 'inlineMark';
  readonly contentRange: SourceRange;
  readonly markerRanges: readonly SourceRange[];
  readonly mark: TypedContentMark;
  readonly capabilities: Capabilities;
}

export interface TypedContentMark {
  readonly kind: 'inlineHtmlMark' | 'strong' | 'emphasis' | 'strike' | 'inlineCode' | 'link' | 'wikiLink';
  readonly tagName?: string;
  readonly className?: string;
  readonly attributes: Readonly<Record<string, string>>;
}

interface InlineAtoms {
  lineBreak: object;
  escape: object;
  image: {
    readonly picture: MarkdownPictureModel;
    readonly displayMode: MarkdownImageDisplayMode;
    /** A click opens the link around it. */
    readonly isLinked: boolean;
  };
  taskCheckbox: { readonly checked: boolean };
  /** TeX */
  mathInline: { readonly source: string };
}

export type InlineAtomKind = keyof InlineAtoms;
export type InlineAtomModel = {
  readonly [Kind in InlineAtomKind]: { readonly kind: Kind } & InlineAtoms[Kind];
}[InlineAtomKind];

/** One widget stands for the whole range, within a line. */
export interface MarkdownInlineAtomPlan<Kind extends InlineAtomKind = InlineAtomKind> extends PlanBase {
  readonly presentation: 'inlineAtom';
  readonly atom: Extract<InlineAtomModel, { kind: Kind }>;
  readonly layout: { readonly lineBreaks: number; readonly estimatedHeight?: number };
  readonly capabilities: Capabilities & {
    /** It can be opened into its source. */
    readonly expand: boolean;
  };
}

interface CodeEmbed {
  readonly language: string;
  readonly sourceReference: MarkdownCodeSourceReference | null;
  readonly code: string;
}

interface BlockEmbeds {
  codeBlock: CodeEmbed;
  mermaid: CodeEmbed;
  table: { readonly table: MarkdownTable };
  video: { readonly model: MarkdownVideoModel };
  webEmbed: { readonly href: string; readonly isBlocked: boolean };
  htmlBlock: { readonly source: string };
  mdxComponent: { readonly name: 'Tabs'; readonly tabs: readonly MarkdownMdxTab[]; readonly source: string };
  /** TeX */
  mathBlock: { readonly source: string };
  horizontalRule: object;
}

export type BlockEmbedKind = keyof BlockEmbeds;
export type BlockEmbedModel = {
  readonly [Kind in BlockEmbedKind]: { readonly kind: Kind } & BlockEmbeds[Kind];
}[BlockEmbedKind];

/** One widget stands for whole lines. */
export interface MarkdownBlockAtomPlan<Kind extends BlockEmbedKind = BlockEmbedKind> extends PlanBase {
  readonly presentation: 'blockAtom';
  readonly embed: Extract<BlockEmbedModel, { kind: Kind }>;
  readonly complexity: MarkdownBlockComplexity;
  readonly execution: MarkdownMountedBlockExecution;
  /** In pixels, until it has been measured. */
  readonly layout: { readonly estimatedHeight: number };
  readonly capabilities: Capabilities;
}

export type MarkdownElementPlan =
  | VisibleSourcePlan
  | InlineMarkPlan
  | MarkdownInlineAtomPlan
  | MarkdownBlockAtomPlan;

/** No block shows its source while the caret passes; it is one step, and no key deletes a part of it. */
export const BLOCK_EMBED_CAPABILITIES: Capabilities = Object.freeze({
  reveal: false,
  atomic: true,
  deleteUnits: Object.freeze([]),
});

const SOURCE_CAPABILITIES: Capabilities = Object.freeze({
  reveal: false,
  atomic: false,
  deleteUnits: Object.freeze([]),
});

export const NO_DIAGNOSTICS: readonly MarkdownDiagnostic[] = Object.freeze([]);

export function visibleSourcePlan(
  sourceRange: SourceRange,
  diagnostics: readonly MarkdownDiagnostic[] = NO_DIAGNOSTICS,
): VisibleSourcePlan {
  return { presentation: 'visibleSource', sourceRange, diagnostics, capabilities: SOURCE_CAPABILITIES };
}

export function rangeOf({ from, to }: SourceRange): SourceRange {
  return { from, to };
}
