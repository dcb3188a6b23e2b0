import { useDeferredValue, type ClipboardEvent, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { GitDiffLine, GitFileDiff } from '#shared/git/workspace-git-history.ts';
import { joinClassNames } from '#ui/kit/controls/class-names.ts';
import { useHighlightedLines } from './use-highlighted-lines.ts';
import './text-diff.css';

const PREFIX = { add: '+', remove: '-', context: ' ' } as const;

/** More than fit into a window. The others follow while one reads. */
const LINES_AT_ONCE = 100;

type ShownFile = Pick<GitFileDiff, 'path' | 'lines' | 'truncated' | 'omittedLines'>;

interface TextDiffLinesProps {
  readonly file: ShownFile;
  /** Its lines are paragraphs for people. */
  readonly isProse?: boolean;
}

/** What has changed in a text, line by line. */
export function TextDiffLines({ file, isProse = false }: TextDiffLinesProps): ReactNode {
  const highlighted = useHighlightedLines(file.path, file.lines);
  const lines = useDeferredValue(file.lines, file.lines.slice(0, LINES_AT_ONCE));
  if (file.lines.length === 0) return <WhatIsMissing file={file} />;
  return (
    <>
      <div
        className={joinClassNames('text-diff', isProse && 'prose')}
        dir="ltr"
        data-mv-scrollbar="content"
        onCopy={copyAsWritten}
      >
        <div>
          {lines.map((line, index) => (
            // oxlint-disable-next-line react/no-array-index-key -- lines have no other name
            <DiffLine key={index} line={line} segments={highlighted.get(line)} />
          ))}
        </div>
      </div>
      {file.truncated && <WhatIsMissing file={file} />}
    </>
  );
}

/** With its look, a note would take the lines for code, and what is markdown in them for letters. */
function copyAsWritten(event: ClipboardEvent): void {
  const selection = getSelection()!;
  if (selection.isCollapsed) return; // what was copied before stays
  event.preventDefault();
  const text = String(selection).replace(/^ $/gm, ''); // an empty line is drawn as a space
  event.clipboardData.setData('text/plain', text);
}

interface DiffLineProps {
  readonly line: GitDiffLine;
  /** The text in its colours. */
  readonly segments?: readonly { readonly className: string | null; readonly text: string }[] | undefined;
}

export function DiffLine({ line, segments }: DiffLineProps): ReactNode {
  const { kind, text, oldLine, newLine } = line;
  if (kind === 'hunk') return <div className="text-diff-gap" aria-hidden />;
  return (
    <div className={`text-diff-line ${kind}`} data-old-line={oldLine} data-new-line={newLine}>
      <span className="text-diff-number">{kind === 'remove' ? oldLine : (newLine ?? oldLine)}</span>
      <span className="text-diff-prefix">{PREFIX[kind]}</span>
      <code>
        {segments && segments.length > 0
          ? segments.map((segment, index) => (
              // oxlint-disable-next-line react/no-array-index-key -- pieces of one text
              <span key={index} className={segment.className ?? undefined}>
                {segment.text}
              </span>
            ))
          : text || ' '}
      </code>
    </div>
  );
}

function WhatIsMissing({ file: { truncated, omittedLines } }: { readonly file: ShownFile }): ReactNode {
  const { t } = useLocalization();
  const missing =
    omittedLines > 0
      ? t('source-control.diff.truncatedCount', { count: omittedLines })
      : t('source-control.diff.truncated');
  return <p className="git-note">{truncated ? missing : t('source-control.diff.noText')}</p>;
}
