/*
 * Changes markdown alone and leaves every other kind to the default theme. Both sizes are
 * overridden, since the base preview would otherwise still show its own drawing.
 */
import { defaultTheme } from './default-theme.tsx';
import type { FileIconRenderer } from './file-icon-model.ts';
import { GlyphFrame } from './glyph-frame.tsx';
import { renderStandalonePreview } from './icon-preview.tsx';
import { createThemeVariant } from './icon-theme-factory.tsx';

/**
 * At scale 0.62 a 56 pixel preview draws these at 35 pixels.
 */
const renderLines: FileIconRenderer = ({ size, color }) => (
  <GlyphFrame size={size} color={color} strokeWidth={1.7} opacity={0.92}>
    <path d="M3 4.8h12M3 9h12M3 13.2h7.4" />
  </GlyphFrame>
);

/** The default theme, but documents are their lines alone. */
export const linesTheme = createThemeVariant({
  id: 'lines',
  base: defaultTheme,
  glyphOverrides: { markdown: renderLines },
  previewOverrides: { markdown: (context) => renderStandalonePreview(context, renderLines, 0.62) },
});
