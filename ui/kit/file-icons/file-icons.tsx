import type { ReactNode } from 'react';
import { createFileIconContext, type FileIconThemeId } from './file-icon-model.ts';
import { getFileIconThemeDefinition } from './file-icon-themes.ts';

interface FileIconProps {
  readonly name: string;
  /** Used when the name says nothing. */
  readonly type?: string | null | undefined;
  /** The side of the square, in pixels. */
  readonly size?: number | undefined;
  readonly theme?: FileIconThemeId | null | undefined;
}

/** The small icon of rows and lists. */
export function FileGlyphIcon({ name, type, size = 18, theme }: FileIconProps): ReactNode {
  return getFileIconThemeDefinition(theme).renderGlyph(createFileIconContext(name, type, size));
}

interface FilePreviewIconProps extends FileIconProps {
  /** The beginning of the text. */
  readonly snippet?: string | null | undefined;
  /** How much a folder holds. */
  readonly childrenCount?: number | null | undefined;
}

/** The large icon of cards and headers: a sheet of paper, or a folder with its count. */
export function FilePreviewIcon({
  name,
  type,
  size = 56,
  snippet,
  childrenCount,
  theme,
}: FilePreviewIconProps): ReactNode {
  const context = createFileIconContext(name, type, size);
  return getFileIconThemeDefinition(theme).renderPreview({ ...context, snippet, childrenCount });
}
