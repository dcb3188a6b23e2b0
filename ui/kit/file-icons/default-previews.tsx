/*
 * Chooses and draws the large preview of a file or folder by its kind. Folders and databases have
 * shapes of their own. Other kinds appear on a sheet of paper, which shows the snippet of the
 * file's text if there is one to show, and otherwise a glyph from a table of renderers. Most of
 * these glyphs are made by `drawing`, on a grid of 32 units that stretches with the sheet; the
 * text bars are plain spans that work out their measures from the size.
 */
import type { ReactNode } from 'react';
import type {
  FileIconPreviewContext,
  FileIconRenderContext,
  FileIconRenderer,
  FileVisualKind,
} from './file-icon-model.ts';
import { body, GlyphFrame } from './glyph-frame.tsx';
import {
  DocShell,
  hasSnippetPreview,
  renderDocShellPreview,
  renderFolderPreview,
  renderStandalonePreview,
} from './icon-preview.tsx';
import { DatabaseGlyph } from './shared-glyphs.tsx';

/**
 * Folders and databases must return first: the glyph table has no entry for them, and the type of
 * `kind` is only narrow enough to look it up after both checks.
 */
export function renderDefaultPreview(context: FileIconPreviewContext, folderGlyph: ReactNode): ReactNode {
  const { kind, size, color, snippet } = context;
  if (kind === 'folder') return renderFolderPreview(context, folderGlyph);
  if (kind === 'database') return renderStandalonePreview(context, renderDatabase);
  if (!hasSnippetPreview(context)) {
    return renderDocShellPreview(context, DEFAULT_PREVIEW_GLYPH_RENDERERS[kind](context));
  }
  // The letters grow with the preview but never go below 4 px: a size of 100 gives 7.8, rounded to
  // 8, and a size of 40 gives 3.12, raised to 4. JSON keeps the colour of its icon, other kinds
  // are muted.
  return (
    <DocShell size={size}>
      <span
        className="mv-doc-shell__snippet"
        style={{
          color: kind === 'json' ? color : 'var(--mv-text-muted)',
          fontSize: Math.round(Math.max(4, size * 0.078)),
        }}
      >
        {snippet}
      </span>
    </DocShell>
  );
}

/**
 * The widths also serve as React keys, so no two bars may have the same one.
 */
const TEXT_BARS = [
  { width: '82%', opacity: 0.64 },
  { width: '92%', opacity: 0.56 },
  { width: '62%', opacity: 0.48 },
  { width: '72%', opacity: 0.4 },
];

/**
 * Gap and height follow the size within limits, so that bars neither vanish nor grow clumsy. A
 * size of 40 gives a gap of 2.2 and a height of 1.4; a size of 100 would give 5.5 and 3.5, and is
 * held at 3 and 2.
 */
const renderTextBars: FileIconRenderer = ({ size, color }) => (
  <span
    style={{ display: 'grid', width: '100%', gap: Math.max(1.4, Math.min(3, size * 0.055)) }}
    aria-hidden="true"
  >
    {TEXT_BARS.map(({ width, opacity }) => (
      <span
        key={width}
        style={{
          width,
          height: Math.max(1, Math.min(2, size * 0.035)),
          borderRadius: 999,
          background: color,
          opacity,
        }}
      />
    ))}
  </span>
);

const renderDatabase: FileIconRenderer = ({ size, color }) => <DatabaseGlyph size={size} color={color} />;

/**
 * The line leaves the first square at its lower edge, y = 13.5, and meets the second at its left
 * edge: 8.8 + 2.6 + 7.1 = 18.5. Whoever moves a square has to move the path, too.
 */
const renderLinkedSquares = drawing(
  <g strokeWidth={2}>
    <rect x={4} y={4} width={9.5} height={9.5} rx={2.4} />
    <rect x={18.5} y={18.5} width={9.5} height={9.5} rx={2.4} />
    <path d="M8.8 13.5v7.2a2.6 2.6 0 0 0 2.6 2.6h7.1" />
  </g>,
);

/**
 * Shared by `code` and `html`. The gap between the chevrons, from 11.5 to 20.5, leaves room for
 * the slash that `html` adds. It has to stand above the table, which reads it while the module
 * loads.
 */
const CHEVRONS = <path d="M11.5 9L4.5 16l7 7M20.5 9l7 7-7 7" strokeWidth={2.4} />;

/** Drawn with more detail than the small icons. */
const DEFAULT_PREVIEW_GLYPH_RENDERERS: Readonly<
  Record<Exclude<FileVisualKind, 'folder' | 'database'>, FileIconRenderer>
