/*
 * What features read out of the source. Plain values: they know no parser, page or storage, and travel unchanged from
 * an element into its plan.
 */

/** A block of code that quotes lines of a file. The first line is 1, and the last one belongs to it. */
export interface MarkdownCodeSourceReference {
  readonly path: string;
  readonly startLine: number;
  readonly endLine: number;
}

export type MarkdownTableAlignment = 'left' | 'center' | 'right' | null;

/** One line of a table, without what stands before it in a list or a quote. */
export interface MarkdownTableRow {
  /** Counted from the beginning of the table, so that one that moves stays the same. */
  readonly from: number;
  readonly source: string;
}

export interface MarkdownTable {
  /** All lines, and what stands before them. */
  readonly source: string;
  readonly header: MarkdownTableRow;
  readonly delimiter: MarkdownTableRow;
  readonly rows: readonly MarkdownTableRow[];
  /** One for each column. */
  readonly alignments: readonly MarkdownTableAlignment[];
}

export interface MarkdownHtmlAttribute {
  /** In lower case. */
  readonly name: string;
  /** As it was written, without quotes; null for an attribute without a value. */
  readonly value: string | null;
}

/** The tag that begins an element in a text. */
export interface MarkdownInlineHtml {
  /** In lower case. */
  readonly tagName: string;
  readonly attributes: readonly MarkdownHtmlAttribute[];
  /** Of a picture: a click opens the link around it. */
  readonly isLinked?: boolean;
}

/** How much there would be to draw. */
export interface MarkdownHtmlBlockMetrics {
  readonly logicalItems: number;
  readonly estimatedDomNodes: number;
  readonly nestingDepth: number;
  readonly assetCount: number;
}

export type MarkdownHtmlBlockStatus = 'complete' | 'incomplete' | 'malformed' | 'unsupported';

export interface MarkdownMdxTab {
  readonly label: string;
  readonly content: string;
}

export interface MarkdownMdxComponentModel {
  readonly kind: 'tabs' | 'unknown';
  readonly name: string;
  readonly status: 'complete' | 'malformed' | 'unsupported';
  readonly source: string;
  readonly tabs: readonly MarkdownMdxTab[];
  /** Why the block stays source. */
  readonly diagnostic: string | null;
  readonly metrics: MarkdownHtmlBlockMetrics;
}

/** `![a](picture.png)` is relative to the document, `![[picture]]` is looked up among all documents. */
export type MarkdownMediaReferenceKind = 'markdown-path' | 'wiki-target';
/** A picture alone on its line is a block. */
export type MarkdownImageDisplayMode = 'inline' | 'block';

/** Of a picture or a film; in pixels, where somebody has written it. */
interface WrittenSize {
  readonly width: number | null;
  readonly height: number | null;
}

export interface MarkdownPictureModel extends WrittenSize {
  readonly alt: string;
  readonly href: string;
  readonly referenceKind: MarkdownMediaReferenceKind;
  readonly title: string | null;
}

/** `![[clip.mp4|640x360]]` */
export interface MarkdownVideoModel extends WrittenSize {
  readonly href: string;
  readonly title: string | null;
}
