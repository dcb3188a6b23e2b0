import type { ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { GitConflictVersion } from '#shared/git/workspace-git-status.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { ConfirmDialog } from '#ui/kit/overlays/confirm-dialog.tsx';
import {
  DesktopDialog,
  DesktopDialogHeader,
  DesktopDialogSurface,
} from '#ui/kit/overlays/desktop-dialog.tsx';
import { splitPath } from '../resource-paths.ts';

interface ConflictQuestionProps {
  readonly path: string;
  /** The file still holds both versions. Otherwise it holds one that nobody has chosen. */
  readonly isMarked: boolean;
  readonly onStage: () => void;
  readonly onChoose: (version: GitConflictVersion) => void;
  readonly onCancel: () => void;
}

/** Before a file counts as resolved that does not look like it. */
export function ConflictQuestion({
  path,
  isMarked,
  onStage,
  onChoose,
  onCancel,
}: ConflictQuestionProps): ReactNode {
  const { t } = useLocalization();
  const name = bidiIsolate(splitPath(path).name);
  if (isMarked) {
    return (
      <ConfirmDialog
        question={t('source-control.conflict.markedQuestion', { name })}
        detail={t('source-control.conflict.markedDetail')}
        confirmLabel={t('source-control.action.markResolved')}
        onCancel={onCancel}
        onConfirm={onStage}
      />
    );
  }
  const question = t('source-control.conflict.versionQuestion', { name });
  return (
    <DesktopDialog onClose={onCancel}>
      <DesktopDialogSurface role="alertdialog" ariaLabel={question} width={380}>
        <DesktopDialogHeader title={question} onClose={onCancel} />
        <div className="desktop-dialog-body desktop-dialog-fields">
          <p>{t('source-control.conflict.versionDetail')}</p>
        </div>
        <footer className="desktop-dialog-footer">
          <Button onClick={() => onChoose('theirs')}>{t('source-control.conflict.keepTheirs')}</Button>
          <Button data-desktop-dialog-initial-focus="true" onClick={() => onChoose('mine')}>
            {t('source-control.conflict.keepMine')}
          </Button>
        </footer>
      </DesktopDialogSurface>
    </DesktopDialog>
  );
}