> = {
  app: drawing(
    <g strokeWidth={2}>
      <rect x={4} y={19.5} width={24} height={8} rx={3} fill={body(68)} />
      <path d="M15 19.5l2.7-8" />
      <circle cx={19} cy={7.6} r={4.1} fill={body(68)} />
    </g>,
  ),
  'context-map': renderLinkedSquares,
  workflow: renderLinkedSquares,
  markdown: renderTextBars,
  json: renderTextBars,
  pdf: renderTextBars,
  document: renderTextBars,
  binary: renderTextBars,
  text: renderTextBars,
  file: renderTextBars,
  html: drawing(
    <>
      {CHEVRONS}
      <path d="M18 7.5l-4 17" strokeWidth={1.85} opacity={0.78} />
    </>,
  ),
  code: drawing(CHEVRONS),
  image: drawing(
    <g strokeWidth={2}>
      <rect x={4} y={6} width={24} height={20} rx={3} />
      <path d="M4.6 22.4l6.6-6.6 5 5 3.4-3.2 7.6 7" />
      <circle cx={20.6} cy={12} r={2.1} fill="currentColor" stroke="none" />
    </g>,
  ),
  audio: drawing(
    <>
      <path d="M4.5 12.5H9L15.5 7v18L9 19.5H4.5Z" fill="currentColor" strokeWidth={1.4} />
      <path d="M20 11.8a6 6 0 0 1 0 8.4" strokeWidth={2.1} />
      <path d="M23.8 8a11.3 11.3 0 0 1 0 16" strokeWidth={1.8} opacity={0.72} />
    </>,
  ),
  video: drawing(
    <g strokeWidth={2}>
      <rect x={4} y={7} width={24} height={18} rx={3.4} />
      <path d="M13.6 12.2v7.6l6.2-3.8Z" fill="currentColor" strokeWidth={1.2} />
    </g>,
  ),
  word: drawing(
    <>
      <PreviewTile d="M5 12.6l1.9 6.8 2.1-5.4 2.1 5.4 1.9-6.8" />
      <path d="M20 8.5h9M20 13.5h9M20 18.5h6.5M20 23.5h5" strokeWidth={1.8} opacity={0.78} />
    </>,
    { 'data-file-icon-office': 'word' },
  ),
  excel: drawing(
    <>
      <g strokeWidth={1.5}>
        <rect x={9} y={5} width={20} height={22} rx={2.4} />
        <path d="M9 10.5h20M9 16h20M9 21.5h20M17.5 5v22M23.2 5v22" opacity={0.72} />
      </g>
      <PreviewTile d="M6.2 12.6l5.6 6.8M11.8 12.6l-5.6 6.8" />
    </>,
    { 'data-file-icon-office': 'excel' },
  ),
  presentation: drawing(
    <>
      <g strokeWidth={1.6}>
        <rect x={9} y={6} width={20} height={20} rx={2.4} />
        <circle cx={22.4} cy={13} r={3.6} fill="color-mix(in srgb, currentColor 20%, transparent)" />
        <path d="M22.4 9.4V13H26M19.6 21.5h6" />
      </g>
      <PreviewTile d="M7 19.4v-6.8h2.5a2.1 2.1 0 0 1 0 4.2H7" />
    </>,
    { 'data-file-icon-office': 'presentation' },
  ),
  spreadsheet: drawing(
    <g strokeWidth={1.8}>
      <rect x={5} y={5} width={22} height={22} rx={3} />
      <path d="M12.4 5v22M19.6 5v22M5 12.4h22M5 19.6h22" opacity={0.78} />
    </g>,
  ),
  archive: drawing(
    <g strokeWidth={1.9}>
      <path d="M16 4l10.6 5.8v12.4L16 28 5.4 22.2V9.8Z" />
      <path d="M5.8 10L16 15.8 26.2 10M16 15.8v11.8M10.6 7l10.6 5.8" opacity={0.8} />
    </g>,
  ),
};

/**
 * SVG paints in document order, so the tile comes last in its drawing, where it covers the left
 * part of the sheet behind it. `d` has to stay within the square from 1 to 17 across and 8 to 24
 * down.
 */
function PreviewTile({ d }: { readonly d: string }): ReactNode {
  return (
    <>
      <rect x={1} y={8} width={16} height={16} rx={3} fill="currentColor" stroke="none" />
      <path d={d} stroke="var(--mv-text-inverse)" strokeWidth={1.5} />
    </>
  );
}

/** Fills the sheet of paper, whatever its size. */
function drawing(
  content: ReactNode,
  marks: Readonly<Record<`data-${string}`, string>> = {},
): FileIconRenderer {
  // The content is created once and shared by all renders, so it can't depend on the context; the
  // colour reaches it through the frame.
  return ({ color }: FileIconRenderContext) => (
    <GlyphFrame size="100%" color={color} units={32} {...marks}>
      {content}
    </GlyphFrame>
  );
}
