/*
 * Lists the conflicts that parseConflictMarkers finds in a text and offers to replace them with
 * one of their sides, all at once or one by one. The text comes in as `content` and leaves through
 * `onResolve`; the only state kept here is whether the list is open, so a resolved conflict goes
 * away once the owner passes the new text back. Where conflictSides or a block's label tells which
 * side is the user's, the wording says so; otherwise it goes by position.
 */
import { useMemo, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '../../kit/controls/button.tsx';
import { StatusBadge } from '../../kit/controls/status-badge.tsx';
import { useStoreState } from '../../kit/hooks/use-store-state.ts';
import './conflict-marker-banner.css';
import {
  parseConflictMarkers,
  resolveConflictMarkers,
  type ConflictBlock,
  type ConflictChoice,
} from './conflict-markers.ts';
import { conflictSides, findMySide } from './conflict-sides.ts';

export interface ConflictMarkerBannerProps {
  /** The whole text of the document. */
  readonly content: string;
  /** Gets the whole text without the resolved conflicts. Without it they are only shown. */
  readonly onResolve?: ((content: string) => void) | undefined;
}

const SIDES: readonly ConflictChoice[] = ['ours', 'theirs'];

/**
 * The first two keys name a side by its position, the last two by its owner. If the user's side is
 * 'theirs', the 'ours' button reads keepTheirs and the 'theirs' button keepMine, but what each of
 * them keeps does not change.
 */
const KEEP = {
  ours: 'editor.conflict.keepServer',
  theirs: 'editor.conflict.keepIncoming',
  mine: 'editor.conflict.keepMine',
  others: 'editor.conflict.keepTheirs',
} as const;

/** Stands over a text that git could not merge, and helps to clean it up. */
export function ConflictMarkerBanner({ content, onResolve }: ConflictMarkerBannerProps): ReactNode {
  const { t } = useLocalization();
  const blocks = useMemo(() => parseConflictMarkers(content), [content]);
  const [isOpen, setOpen] = useState(false);
  const { mine } = useStoreState(conflictSides);
  // Has to come after the hooks, which must run in the same order on every render, with or without
  // conflicts. It also guarantees that `blocks[0]` exists below.
  if (blocks.length === 0) return null;
  // The buttons for all conflicts take their wording from the first block; in the list, each block
  // is asked for itself.
  const mySide = findMySide(mine, blocks[0]!);
  const resolveAll = (choice: ConflictChoice) => onResolve?.(resolveConflictMarkers(content, choice));
  // The start line identifies a block, since no two begin on the same one. For the others the
  // function gives null, which leaves them with their markers; an empty side is '' instead, so
  // picking it removes the block. The text is parsed again there, so the block must come from this
  // same `content`.
  const resolveOne = ({ startLine }: ConflictBlock, choice: ConflictChoice): string =>
    resolveConflictMarkers(content, (block) => (block.startLine === startLine ? block[choice] : null));

  return (
    <section className="conflict-marker-banner">
      <div className="conflict-marker-banner-row">
        <span className="conflict-marker-badge">
          <StatusBadge tone="warning">{t('editor.conflict.badge')}</StatusBadge>
        </span>
        <span className="conflict-marker-copy">{t('editor.conflict.summary', { count: blocks.length })}</span>
        {onResolve && (
          <span className="conflict-marker-actions">
            {SIDES.map((side) => (
              <Button key={side} isCompact onClick={() => resolveAll(side)}>
                {t(mySide === null ? KEEP[side] : KEEP[side === mySide ? 'mine' : 'others'])}
              </Button>
            ))}
          </span>
        )}
        <Button isCompact tone="quiet" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          {t(isOpen ? 'editor.conflict.hideBlocks' : 'editor.conflict.showBlocks')}
        </Button>
      </div>
      {isOpen && (
        <div className="conflict-marker-blocks">
          {blocks.map((block, index) => (
            <article key={`${block.startLine}:${block.endLine}`} className="conflict-marker-block">
              <div className="conflict-marker-block-title">
                {t('editor.conflict.blockPosition', {
                  index: index + 1,
                  total: blocks.length,
                  line: block.startLine + 1,
                })}
              </div>
              <div className="conflict-marker-sides">
                {SIDES.map((choice) => (
                  <ConflictSide
                    key={choice}
                    block={block}
                    choice={choice}
                    mySide={findMySide(mine, block)}
                    onPick={onResolve && (() => onResolve(resolveOne(block, choice)))}
                  />
                ))}
              </div>
            </article>
          ))}
        </div>
      )}
    </section>
  );
}

function ConflictSide({
  block,
  choice,
  mySide,
  onPick,
}: {
  readonly block: ConflictBlock;
  readonly choice: ConflictChoice;
  readonly mySide: ConflictChoice | null;
  readonly onPick: (() => void) | undefined;
}): ReactNode {
  const { t } = useLocalization();
  // "HEAD" tells nothing, nor does the id of a commit.
  const written = choice === 'ours' ? block.oursLabel.replace(/^HEAD$/, '') : block.theirsLabel;
  const label =
    mySide === null ? written : t(choice === mySide ? 'editor.conflict.mine' : 'editor.conflict.theirs');
  // `detail` counts clicks: a single click has 1 and a press by keyboard 0, so both pick the side,
  // while the second click of a double click has 2 and is ignored.
  return (
    <div className="conflict-marker-side">
      <div className="conflict-marker-side-title">
        <span dir="auto">
          {label || t(choice === 'ours' ? 'editor.conflict.current' : 'editor.conflict.incoming')}
        </span>
        {onPick && (
          // With a double click, the second one would settle the next conflict, which has just come here.
          <Button isCompact onClick={({ detail }) => detail < 2 && onPick()}>
            {t('editor.conflict.pick')}
          </Button>
        )}
      </div>
      <pre dir="auto" data-mv-scrollbar="content">
        {block[choice] || ' '}
      </pre>
    </div>
  );
}
