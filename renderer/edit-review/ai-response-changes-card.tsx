/*
 * Lists the files an agent has changed as buttons and opens the review of one of them beside the
 * list. The state holds an id and a flag but no file: the file to show is looked up in the current
 * request on each render, so the review survives a request with new ids. Its hunks are turned into
 * removed and added lines, which the diff view draws up to a limit. A click also asks the caller
 * to open the document, whose path comes back as activePath.
 */
import { X } from 'lucide-react';
import { useRef, useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { AiEditFile, AiEditHunk, AiEditRequest } from '#shared/edit-review/ai-edit-records.ts';
import type { GitDiffLine } from '#shared/git/workspace-git-history.ts';
import { useAppearance } from '#ui/appearance/appearance-root-provider.tsx';
import { IconButton } from '#ui/kit/controls/button.tsx';
import { FileGlyphIcon } from '#ui/kit/file-icons/file-icons.tsx';
import { AnchoredMenu } from '#ui/kit/overlays/anchored-menu.tsx';
import { LineCounts } from '../git/diff/line-counts.tsx';
import { DiffLine } from '../git/diff/text-diff-lines.tsx';
import { splitPath } from '../git/resource-paths.ts';
import './ai-response-changes-card.css';

interface AiResponseChangesCardProps {
  readonly request: AiEditRequest;
  /** Of the document that is open. */
  readonly activePath: string | null;
  /**
   * Not called for a deleted file, nor by the click that closes a review.
   */
  readonly onOpenFile: (path: string) => void;
}

/** The list stands in a conversation, where it must not push the answer out of sight. */
const MAX_FILES = 12;
/** Of both sides of a change together. */
const MAX_HUNK_LINES = 80;

/** The files that an agent has changed, and what in each. */
export function AiResponseChangesCard({
  request: { files },
  activePath,
  onOpenFile,
}: AiResponseChangesCardProps): ReactNode {
  const { t } = useLocalization();
  const { fileIconTheme } = useAppearance();
  const card = useRef<HTMLElement>(null);
  const [chosenId, setChosenId] = useState<string | null>(null);
  /** It stays open when the agent changes more, whose files have other ids. */
  const [isReviewing, setReviewing] = useState(false);
  /** Where there is room, the answer above stays in sight. */
  const [hasRoomBelow, setRoomBelow] = useState(false);
  // The old path counts as well, so a renamed file is still recognized while its document is open
  // under the former name.
  const isActive = ({ path, oldPath }: AiEditFile): boolean =>
    activePath !== null && [path, oldPath].includes(activePath);
  // The chosen file comes first, then that of the open document, then the first in the list. If
  // 'a' was chosen and a new request has only 'b' and 'c', the review moves on to one of these and
  // doesn't close. It is undefined only for an empty list.
  const current = files.find(({ id }) => id === chosenId) ?? files.find(isActive) ?? files[0];
  const open = isReviewing ? current : undefined;
  if (files.length === 0) return null;
  return (
    <section ref={card} className="ai-changes" aria-label={t('source-control.aiChanges.ariaLabel')}>
      {files.slice(0, MAX_FILES).map((file) => (
        <button
          key={file.id}
          type="button"
          className={file === open || isActive(file) ? 'active' : undefined}
          title={file.path}
          aria-haspopup="dialog"
          aria-expanded={file === open}
          onClick={() => {
            // Measured at the click, before the review is there. In a window 900 pixels high, a
            // card that ends at 400 puts the review below, as 400 is less than 450; one that ends
            // at 500 leaves the side to the menu.
            setRoomBelow(card.current!.getBoundingClientRect().bottom < innerHeight / 2);
            setChosenId(file.id);
            // A second click on the file under review closes it, and a click on another switches
            // to that one. The value of open is still that of the render before the click,
            // whatever was set just above.
            setReviewing(file !== open);
            if (file !== open && file.status !== 'deleted') onOpenFile(file.path);
          }}
        >
          <FileGlyphIcon name={splitPath(file.path).name} size={16} theme={fileIconTheme} />
          <bdi dir="ltr">{file.path}</bdi>
          <LineCounts {...file} />
        </button>
      ))}
      {files.length > MAX_FILES && (
        <p>{t('source-control.aiChanges.moreFiles', { count: files.length - MAX_FILES })}</p>
      )}
      {open && (
        <AnchoredMenu
          open
          role="dialog"
          className="ai-review"
          anchorRef={card}
          preferredWidth={720}
          boundarySelector=".agent-conversation"
          margin={12}
          placementPreference={hasRoomBelow ? 'below' : 'auto'}
          ariaLabel={t('source-control.aiChanges.reviewFile', { path: bidiIsolate(open.path) })}
          onDismiss={() => setReviewing(false)}
        >
          <header>
            <strong title={open.path} dir="ltr">
              {open.path}
            </strong>
            <LineCounts {...open} />
            <IconButton
              label={t('source-control.aiChanges.closeReview')}
              icon={<X size={14} strokeWidth={1.75} />}
              onClick={() => setReviewing(false)}
            />
          </header>
          {open.hunks.map((hunk) => (
            <AiEditReviewHunk key={hunk.id} hunk={hunk} />
          ))}
        </AnchoredMenu>
      )}
    </section>
  );
}

function AiEditReviewHunk({ hunk }: { readonly hunk: AiEditHunk }): ReactNode {
  const { t } = useLocalization();
  const lines = listLines(hunk);
  return (
    <section>
      <h4>
        {t(`source-control.aiChanges.${hunk.kind}`)}
        <small>{t('source-control.aiChanges.line', { line: hunk.newRange.startLine })}</small>
      </h4>
      <div className="text-diff" dir="ltr" data-mv-scrollbar="menu">
        <div>
          {lines.slice(0, MAX_HUNK_LINES).map((line) => (
            <DiffLine key={`${line.kind}${line.oldLine ?? line.newLine}`} line={line} />
          ))}
        </div>
      </div>
      {lines.length > MAX_HUNK_LINES && <p>{t('source-control.diff.truncated')}</p>}
    </section>
  );
}

/** What was there before comes first. */
function listLines({ oldText, newText, oldRange, newRange }: AiEditHunk): readonly GitDiffLine[] {
  // Splitting an empty text still gives one empty line, so the count has to tell that a side has
  // none. A pure addition, with an old count of 0, thus shows no removed line.
  const split = (text: string, count: number): readonly string[] => (count === 0 ? [] : text.split('\n'));
  // Each side is numbered from its own start: with a startLine of 10, the third line, at index 2,
  // gets 12.
  return [
    ...split(oldText, oldRange.lineCount).map((text, index): GitDiffLine => ({
      kind: 'remove',
      text,
      oldLine: oldRange.startLine + index,
    })),
    ...split(newText, newRange.lineCount).map((text, index): GitDiffLine => ({
      kind: 'add',
      text,
      newLine: newRange.startLine + index,
    })),
  ];
}
