/** In pixels of the page. */
export interface WebEmbedArea {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** Where a page of the web lies over a document. */
export interface WebEmbedPlace {
  readonly area: WebEmbedArea;
  /** What the edges of the pane leave of it; null when nothing. */
  readonly seen: WebEmbedArea | null;
}
