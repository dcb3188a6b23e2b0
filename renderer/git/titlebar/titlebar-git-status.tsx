/*
 * Presents the same counts in two forms: icons with numbers for the eye, and one line of words for
 * a label. The icons are `aria-hidden`, so whoever shows them has to supply the words as well. The
 * two differ on conflicts: the icons then show nothing else, while the words still list every
 * count above zero.
 */
import { ArrowDown, ArrowUp, TriangleAlert } from 'lucide-react';
import type { ComponentType, ReactNode } from 'react';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import { joinClassNames } from '#ui/kit/controls/class-names.ts';
import { GitBranchCompareIcon } from './git-branch-compare-icon.tsx';
import './titlebar-git-status.css';

export interface GitChangesStatus {
  /**
   * Not taken out of `localChanges`: `useGit` counts a conflicted entry in both.
   */
  readonly conflicts: number;
  readonly localChanges: number;
  readonly incoming: number;
  readonly outgoing: number;
}

interface TitlebarGitStatusProps {
  readonly status: GitChangesStatus;
  /** Shows a zero when there is nothing to show. */
  readonly showIdleEntry?: boolean;
}

/** Counts of changes; conflicts hide all others. */
export function TitlebarGitStatus({ status, showIdleEntry = false }: TitlebarGitStatusProps): ReactNode {
  const { conflicts, localChanges, incoming, outgoing } = status;
  // Conflicts are not in this sum, which is why they are tested separately below. With all counts
  // at 0 and `showIdleEntry` set, a single local indicator with a zero is drawn.
  const isIdle = localChanges + incoming + outgoing === 0;
  if (conflicts === 0 && isIdle && !showIdleEntry) return null;
  return (
    <span className="desktop-titlebar-git-status" aria-hidden>
      {conflicts > 0 ? (
        <TitlebarGitIndicator kind="conflict" icon={TriangleAlert} count={conflicts} />
      ) : (
        <>
          {incoming > 0 && <TitlebarGitIndicator kind="incoming" icon={ArrowDown} count={incoming} />}
          {outgoing > 0 && <TitlebarGitIndicator kind="outgoing" icon={ArrowUp} count={outgoing} />}
          {(localChanges > 0 || isIdle) && (
            <TitlebarGitIndicator
              kind="local"
              icon={GitBranchCompareIcon}
              count={localChanges}
              isIdle={isIdle}
            />
          )}
        </>
      )}
    </span>
  );
}

interface TitlebarGitIndicatorProps {
  readonly kind: 'conflict' | 'incoming' | 'outgoing' | 'local';
  readonly icon: ComponentType<{ readonly size: number; readonly strokeWidth: number }>;
  readonly count: number;
  readonly isIdle?: boolean;
}

function TitlebarGitIndicator({
  kind,
  icon: Icon,
  count,
  isIdle = false,
}: TitlebarGitIndicatorProps): ReactNode {
  // The arrows get a slightly heavier line than the other icons.
  const isArrow = kind === 'incoming' || kind === 'outgoing';
  return (
    <span className={joinClassNames('desktop-titlebar-git-indicator', kind, isIdle && 'idle')}>
      <Icon size={15} strokeWidth={isArrow ? 2 : 1.9} />
      {/* Drawn by the style sheet: the name of the button says it in words. */}
      <span data-count={count} />
    </span>
  );
}

/**
 * A count of zero yields `false` and is filtered out before the join, so no stray commas remain.
 * With 2 incoming commits and nothing else, the result is the base label, a comma and the text for
 * pulling 2.
 */
export function describeTitlebarGitStatus(
  t: MessageFormatter,
  baseLabel: string,
  { conflicts, localChanges, incoming, outgoing }: GitChangesStatus,
): string {
  return [
    baseLabel,
    conflicts > 0 && t('source-control.commit.conflicts', { count: conflicts }),
    localChanges > 0 && t('source-control.commit.files', { count: localChanges }),
    incoming > 0 && t('source-control.sync.pullCount', { count: incoming }),
    outgoing > 0 && t('source-control.sync.localWaiting', { count: outgoing }),
  ]
    .filter(Boolean)
    .join(', ');
}
