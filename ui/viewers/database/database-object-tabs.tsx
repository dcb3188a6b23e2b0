/*
 * Draws one tab for each object of a database and reports the name of the one that is clicked.
 * Arrow handling and selection are apart: keys move the focus between tabs, and a click, or a key
 * that the browser turns into one, selects. Unreadable objects stay in the row and say why in
 * their label. The tab at the selected index, or the first when none is selected, is the one that
 * the Tab key reaches.
 */
import { Table2 } from 'lucide-react';
import { useEffect, useRef, type KeyboardEvent, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DatabaseObject } from '#shared/previews/databases/database-records.ts';
import { getNextTab } from '../../kit/controls/next-tab.ts';
import { databaseObjectUnavailableMessage } from './database-messages.ts';

interface DatabaseObjectTabsProps {
  /** Begins the ids of the tabs and of their panel. */
  readonly id: string;
  readonly objects: readonly DatabaseObject[];
  /** -1 for none. */
  readonly selected: number;
  readonly isBusy: boolean;
  readonly onSelect: (name: string) => void;
}

export function DatabaseObjectTabs({
  id,
  objects,
  selected,
  isBusy,
  onSelect,
}: DatabaseObjectTabsProps): ReactNode {
  const { t } = useLocalization();
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // With -1 there is no such child, and nothing scrolls.
    list.current!.children[selected]?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }, [selected]);

  /** The focus alone reads nothing. */
  function moveFocus(event: KeyboardEvent, index: number): void {
    const next = getNextTab(event.key, index, objects.length);
    // Null means that the key is not one for moving, so the browser keeps its default action.
    if (next === null) return;
    event.preventDefault();
    // A child's index equals its object's index, because the list holds one button per object and
    // nothing else. Another element in it would shift the focus and the scrolling.
    (list.current!.children[next] as HTMLElement).focus();
  }
  // A wheel that turns only vertically scrolls the row sideways. One with a deltaX of its own adds
  // nothing here.
  return (
    <div
      ref={list}
      className="database-viewer__tabs"
      role="tablist"
      aria-label={t('editor.database.objects')}
      data-mv-scrollbar="hidden"
      onWheel={({ currentTarget, deltaX, deltaY }) => currentTarget.scrollBy(deltaX === 0 ? deltaY : 0, 0)}
    >
      {objects.map(({ id: objectId, name, readable, unavailableReason }, index) => {
        const label = readable ? name : `${name} · ${t(databaseObjectUnavailableMessage(unavailableReason))}`;
        const isDisabled = isBusy || !readable;
        return (
          <button
            key={objectId}
            id={`${id}-tab-${index}`}
            type="button"
            role="tab"
            aria-controls={`${id}-panel`}
            aria-selected={index === selected}
            aria-disabled={isDisabled}
            aria-label={label}
            title={label}
            data-unreadable={!readable || undefined}
            tabIndex={index === Math.max(0, selected) ? 0 : -1}
            onKeyDown={(event) => moveFocus(event, index)}
            onClick={() => {
              // The button has aria-disabled, not disabled, so that it can keep the focus. Clicks
              // therefore still arrive and have to be dropped here.
              if (!isDisabled) onSelect(name);
            }}
          >
            <Table2 size={14} strokeWidth={1.75} aria-hidden />
            <bdi>{name}</bdi>
          </button>
        );
      })}
    </div>
  );
}
