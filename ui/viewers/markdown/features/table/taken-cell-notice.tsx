/*
 * Draws one localized message as a status region, which screen readers announce without moving the
 * focus; the language comes from the view.
 */
import type { EditorView } from '@codemirror/view';
import type { ReactNode } from 'react';
import { getMarkdownLocalization } from '../../contract/localization.ts';

export function createTakenCellNotice(view: EditorView): ReactNode {
  return (
    <div role="status" className="markdown-preview-status">
      <p>{getMarkdownLocalization(view).t('editor.table.cellTaken')}</p>
    </div>
  );
}
