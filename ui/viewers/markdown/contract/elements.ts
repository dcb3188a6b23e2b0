import type {
  MarkdownCodeSourceReference,
  MarkdownHtmlBlockMetrics,
  MarkdownHtmlBlockStatus,
  MarkdownImageDisplayMode,
  MarkdownInlineHtml,
  MarkdownMdxComponentModel,
  MarkdownPictureModel,
  MarkdownTable,
  MarkdownVideoModel,
} from './feature-data.ts';

/*
 * What a document means: one element for each construct that can look different from its source. All positions are
 * offsets into the document, in UTF-16 units; `to` is the first position behind.
 */

export interface SourceRange {
  readonly from: number;
  readonly to: number;
}

interface ElementBase extends SourceRange {
  /** The syntax that is hidden or replaced, in the order of the source. */
  readonly markerRanges: readonly SourceRange[];
  /** What stays visible between the markers. */
  readonly contentRange?: SourceRange;
}

export type MarkdownPlainElementKind =
  | 'blockquote'
  | 'emphasis'
  | 'escape'
  | 'heading'
  | 'indentedCode'
  | 'inlineCode'
  | 'link'
  | 'list'
  | 'quoteMark'
  | 'rule'
  | 'strike'
  | 'strong'
  | 'wikiLink';

export interface MarkdownPlainElement extends ElementBase {
  readonly kind: MarkdownPlainElementKind;
  /** Of a heading: 1 to 6. */
  readonly level?: number;
}

export interface MarkdownInlineHtmlElement extends ElementBase {
  readonly kind: 'inlineHtml';
  readonly inlineHtml: MarkdownInlineHtml;
}

interface FencedText {
  readonly language: string;
  readonly sourceReference: MarkdownCodeSourceReference | null;
  readonly code: string;
}

/** What the kinds that features own carry besides their ranges. */
interface BlockDataByKind {
  fence: FencedText;
  /** A fence whose text is drawn. */
  diagram: FencedText;
  htmlBlock: {
    readonly status: MarkdownHtmlBlockStatus;
    readonly diagnostic: string | null;
    readonly source: string;
    readonly metrics: MarkdownHtmlBlockMetrics;
  };
  /** Null for one that is too long to be read. */
  table: { readonly table: MarkdownTable | null };
  mdxComponent: { readonly component: MarkdownMdxComponentModel };
  mathBlock: { readonly source: string };
  mathInline: { readonly source: string };
  task: { readonly checked: boolean };
  video: { readonly model: MarkdownVideoModel };
  webEmbed: {
    readonly href: string;
    /** It leads into this machine or its network. */
    readonly isBlocked: boolean;
  };
  image: {
    readonly picture: MarkdownPictureModel;
    readonly displayMode: MarkdownImageDisplayMode;
    /** A click opens the link around it. */
    readonly isLinked: boolean;
  };
}

type BlockDataKind = keyof BlockDataByKind;

type DataElement = {
  readonly [Kind in BlockDataKind]: ElementBase & {
    readonly kind: Kind;
    readonly blockData: { readonly kind: Kind } & BlockDataByKind[Kind];
  };
}[BlockDataKind];

export type MarkdownElement = MarkdownPlainElement | MarkdownInlineHtmlElement | DataElement;
export type MarkdownElementKind = MarkdownElement['kind'];
export type MarkdownElementOf<Kind extends MarkdownElementKind> = MarkdownElement extends infer Element
  ? Element extends { readonly kind: infer Kinds }
    ? Kind extends Kinds
      ? Element
      : never
    : never
  : never;
