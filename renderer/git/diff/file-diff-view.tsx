/*
 * Draws one changed file as a header and, unless just the metadata is wanted, a body. The header
 * is built from the path, the status and the line counts. The body takes one of three ways: a
 * comparison of two Word documents, a summary for binary files, or the changed lines. The format
 * found from name and MIME type labels the summary and decides whether the lines are set as prose.
 */
import type { ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { GitIssuedRevisionPair, GitRevisionSide } from '#shared/git/git-revision.ts';
import type { GitFileDiff } from '#shared/git/workspace-git-history.ts';
import { useAppearance } from '#ui/appearance/appearance-root-provider.tsx';
import { resolveFileFormat } from '#ui/core/file-formats.ts';
import { StatusBadge } from '#ui/kit/controls/status-badge.tsx';
import { FileGlyphIcon } from '#ui/kit/file-icons/file-icons.tsx';
import type { RevisionReader } from '../redline/read-revisions.ts';
import { WordDiff } from '../redline/word-diff.tsx';
import { describeResourcePath, splitPath } from '../resource-paths.ts';
import { BinaryDiffSummary } from './binary-diff-summary.tsx';
import { LineCounts } from './line-counts.tsx';
import { TextDiffLines } from './text-diff-lines.tsx';
import './file-diff-view.css';

const WORD_DOCUMENT = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document';

interface FileDiffViewProps {
  /**
   * Both additions are optional. Without a MIME type the format rests on the name, and without a
   * pair the binary summary shows no sizes.
   */
  readonly file: GitFileDiff & {
    readonly mimeType?: string | null;
    readonly revisionPair?: GitIssuedRevisionPair | null;
  };
  /** Absent for a file that is not in the folder any more, or not yet. */
  readonly onOpenFile?: ((path: string) => void) | undefined;
  /** Without it, what is no text is not compared. */
  readonly readRevisions?: RevisionReader | undefined;
  /** "metadata" shows the header alone. */
  readonly contentMode?: 'diff' | 'metadata';
}

/** One changed file: its name, how much has changed, and what. */
export function FileDiffView({
  file,
  onOpenFile,
  readRevisions,
  contentMode = 'diff',
}: FileDiffViewProps): ReactNode {
  const { t } = useLocalization();
  const { fileIconTheme } = useAppearance();
  const { name, folder } = splitPath(file.path);
  const format = resolveFileFormat({ name, mimeType: file.mimeType });
  // Either count can be null, and then the header leaves out both. Zeros are still shown, as this
  // is the full form of the counts.
  const { additions, deletions } = file;
  const isProse = format.category === 'text' || format.defaultViewer === 'markdown-editor';
  return (
    <section className="file-diff" data-change={file.status} data-content-mode={contentMode}>
      <header data-file-format={format.id} title={describeResourcePath(file)}>
        <FileGlyphIcon name={name} theme={fileIconTheme} />
        <h3>
          {file.oldPath !== null && file.oldPath !== file.path && (
            <>
              <bdi>{isMoved(file) ? file.oldPath : splitPath(file.oldPath).name}</bdi>
              {' → '}
            </>
          )}
          <bdi>{name}</bdi>
        </h3>
        {folder !== '' && <bdi className="file-diff-folder">{folder}</bdi>}
        <StatusBadge>{t(`source-control.diff.change.${file.status}`)}</StatusBadge>
        {additions !== null && deletions !== null && <LineCounts {...{ additions, deletions }} />}
      </header>
      {contentMode === 'diff' && <DiffBody {...{ file, format, isProse, onOpenFile, readRevisions }} />}
    </section>
  );
}

/** The name is the same then, and only the folder tells the two apart. */
function isMoved({ path, oldPath }: { readonly path: string; readonly oldPath: string | null }): boolean {
  // Moving "a/plan.md" to "b/plan.md" shows "a/plan.md → plan.md", while renaming "a/old.md" to
  // "a/new.md" shows "old.md → new.md".
  return oldPath !== null && splitPath(oldPath).name === splitPath(path).name;
}

function DiffBody({
  file,
  format,
  isProse,
  onOpenFile,
  readRevisions,
}: Omit<FileDiffViewProps, 'contentMode'> & {
  readonly format: { readonly label: string };
  readonly isProse: boolean;
}): ReactNode {
  const { t } = useLocalization();
  const { revisionPair } = file;
  // Goes by the exact MIME type and not by the resolved format, so a document that arrives without
  // one is not compared as Word.
  const isWord = file.mimeType === WORD_DOCUMENT;
  // This has to come before the binary check, or a document marked as binary would never reach the
  // comparison. If the pair, the reader or a readable side is lacking, the file falls through to
  // the summary or the lines.
  if (
    isWord &&
    revisionPair &&
    readRevisions &&
    isWhole(revisionPair.before) &&
    isWhole(revisionPair.after)
  ) {
    return <WordDiff {...{ revisionPair, readRevisions }} />;
  }
  // The path is bound here because the summary's callback takes no argument. The `&&` keeps an
  // absent callback undefined, which is what hides the button.
  if (file.binary) {
    return (
      <BinaryDiffSummary
        revisionPair={file.revisionPair ?? null}
        formatLabel={format.label}
        onOpenFile={onOpenFile && (() => onOpenFile(file.path))}
      />
    );
  }
  // The order matters: index 0 is the side before, and the keys below are chosen by it. Here a
  // message is shown whatever the size of its side, and the lines still follow.
  const sides = file.revisionPair ? [file.revisionPair.before, file.revisionPair.after] : [];
  return (
    <>
      {sides.map(
        (side, index) =>
          side.kind === 'unavailable' && (
            <p key={index === 0 ? 'before' : 'after'} className="git-note" dir="auto">
              {t('source-control.diff.binary.revisionUnavailableDetail', {
                detail: bidiIsolate(side.message),
              })}
            </p>
          ),
      )}
      <TextDiffLines file={file} isProse={isProse} />
    </>
  );
}

/** Only then can a document be compared with its other version. */
function isWhole({ kind }: GitRevisionSide): boolean {
  // A missing side counts too, so a document that exists on one side alone can still be shown as a
  // comparison. An unavailable side does not.
  return kind === 'resource' || kind === 'missing';
}
