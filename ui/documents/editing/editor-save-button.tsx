/*
 * Turns the save status of a document into a small chip, or into nothing when there is nothing to
 * tell or to do. Unsaved and failed states become buttons that both call `onSave`; saving and
 * saved are plain text without a handler. It keeps no state of its own, so what appears follows
 * from the props alone.
 */
import { Check, RefreshCw, Save } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DocumentSessionStatus } from './document-session-types.ts';
import './editor-save-button.css';

export type SaveStatus = DocumentSessionStatus;

export interface EditorSaveButtonProps {
  readonly status: SaveStatus;
  /** The user saves, not the application. */
  readonly manual: boolean;
  /**
   * Matters for the status `error` alone, and counts as true when left out.
   */
  readonly retryable?: boolean;
  readonly onSave: () => void;
}

const ICON = { size: 14, strokeWidth: 1.75, 'aria-hidden': true } as const;

/** Whether the document is saved, and a way to do it where that is up to the user. */
export function EditorSaveButton({
  status,
  manual,
  retryable = true,
  onSave,
}: EditorSaveButtonProps): ReactNode {
  const { t } = useLocalization();
  // Just a label for the tooltips; pressing the keys is not handled here.
  const shortcut = /mac/i.test(navigator.platform) ? '⌘S' : t('workspace.node.shortcut', { key: 'S' });
  // A status without a case falls out of the switch and returns undefined, so no chip appears.
  switch (status) {
    case 'clean':
      return null;
    case 'dirty':
      if (!manual) return null; // it is about to be saved
      return (
        <button
          type="button"
          className="editor-save-chip action"
          title={t('editor.save.hint', { shortcut })}
          onClick={onSave}
        >
          <Save {...ICON} />
          {t('editor.save.action')}
        </button>
      );
    case 'saving':
      return (
        <span className="editor-save-chip muted">
          <span className="editor-save-pulse" aria-hidden />
          {t('editor.save.saving')}
        </span>
      );
    case 'saved':
      return (
        <span className="editor-save-chip success">
          <Check {...ICON} />
          {t('editor.save.saved')}
        </span>
      );
    case 'error':
      // Without a retry the chip disappears altogether, although the save has failed.
      if (!retryable) return null;
      return (
        <button
          type="button"
          className="editor-save-chip error"
          title={t('editor.save.retryHint', { shortcut })}
          onClick={onSave}
        >
          <RefreshCw {...ICON} />
          {t('editor.save.retry')}
        </button>
      );
  }
}
