/*
 * Shows one way into a folder in a dialog, with a card for it and, on request, cards for the
 * folder's other ways and for those it could still have. The row decides the folder and the first
 * card; the records supply the rest. Three local states steer it: whether the settings show,
 * whether all ways show, and which card is unfolded. Changes are sent by the cards and the
 * settings, not from here.
 */
import { ChevronDown, ChevronRight, Settings } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import {
  DesktopDialog,
  DesktopDialogHeader,
  DesktopDialogSurface,
} from '#ui/kit/overlays/desktop-dialog.tsx';
import {
  buildCloudAccessRows,
  listPlaceholders,
  type CloudAccessRecords,
  type CloudAccessRow,
} from './access-model.ts';
import { mayChangeFiles } from './access-permissions.ts';
import { formatCloudAccessTitle, formatCloudScopeName, formatCloudScopePath } from './access-texts.ts';
import { CloudAccessStatusBadge } from './access-status-badge.tsx';
import { CloudAccessMethodCard } from './cloud-access-method-card.tsx';
import { CloudScopeSettings } from './cloud-scope-settings.tsx';

interface CloudAccessManageDialogProps {
  readonly row: CloudAccessRow;
  /**
   * All records and not just this row's, as the folder's other ways and its settings are drawn
   * from them.
   */
  readonly records: CloudAccessRecords;
  readonly canManage: boolean;
  /**
   * Also called once the settings have deleted the folder.
   */
  readonly onClose: () => void;
}

/** One way into a folder: how it is used, and what it may do there. The others of the folder are a press away. */
export function CloudAccessManageDialog(props: CloudAccessManageDialogProps): ReactNode {
  const { row, records, canManage, onClose } = props;
  const { t } = useLocalization();
  const { scope, accessPoint } = row;
  // Counts only together with canManage, so settings that are open disappear when the right is
  // lost.
  const [showsSettings, setShowsSettings] = useState(false);
  const [showsAll, setShowsAll] = useState(false);
  // A single id, so at most one card is unfolded; it starts with the one that was pressed.
  const [expandedId, setExpandedId] = useState<string | null>(accessPoint.id);
  // Those that exist. The button counts them without the placeholders: with two ways and one
  // placeholder it says 2, while three cards show.
  const points = buildCloudAccessRows(scope, records);
  const shown = showsAll ? [...points, ...listPlaceholders(scope, records)] : [accessPoint];
  const title = formatCloudAccessTitle(accessPoint, t);
  const [name, path] = [formatCloudScopeName(scope, t), accessPoint.subtitle || formatCloudScopePath(scope)];
  const Chevron = showsAll ? ChevronDown : ChevronRight;
  // The key on the settings starts them anew for another folder, so that what was typed for one
  // isn't carried over to the next. A press on the unfolded card sets the id to null, which folds
  // it.
  return (
    <DesktopDialog onClose={onClose}>
      <DesktopDialogSurface ariaLabel={title} width={920} className="cloud-access-manage">
        <DesktopDialogHeader title={<bdi title={title}>{title}</bdi>} onClose={onClose} />
        <div className="desktop-dialog-body" data-mv-scrollbar="content">
          <div className="cloud-access-summary">
            <p title={`${bidiIsolate(name)} · ${bidiIsolate(path)}`}>
              <bdi>{name}</bdi> · <code dir="ltr">{path}</code>
            </p>
            <CloudAccessStatusBadge status={accessPoint.status} />
            <span>
              {t(mayChangeFiles(scope, accessPoint) ? 'cloud.scope.readWrite' : 'cloud.scope.readOnly')}
            </span>
            <Button
              tone="quiet"
              isCompact
              aria-expanded={showsAll}
              leadingIcon={
                <Chevron className="mv-directional-icon" size={13} strokeWidth={1.75} aria-hidden />
              }
              onClick={() => setShowsAll(!showsAll)}
            >
              {t('cloud.access.connectionCount', { count: points.length })}
            </Button>
            {canManage && (
              <Button
                tone="quiet"
                isCompact
                leadingIcon={<Settings size={13} strokeWidth={1.75} aria-hidden />}
                aria-pressed={showsSettings}
                onClick={() => setShowsSettings(!showsSettings)}
              >
                {t('cloud.common.settings')}
              </Button>
            )}
          </div>
          {showsSettings && canManage && (
            <CloudScopeSettings key={scope.id} scope={scope} records={records} onDeleted={onClose} />
          )}
          <ul aria-label={t('cloud.access.methods')}>
            {shown.map((point) => (
              <li key={point.id}>
                <CloudAccessMethodCard
                  scope={scope}
                  accessPoint={point}
                  isExpanded={point.id === expandedId}
                  canManage={canManage}
                  onToggle={() => setExpandedId(point.id === expandedId ? null : point.id)}
                />
              </li>
            ))}
          </ul>
        </div>
      </DesktopDialogSurface>
    </DesktopDialog>
  );
}
