/*
 * Turns tables of renderers into theme definitions with one function for small icons and one for
 * large. The first two factories start from a complete table, the third from a finished theme. The
 * kind in the context selects the renderer at each call.
 */
import type {
  FileIconPreviewRenderer,
  FileIconRenderer,
  FileIconRendererMap,
  FileIconThemeDefinition,
  FileIconThemeId,
  FileVisualKind,
} from './file-icon-model.ts';
import { renderIconThemePreview } from './icon-preview.tsx';

interface IconThemeParts {
  readonly id: FileIconThemeId;
  readonly glyphRenderers: FileIconRendererMap;
}

/** A theme that uses its small icons for the large ones too. */
export function createIconTheme({
  id,
  glyphRenderers,
  renderFolderPreviewGlyph,
}: IconThemeParts & { readonly renderFolderPreviewGlyph: FileIconRenderer }): FileIconThemeDefinition {
  const renderGlyph: FileIconRenderer = (context) => glyphRenderers[context.kind](context);
  return {
    id,
    renderGlyph,
    // Gets the same `renderGlyph` as the rows, so both sizes draw from one table; only folders
    // have a separate large glyph.
    renderPreview: (context) => renderIconThemePreview(context, renderGlyph, renderFolderPreviewGlyph),
  };
}

/** A theme with large icons of its own. */
export function createCustomPreviewIconTheme({
  id,
  glyphRenderers,
  renderPreview,
}: IconThemeParts & { readonly renderPreview: FileIconPreviewRenderer }): FileIconThemeDefinition {
  return { id, renderGlyph: (context) => glyphRenderers[context.kind](context), renderPreview };
}

interface ThemeVariant {
  readonly id: FileIconThemeId;
  readonly base: FileIconThemeDefinition;
  readonly glyphOverrides?: Readonly<Partial<Record<FileVisualKind, FileIconRenderer>>>;
  readonly previewOverrides?: Readonly<Partial<Record<FileVisualKind, FileIconPreviewRenderer>>>;
}

/** The theme `base`, but with other icons for some kinds. */
export function createThemeVariant({
  id,
  base,
  glyphOverrides = {},
  previewOverrides = {},
}: ThemeVariant): FileIconThemeDefinition {
  // The two override tables are independent. The base preview does not see a replaced glyph, so a
  // kind that should change in both sizes needs an entry in each.
  return {
    id,
    renderGlyph: (context) => (glyphOverrides[context.kind] ?? base.renderGlyph)(context),
    renderPreview: (context) => (previewOverrides[context.kind] ?? base.renderPreview)(context),
  };
}
