/*
 * Lays out large icons for the themes. `renderIconThemePreview` picks one of three forms: a folder
 * with a count, a glyph standing alone, or a smaller glyph on a sheet of paper. The builders of
 * these forms are exported too, so a theme can call one directly, as `lines` does for markdown.
 * Each form fills a square box of the requested size, whatever the size of the glyph inside.
 */
import type { ReactNode } from 'react';
import type { FileIconPreviewContext, FileIconRenderer } from './file-icon-model.ts';
import './icon-preview.css';

/** The kinds whose preview may show the beginning of the text. */
const SNIPPET_PREVIEW_KINDS: ReadonlySet<string> = new Set(['markdown', 'json']);
/**
 * A preview of 56 pixels gets a glyph of 44, rounded from 43.68.
 */
const STANDALONE_SCALE = 0.78;

/** The sheet of paper is drawn in these units and stretched to its place. */
const SHEET = { width: 44, height: 54, fold: 11 };
/**
 * In sheet units; leaves 29 by 32 of the 44 by 54 for content and keeps it below the fold, which
 * ends at 11.
 */
const SHEET_CONTENT_INSET = { top: 16, left: 8, right: 7, bottom: 6 };

/**
 * An empty snippet counts as none.
 */
export function hasSnippetPreview({ kind, snippet }: FileIconPreviewContext): boolean {
  return SNIPPET_PREVIEW_KINDS.has(kind) && Boolean(snippet);
}

/** The preview of themes that use their small icons for it. */
export function renderIconThemePreview(
  context: FileIconPreviewContext,
  renderGlyph: FileIconRenderer,
  renderFolderPreviewGlyph: FileIconRenderer,
): ReactNode {
  const { kind, size } = context;
  if (kind === 'folder') return renderFolderPreview(context, renderFolderPreviewGlyph(context));
  // The snippet only steers the choice here: its text is not drawn, the glyph merely stands
  // without paper.
  if (kind === 'database' || hasSnippetPreview(context)) return renderStandalonePreview(context, renderGlyph);
  // Half the preview, but at least 18 pixels: 56 gives 28, while 30 would give 15 and is raised to
  // 18. The new size must follow the spread to replace the old one.
  const glyph = renderGlyph({ ...context, size: Math.max(18, Math.round(size * 0.5)) });
  return renderDocShellPreview(context, glyph);
}

export function renderStandalonePreview(
  context: FileIconPreviewContext,
  renderGlyph: FileIconRenderer,
  scale: number = STANDALONE_SCALE,
): ReactNode {
  const { size } = context;
  return renderCenteredIcon(size, renderGlyph({ ...context, size: Math.round(size * scale) }));
}

export function renderFolderPreview(
  { size, childrenCount }: FileIconPreviewContext,
  glyph: ReactNode,
): ReactNode {
  // The comparison yields false for 0, which React skips; the bare number would be printed.
  return (
    <span className="mv-icon-box mv-folder-preview" style={{ width: size, height: size }}>
      {glyph}
      {childrenCount != null && childrenCount > 0 && (
        <span className="mv-folder-preview__count">{childrenCount}</span>
      )}
    </span>
  );
}

export function renderDocShellPreview({ size }: FileIconPreviewContext, content: ReactNode): ReactNode {
  // The percentage refers to the area within the sheet's margins, not to the whole preview.
  return <DocShell size={size}>{renderCenteredIcon('100%', content)}</DocShell>;
}

function renderCenteredIcon(size: number | '100%', content: ReactNode): ReactNode {
  return (
    <span className="mv-icon-box" style={{ width: size, height: size }}>
      {content}
    </span>
  );
}

interface DocShellProps {
  readonly size: number;
  readonly children?: ReactNode;
}

/** A sheet of paper with a folded corner; what it holds is cut at its margins. */
export function DocShell({ size, children }: DocShellProps): ReactNode {
  const width = Math.round(size * 0.74);
  const height = Math.round(size * 0.9);
  // Pixels per sheet unit, taken from the width and used for all four margins. At size 56 the
  // sheet is 41 by 50 pixels, a unit is about 0.93, and the top margin of 16 becomes about 14.9.
  const unit = width / SHEET.width;
  const { top, left, right, bottom } = SHEET_CONTENT_INSET;
  // Where the fold begins on the top edge, 33; the page outline, fold and crease all start from it
  // and must agree.
  const corner = SHEET.width - SHEET.fold;
  return renderCenteredIcon(
    size,
    <span className="mv-doc-shell" style={{ width, height }}>
      <svg viewBox={`0 0 ${SHEET.width} ${SHEET.height}`} preserveAspectRatio="none" aria-hidden>
        <path
          className="mv-doc-shell__page"
          d={`M4 1H${corner}L${SHEET.width - 1} ${SHEET.fold}V50a3 3 0 0 1-3 3H4a3 3 0 0 1-3-3V4a3 3 0 0 1 3-3Z`}
        />
        <path className="mv-doc-shell__fold" d={`M${corner} 1V${SHEET.fold}H${SHEET.width - 1}Z`} />
        <path className="mv-doc-shell__crease" d={`M${corner} 1V${SHEET.fold}H${SHEET.width - 1}`} />
      </svg>
      <span
        className="mv-doc-shell__content"
        style={{ inset: `${top * unit}px ${right * unit}px ${bottom * unit}px ${left * unit}px` }}
      >
        {children}
      </span>
    </span>,
  );
}
