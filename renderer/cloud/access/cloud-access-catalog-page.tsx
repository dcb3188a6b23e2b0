/*
 * Draws the four pages of ways into a project with one Catalog, which routeKind narrows. The
 * records from useCloudAccess become rows, filterCloudAccessRows cuts them down by kind, state and
 * query, and a press on a row keeps its id, which opens the dialog for it. Rows are computed anew
 * at each render and the dialog finds its row by id, so both follow the records when these change.
 * A new access is made from the general page, and its id is handed on so that the same dialog
 * opens for it.
 */
import { ChevronRight, ExternalLink, Plus, Search } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import { SegmentedControl } from '#ui/kit/controls/choice.tsx';
import { EmptyState } from '#ui/kit/controls/empty-state.tsx';
import { Input, Select } from '#ui/kit/controls/field.tsx';
import { useCloud } from '../answers/cloud.ts';
import type { CloudProjectPageProps } from '../dialog/cloud-page-props.ts';
import { CloudAnswered, CloudPage } from '../dialog/cloud-page.tsx';
import { buildCloudAccessCatalog, type CloudAccessRow } from './access-model.ts';
import { mayChangeFiles } from './access-permissions.ts';
import { CloudAccessStatusBadge } from './access-status-badge.tsx';
import {
  CLOUD_ACCESS_FILTER_ORDER,
  CLOUD_ACCESS_ICONS,
  formatCloudAccessTitle,
  formatCloudScopeName,
  formatCloudScopePath,
  type CloudAccessFilterKind,
} from './access-texts.ts';
import './cloud-access.css';
import { CloudAccessManageDialog } from './cloud-access-manage-dialog.tsx';
import { CloudCreateAccessDialog } from './cloud-create-access-dialog.tsx';
import { filterCloudAccessRows, type CloudAccessState } from './filter-access-rows.ts';
import { useCloudAccess } from './use-cloud-access.ts';

/**
 * The name of a page in routes and texts, which may differ from the filter's: git becomes
 * git-sync, all becomes access. The title goes by routeKind, the description in an empty list by
 * the kind that is chosen.
 */
const ROUTE_OF = { all: 'access', cli: 'cli', git: 'git-sync', mcp: 'mcp' } as const;

/**
 * useState takes routeKind just once, at the first render. A Catalog that lived on from one page
 * to the next would keep the old kind and query, so each page has a key of its own.
 */
export const CloudAccessPage = (page: CloudProjectPageProps) => (
  <Catalog key="all" routeKind="all" {...page} />
);
export const CloudCliPage = (page: CloudProjectPageProps) => <Catalog key="cli" routeKind="cli" {...page} />;
export const CloudGitPage = (page: CloudProjectPageProps) => <Catalog key="git" routeKind="git" {...page} />;
export const CloudMcpPage = (page: CloudProjectPageProps) => <Catalog key="mcp" routeKind="mcp" {...page} />;

interface CatalogProps extends CloudProjectPageProps {
  /** The page shows only these; the general one lets choose. */
  readonly routeKind: CloudAccessFilterKind;
}

