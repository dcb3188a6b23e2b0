/*
 * Lists the entries of a project with the time of their last change. Entries are sorted here and
 * drawn through a virtual list, so a large project doesn't need an element for each row. The times
 * come from a map keyed by normalized path, which is why a path is normalized before it is looked
 * up.
 */
import { useMemo, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { FileGlyphIcon } from '#ui/kit/file-icons/file-icons.tsx';
import { VirtualSidebarList } from '#ui/kit/sidebar/virtual-sidebar-list.tsx';
import type { CloudEntry } from '../answers/cloud-records.ts';
import { CloudTime } from '../answers/cloud-time.tsx';
import { normalizeCloudPath, type RecentChanges } from './recent-changes.ts';

interface CloudOverviewFileListProps {
  readonly entries: readonly CloudEntry[];
  readonly fileCount: number;
  /** Null while nobody knows. */
  readonly changes: RecentChanges | null;
  /** Sorts names. */
  readonly collator: Intl.Collator;
}

/**
 * One height for all rows, handed to the list as rowSize. It has to change together with the
 * height at which FileRow is drawn.
 */
const ROW_PX = 34;

/** Folders first, then by name, however many there are. */
export function CloudOverviewFileList({
  entries,
  fileCount,
  changes,
  collator,
}: CloudOverviewFileListProps): ReactNode {
  const { t } = useLocalization();
  // With a file as one and a folder as other, the difference is 1 - 0 = 1, which puts the folder
  // first. Two of a kind give 0 and are compared by name. The copy made by toSorted leaves the
  // entries of the answer in their order.
  const sorted = useMemo(
    () =>
      entries.toSorted(
        (one, other) =>
          Number(other.type === 'folder') - Number(one.type === 'folder') ||
          collator.compare(one.name, other.name),
      ),
    [entries, collator],
  );
  // Returns only after the hooks, which have to run for an empty list as well.
  if (entries.length === 0) return <p className="cloud-overview-empty">{t('cloud.overview.storageEmpty')}</p>;
  const count = t('cloud.history.fileCount', { count: fileCount });
  return (
    <>
      <div className="cloud-overview-list-head">
        <span>{count}</span>
        <span>{t('cloud.overview.lastUpdated')}</span>
      </div>
      <VirtualSidebarList
        className="cloud-overview-files"
        ariaLabel={`${t('cloud.overview.fileListAria')} · ${count}`}
        items={sorted}
        rowSize={ROW_PX}
        getKey={({ type, path }) => `${type}:${path}`}
        renderRow={(entry) => (
          <FileRow entry={entry} time={changes?.times.get(normalizeCloudPath(entry.path)) ?? null} />
        )}
      />
    </>
  );
}

/**
 * A null time stands for changes that are not known yet as well as for an entry without a time
 * among them.
 */
function FileRow({ entry, time }: { readonly entry: CloudEntry; readonly time: number | null }): ReactNode {
  return (
    <div className="cloud-overview-file" title={entry.path}>
      <FileGlyphIcon name={entry.name} type={entry.type} size={15} />
      <span>
        <bdi>{entry.name}</bdi>
      </span>
      <CloudTime time={time} />
    </div>
  );
}
