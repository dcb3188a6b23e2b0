/*
 * Draws a foldable section: a header whose title is the toggle, an optional action beside it, and
 * the body below. The owner holds the open state and changes it in onToggle. Beside the title
 * stands a plain count or a summary of the resources, which groups their statuses into added,
 * modified and deleted.
 */
import { ChevronDown } from 'lucide-react';
import { useId, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { GitSourceControlResource } from '#shared/git/workspace-git-status.ts';
import './disclosure-section.css';
import './resource-row.css';

interface GitLocalSectionProps {
  readonly title: string;
  readonly count?: number | undefined;
  /** Summed up beside the title, in place of the count. */
  readonly resources?: readonly GitSourceControlResource[] | undefined;
  /** What the count says in words. */
  readonly context?: string | undefined;
  /** Stands at the end of the header. */
  readonly action?: ReactNode;
  readonly expanded: boolean;
  readonly onToggle: () => void;
  readonly children: ReactNode;
}

/** A list below a header that opens and closes it. */
export function GitLocalSection({
  title,
  count,
  resources,
  context,
  action,
  expanded,
  onToggle,
  children,
}: GitLocalSectionProps): ReactNode {
  const { formatNumber } = useLocalization();
  // Ties the button to the body through aria-controls. The body stays mounted when closed and is
  // made inert instead, so its contents keep their state but cannot be focused or clicked.
  const bodyId = useId();
  return (
    <>
      <div className="git-section-header">
        <h3>
          <button
            type="button"
            aria-expanded={expanded}
            aria-controls={bodyId}
            title={context}
            onClick={onToggle}
          >
            <ChevronDown className="git-section-chevron" size={12} strokeWidth={1.75} aria-hidden />
            {title}
            {resources && <ResourceSummary resources={resources} />}
            {count !== undefined && <span className="git-section-count">{formatNumber(count)}</span>}
          </button>
        </h3>
        {action}
      </div>
      <div id={bodyId} className="git-section-body" inert={!expanded} aria-hidden={!expanded || undefined}>
        {children}
      </div>
    </>
  );
}

/** By the letters that the rows have as well. */
const KINDS = [
  ['added', ['untracked', 'added', 'copied']],
  ['modified', ['modified', 'changed', 'renamed', 'conflict']],
  ['deleted', ['deleted']],
] as const;

/** "A 2 M 5 D 1"; of one kind, the number alone. */
function ResourceSummary({
  resources,
}: {
  readonly resources: readonly GitSourceControlResource[];
}): ReactNode {
  const { t, formatNumber } = useLocalization();
  // Keeps the order of KINDS and drops kinds without files. Untracked and copied files count as
  // added, renamed and conflicted ones as modified. The kind also completes the message key and
  // supplies the letter, so a new one needs its own message.
  const kinds = KINDS.flatMap(([kind, statuses]) => {
    // The cast is needed because includes on a constant tuple accepts just the tuple's own
    // literals, not any status.
    const count = resources.filter(({ status }) => (statuses as readonly string[]).includes(status)).length;
    return count > 0 ? [{ kind, count }] : [];
  });
  // Three untracked files and one copied file are a single kind, so the header shows 4 without a
  // letter. An empty list has no kinds and shows nothing.
  if (kinds.length === 1) return <span className="git-section-count">{formatNumber(resources.length)}</span>;
  return kinds.map(({ kind, count }) => (
    <span key={kind} className="git-section-count" title={t(`source-control.diff.change.${kind}`)}>
      <span
        className={`git-resource-letter ${kind}`}
        data-letter={kind.charAt(0).toUpperCase()}
        aria-hidden
      />
      <span className="mv-visually-hidden">{t(`source-control.diff.change.${kind}`)}</span>
      {formatNumber(count)}
    </span>
  ));
}
