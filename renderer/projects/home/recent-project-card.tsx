/*
 * Draws one recent project as a card that is a single button. The parent owns the state of opening
 * and passes it in; the card only reports its path on a click. The visible title and cover are
 * hidden from screen readers, which get a full "open" phrase instead.
 */
import { Folder } from 'lucide-react';
import type { ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { WindowInlineLoading } from '../../window/window-loaders.tsx';
import { getProjectDisplayLabel, type RecentProjectItem } from '../recent/recent-projects.ts';
import { formatProjectCardActivity } from './project-card-activity.ts';

interface RecentProjectCardProps {
  readonly item: RecentProjectItem;
  /**
   * Disables the card, also when it is another project that is being opened.
   */
  readonly busy: boolean;
  /**
   * Puts the loader in place of the location on this card alone.
   */
  readonly isOpening: boolean;
  readonly onOpen: (path: string) => void;
}

export function RecentProjectCard({ item, busy, isOpening, onOpen }: RecentProjectCardProps): ReactNode {
  // The rest of the localization object is handed on whole, as the time formatter takes its date
  // functions from it.
  const { t, ...formatters } = useLocalization();
  const { localPath, lastOpenedAt } = item;
  // Also feeds the cover, which shows the first two UTF-16 units of this label in upper case.
  const title = getProjectDisplayLabel(item, t('onboarding.projects.untitled'));
  return (
    <button
      type="button"
      className="asset-library-card"
      title={localPath}
      disabled={busy}
      aria-busy={isOpening || undefined}
      onClick={() => onOpen(localPath)}
    >
      <span className="asset-library-card-cover" data-signature="0" aria-hidden>
        {title.slice(0, 2).toLocaleUpperCase()}
      </span>
      <span className="mv-visually-hidden">
        {t('onboarding.projects.open', { project: bidiIsolate(title) })}
      </span>
      <bdi className="asset-library-card-title" aria-hidden>
        {title}
      </bdi>
      <span className="asset-library-card-footer">
        {isOpening ? (
          <WindowInlineLoading label={t('onboarding.status.opening')} />
        ) : (
          <span className="asset-library-card-location">
            <Folder size={12} strokeWidth={1.75} aria-hidden />
            {t('onboarding.library.location.local')}
          </span>
        )}
        <span>
          {formatProjectCardActivity(lastOpenedAt, t('onboarding.time.previouslyOpened'), formatters)}
        </span>
      </span>
    </button>
  );
}
