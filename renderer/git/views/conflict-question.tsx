/*
 * Asks what to do with a conflicted file before it is staged. A file in state 'marked' gets a
 * plain confirmation that leads to onStage. The other states get a dialog with two buttons, worded
 * from a table, that lead to onChoose with 'mine' or 'theirs'. Nothing is carried out here: the
 * owner acts on the callbacks and closes the question.
 */
import type { ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import type { PageMessageId } from '#localization/message-ids.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { GitConflictState, GitConflictVersion } from '#shared/git/workspace-git-status.ts';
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
  readonly state: Exclude<GitConflictState, 'decided'>;
  readonly onStage: () => void;
  readonly onChoose: (version: GitConflictVersion) => void;
  readonly onCancel: () => void;
}

interface Texts {
  readonly question: PageMessageId;
  readonly detail: PageMessageId;
  /** What becomes of the file with either version. */
  readonly mine: PageMessageId;
  readonly theirs: PageMessageId;
}

const TEXTS: Readonly<Record<Exclude<GitConflictState, 'decided' | 'marked'>, Texts>> = {
  undecided: {
    question: 'source-control.conflict.versionQuestion',
    detail: 'source-control.conflict.versionDetail',
    mine: 'source-control.conflict.keepMine',
    theirs: 'source-control.conflict.keepTheirs',
  },
  'deleted-by-others': {
    question: 'source-control.conflict.deletedQuestion',
    detail: 'source-control.conflict.deletedByOthers',
    mine: 'source-control.conflict.keepFile',
    theirs: 'source-control.conflict.deleteFile',
  },
  'deleted-by-me': {
    question: 'source-control.conflict.deletedQuestion',
    detail: 'source-control.conflict.deletedByMe',
    mine: 'source-control.conflict.deleteFile',
    theirs: 'source-control.conflict.keepFile',
  },
};

/** Before a file counts as resolved that does not look like it. */
export function ConflictQuestion({
  path,
  state,
  onStage,
  onChoose,
  onCancel,
}: ConflictQuestionProps): ReactNode {
  const { t } = useLocalization();
  // Isolated, so that a name in another writing direction does not disturb the sentence around it.
  const name = bidiIsolate(splitPath(path).name);
  if (state === 'marked') {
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
  // The early return above has ruled out 'marked', which is what lets the compiler accept this
  // lookup. A new conflict state needs its own entry in the table.
  const texts = TEXTS[state];
  const question = t(texts.question, { name });
  return (
    <DesktopDialog onClose={onCancel}>
      <DesktopDialogSurface role="alertdialog" ariaLabel={question} width={380}>
        <DesktopDialogHeader title={question} onClose={onCancel} />
        <div className="desktop-dialog-body desktop-dialog-fields">
          <p>{t(texts.detail)}</p>
        </div>
        <footer className="desktop-dialog-footer">
          <Button onClick={() => onChoose('theirs')}>{t(texts.theirs)}</Button>
          <Button data-desktop-dialog-initial-focus="true" onClick={() => onChoose('mine')}>
            {t(texts.mine)}
          </Button>
        </footer>
      </DesktopDialogSurface>
    </DesktopDialog>
  );
}