/** Who reaches the project from outside, and how. */
function Catalog({ routeKind, projectId, may, onShow }: CatalogProps): ReactNode {
  const localization = useLocalization();
  const { t } = localization;
  const { openCloudWebPage } = useCloud();
  const access = useCloudAccess(projectId);
  // Changes on the general page alone, since the others have no control for it.
  const [kind, setKind] = useState(routeKind);
  const [state, setState] = useState<CloudAccessState>('all');
  const [query, setQuery] = useState('');
  // An id and not the row, which would be out of date after the next answer. If the row is gone
  // from the records, openRow is undefined and the dialog disappears.
  const [openRowId, setOpenRowId] = useState<string | null>(null);
  const [isCreating, setIsCreating] = useState(false);
  const route = ROUTE_OF[routeKind];
  const canManage = may('access_surface.manage');
  const rows = access.value ? buildCloudAccessCatalog(access.value) : [];
  // What the search looks through: the title, the provider, the folder's name and its path with
  // the leading slash.
  const textOf = ({ accessPoint, scope }: CloudAccessRow): string =>
    [formatCloudAccessTitle(accessPoint, t), accessPoint.sourceProvider, formatCloudScopeName(scope, t)]
      .concat(formatCloudScopePath(scope))
      .join(' ');
  const shown = filterCloudAccessRows(rows, { kind, state, query, textOf });
  // The kind doesn't count: a general page switched to git, with no git access, says that there is
  // none and not that nothing matches. A query of spaces alone doesn't count either.
  const isFiltered = query.trim() !== '' || state !== 'all';
  // Looked up among all rows and not those shown, so a filter that hides the row doesn't close its
  // dialog.
  const openRow = rows.find(({ id }) => id === openRowId);
  const Icon = CLOUD_ACCESS_ICONS[kind];
  // Going back is for the general and the git page. The button for a new access needs the right to
  // manage and waits for the records, which its dialog takes. On the narrower pages an empty,
  // unfiltered list sends those who may manage to the general page instead.
  return (
    <CloudPage
      title={t(`cloud.route.${route}.label`)}
      detail={t(`cloud.route.${route}.description`)}
      answers={[access]}
      {...((routeKind === 'all' || routeKind === 'git') && { onBack: () => onShow('contents') })}
      actions={
        routeKind === 'all' ? (
          canManage && (
            <Button
              tone="primary"
              leadingIcon={<Plus size={14} strokeWidth={1.75} aria-hidden />}
              disabled={!access.value}
              onClick={() => setIsCreating(true)}
            >
              {t('cloud.access.new')}
            </Button>
          )
        ) : (
          <Button
            leadingIcon={<ExternalLink size={14} strokeWidth={1.75} aria-hidden />}
            onClick={() => openCloudWebPage('access', projectId)}
          >
            {t('cloud.common.openWeb')}
          </Button>
        )
      }
    >
      <div className="cloud-access-toolbar">
        {routeKind === 'all' && (
          <SegmentedControl
            label={t('cloud.access.filterAria')}
            value={kind}
            options={CLOUD_ACCESS_FILTER_ORDER.map((value) => ({
              value,
              label: t(`cloud.access.filter.${value}.label`),
            }))}
            onChange={setKind}
          />
        )}
        <Input
          type="search"
          leadingIcon={<Search size={14} strokeWidth={1.75} aria-hidden />}
          aria-label={t('cloud.access.search')}
          placeholder={t('cloud.access.search')}
          value={query}
          onChange={(event) => setQuery(event.target.value)}
        />
        <Select
          aria-label={t('cloud.access.stateAria')}
          value={state}
          onChange={(event) => setState(event.target.value as CloudAccessState)}
        >
          {(['all', 'active', 'inactive'] as const).map((value) => (
            <option key={value} value={value}>
              {t(`cloud.access.filterState.${value}`)}
            </option>
          ))}
        </Select>
      </div>
      <CloudAnswered answer={access} label={t('cloud.loading.access')}>
        {() =>
          shown.length === 0 ? (
            <EmptyState
              icon={<Icon size={22} strokeWidth={1.75} />}
              title={t(isFiltered ? 'cloud.access.noMatches' : `cloud.access.filter.${kind}.emptyTitle`)}
              description={t(
                isFiltered ? `cloud.route.${ROUTE_OF[kind]}.description` : 'cloud.access.emptyDetail',
              )}
              {...(!isFiltered &&
                canManage &&
                routeKind !== 'all' && {
                  action: <Button onClick={() => onShow('access')}>{t('cloud.route.access.label')}</Button>,
                })}
            />
          ) : (
            <ul className="cloud-access-rows" aria-label={t('cloud.access.resources')}>
              {shown.map((row) => (
                <li key={row.id}>
                  <CloudAccessPointRow row={row} onOpen={() => setOpenRowId(row.id)} />
                </li>
              ))}
            </ul>
          )
        }
      </CloudAnswered>
      {openRow && access.value && (
        <CloudAccessManageDialog
          row={openRow}
          records={access.value}
          canManage={canManage}
          // Once it is deleted, another one may be open already.
          onClose={() => setOpenRowId((now) => (now === openRow.id ? null : now))}
        />
      )}
      {isCreating && access.value && (
        <CloudCreateAccessDialog
          projectId={projectId}
          records={access.value}
          onClose={() => setIsCreating(false)}
          onCreated={(rowId) => {
            setIsCreating(false);
            // The dialog shows as soon as the records hold a row with this id; until then openRow
            // finds nothing.
            setOpenRowId(rowId);
          }}
        />
      )}
    </CloudPage>
  );
}

interface CloudAccessPointRowProps {
  readonly row: CloudAccessRow;
  readonly onOpen: () => void;
}

function CloudAccessPointRow({ row, onOpen }: CloudAccessPointRowProps): ReactNode {
  const { t } = useLocalization();
  const { accessPoint, scope } = row;
  const Icon = CLOUD_ACCESS_ICONS[accessPoint.kind];
  // The point's own subtitle goes before the folder's path; an empty one counts as missing, hence
  // || and not ??.
  const [title, name, path] = [
    formatCloudAccessTitle(accessPoint, t),
    formatCloudScopeName(scope, t),
    accessPoint.subtitle || formatCloudScopePath(scope),
  ];
  // A title attribute takes no elements, so bidiIsolate does there what bdi does in the visible
  // text: a right-to-left name can't reorder its neighbours. The path runs left to right in any
  // language.
  return (
    <button
      type="button"
      className="cloud-access-row"
      title={`${title} · ${bidiIsolate(name)} · ${bidiIsolate(path)}`}
      aria-haspopup="dialog"
      onClick={onOpen}
    >
      <Icon size={16} strokeWidth={1.75} aria-hidden />
      <span>
        <strong>
          <bdi>{title}</bdi>
        </strong>
        <small>
          <bdi>{name}</bdi> · <code dir="ltr">{path}</code>
        </small>
      </span>
      <CloudAccessStatusBadge status={accessPoint.status} />
      <small>
        {t(mayChangeFiles(scope, accessPoint) ? 'cloud.scope.readWrite' : 'cloud.scope.readOnly')}
      </small>
      <ChevronRight className="mv-directional-icon" size={14} strokeWidth={1.75} aria-hidden />
    </button>
  );
}
