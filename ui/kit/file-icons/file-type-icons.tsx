/*
 * Offers ready-made elements: a preview chosen by file name alone, and three small icons in the
 * default theme that are created once, when the module loads, and shared by whoever uses them.
 */
import type { ReactElement } from 'react';
import type { FileIconThemeId } from './file-icon-model.ts';
import { FileGlyphIcon, FilePreviewIcon } from './file-icons.tsx';

export function getFileIcon(name: string, size = 48, theme?: FileIconThemeId | null): ReactElement {
  return <FilePreviewIcon name={name} size={size} theme={theme} />;
}

/** For places that have no file to name. */
export const FILE_TYPE_ICONS = {
  folder: <FileGlyphIcon name="folder" type="folder" size={14} />,
  table: <FileGlyphIcon name="data.json" type="json" size={14} />,
  markdown: <FileGlyphIcon name="document.md" type="markdown" size={14} />,
};
