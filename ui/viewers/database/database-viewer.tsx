/*
 * Draws the whole database viewer from one state of the browser, which is the store that does the
 * reading. A failure of the file takes the place of everything else; otherwise a loaded database
 * gets a bar with its objects, a panel with rows or columns, and a pager while there is a page.
 * Buttons and tabs don't change what is shown themselves: they call the browser, and its next
 * state is drawn. The choice between data and schema is the exception, kept here as local state.
 */
import {
  ChevronLeft,
  ChevronRight,
  ChevronsLeft,
  Columns3,
  Database,
  ExternalLink,
  RotateCw,
  Rows3,
  Table2,
} from 'lucide-react';
import { useId, useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DatabaseInfo } from '#shared/previews/databases/database-records.ts';
import { ToolButton } from '../../kit/controls/button.tsx';
import { EmptyState } from '../../kit/controls/empty-state.tsx';
import { PulseGridLoader } from '../../kit/controls/loading-indicator.tsx';
import { useStoreState } from '../../kit/hooks/use-store-state.ts';
import { DocumentSurfacePending } from '../surface/document-surface-pending.tsx';
import type { PresetViewerRenderContext } from '../viewer-contract.ts';
import type { DatabaseBrowser, DatabaseView } from './database-browser.ts';
import { databaseFailureMessage, databaseObjectFailureMessage } from './database-messages.ts';
import { DatabaseObjectTabs } from './database-object-tabs.tsx';
import { DatabaseRowTable, DatabaseSchemaTable } from './database-tables.tsx';
import './database-viewer.css';
import { useDatabaseBrowser } from './use-database-browser.ts';

/**
 * The values also end the text ids 'editor.database.data' and 'editor.database.schema', which name
 * the panel when no tab does, so a new value needs a text of its own.
 */
type Panel = 'data' | 'schema';

/** Shows what a database holds, page by page. Nothing can be changed in it here. */
export default function DatabaseViewer({ document, openExternalFile }: PresetViewerRenderContext): ReactNode {
  const { t } = useLocalization();
  const browser = useDatabaseBrowser(document.path);
  const view = useStoreState(browser);
  // An error wins over info, so a database that was already loaded disappears behind it. With
  // info, the tables stay while further rows are read, and isBusy shows only as a small loader in
  // the bar. With neither, a placeholder stands until isSlow, then the loader.
  const { info, error, isBusy, isSlow } = view;
  // The same buttons serve the failure and the bar, so the file can also be reloaded after it
  // couldn't be shown.
  const actions = (
    <>
      <ToolButton icon={RotateCw} label={t('editor.database.reload')} onClick={browser.reload} />
      {openExternalFile && (
        <ToolButton
          icon={ExternalLink}
          label={t('editor.openDefaultApp')}
          onClick={() => {
            // A rejection is caught here and handed to the browser as a code, since nothing waits
            // for the promise of a click.
            openExternalFile(document.path).catch(() => browser.showError('host-failed'));
          }}
        />
      )}
    </>
  );
  return (
    <section
      className="database-viewer"
      aria-label={t('editor.database.title')}
      aria-busy={isBusy && !isSlow} // until then, the document before this one stays on the screen
      data-document-surface-ready={!isBusy || info !== null}
    >
      {error !== null ? (
        <div className="database-viewer__failure" role="alert" data-error-code={error}>
          <EmptyState
            icon={<Database size={22} strokeWidth={1.75} aria-hidden />}
            title={t('editor.unavailable.title')}
            description={t(databaseFailureMessage(error), { name: bidiIsolate(document.name) })}
            action={<div className="database-viewer__actions">{actions}</div>}
          />
        </div>
      ) : info ? (
        <LoadedDatabase browser={browser} view={view} info={info} actions={actions} />
      ) : (
        <div className="database-viewer__pending">
          {isSlow ? (
            <PulseGridLoader ariaLabel={t('editor.loadingFile')} />
          ) : (
            <DocumentSurfacePending label={t('editor.loadingFile')} />
          )}
        </div>
      )}
    </section>
  );
}

interface LoadedDatabaseProps {
  readonly browser: DatabaseBrowser;
  readonly view: DatabaseView;
  readonly info: DatabaseInfo;
  /** At the end of the bar. */
  readonly actions: ReactNode;
}

/**
 * Choosing a tab reads its object from column 0, because a column offset of the former object
 * means nothing in another one.
 */
function LoadedDatabase({ browser, view, info, actions }: LoadedDatabaseProps): ReactNode {
  const { t } = useLocalization();
  // Kept above the panel, so the choice outlasts a change of object or page. It starts again at
  // 'data' once a failure of the file has taken this component off the screen.
  const [panel, setPanel] = useState<Panel>('data');
  // Ties the tabs and the panel together: the tabs derive '-tab-' plus their index and '-panel'
  // from it, and the panel has to build the same ids.
  const id = useId();
  const { isBusy, selectedName } = view;
  // An index into all objects, unreadable ones included, because the tabs are drawn from the same
  // array. It is -1 when nothing is selected, or when the selected name is no longer that of a
  // readable object.
  const selected = info.objects.findIndex(({ readable, name }) => readable && name === selectedName);
  const engine = info.engine === 'sqlite' ? 'SQLite' : 'DuckDB';
  return (
    <>
      <header className="database-viewer__bar">
        <span className="database-viewer__engine" title={engine}>
          <Database size={14} strokeWidth={1.75} aria-hidden />
          <span>{` ${info.engineVersion} · ${t('editor.database.readonly')}`}</span>
        </span>
        <DatabaseObjectTabs
          id={id}
          objects={info.objects}
          selected={selected}
          isBusy={isBusy}
          onSelect={(name) => browser.read(name, 0)}
        />
        <div className="database-viewer__actions" role="toolbar" aria-label={t('editor.database.title')}>
          <span className="database-viewer__busy">{isBusy && <PulseGridLoader size="xs" />}</span>
          <ToolButton
            icon={Rows3}
            label={t('editor.database.data')}
            aria-pressed={panel === 'data'}
            onClick={() => setPanel('data')}
          />
          <ToolButton
            icon={Columns3}
            label={t('editor.database.schema')}
            aria-pressed={panel === 'schema'}
            onClick={() => setPanel('schema')}
          />
          <span className="database-viewer__separator" role="separator" />
          {actions}
        </div>
      </header>
      <DatabasePanel id={id} panel={panel} view={view} info={info} selected={selected} />
      {view.page && <DatabasePager browser={browser} view={view} info={info} />}
    </>
  );
}

interface DatabasePanelProps extends Pick<LoadedDatabaseProps, 'view' | 'info'> {
  readonly id: string;
  readonly panel: Panel;
  readonly selected: number;
}

/**
 * The key holds the object, the column offset and the row offset. When one of them changes, React
 * makes a new element, and with it a new scroll position. The choice of data or schema is not part
 * of it, so that switch keeps the element. The schema lists the columns of the current page, not
 * those of the whole object.
 */
function DatabasePanel({ id, panel, view, info, selected }: DatabasePanelProps): ReactNode {
  const { t } = useLocalization();
  const { page, selectedName, columnOffset } = view;
  // Without a selected tab there is no element to be labelled by, so the panel carries a text of
  // its own.
  const name =
    selected < 0
      ? { 'aria-label': t(`editor.database.${panel}`) }
      : { 'aria-labelledby': `${id}-tab-${selected}` };
  return (
    <div
      key={[selectedName, columnOffset, page?.offset].join()} // other rows are shown from their beginning
      id={`${id}-panel`}
      className="database-viewer__panel"
      role="tabpanel"
      tabIndex={0}
      data-mv-scrollbar="content"
      {...name}
    >
      {page && panel === 'data' && <DatabaseRowTable page={page} />}
      {page && panel === 'schema' && <DatabaseSchemaTable columns={page.visibleColumns} />}
      {!page && <MissingPage view={view} name={info.objects[selected]?.name ?? ''} />}
    </div>
  );
}

function MissingPage({
  view,
  name,
}: Pick<LoadedDatabaseProps, 'view'> & { readonly name: string }): ReactNode {
  const { t } = useLocalization();
  // The order of the checks matters. An error of the object is shown even while something is being
  // read. After that, not being busy means that there is nothing to show. A read that has just
  // begun leaves the panel blank, so that a quick one doesn't flash a loader; the loader comes
  // with isSlow.
  const { objectError, isBusy, isSlow } = view;
  const icon = <Table2 size={22} strokeWidth={1.75} aria-hidden />;
  if (objectError !== null) {
    return (
      <div role="alert" data-error-code={objectError}>
        <EmptyState icon={icon} title={name} description={t(databaseObjectFailureMessage(objectError))} />
      </div>
    );
  }
  if (!isBusy) return <EmptyState icon={icon} title={t('editor.database.empty')} />;
  if (!isSlow) return null;
  return (
    <div className="database-viewer__pending">
      <PulseGridLoader ariaLabel={t('editor.loadingFile')} />
    </div>
  );
}

/** While rows are being read, its buttons stay enabled: a disabled one would lose the focus. */
function DatabasePager({
  browser,
  view,
  info,
}: Pick<LoadedDatabaseProps, 'browser' | 'view' | 'info'>): ReactNode {
  const { t } = useLocalization();
  const { isBusy, columnOffset, hasRestarted, isOutdated } = view;
  // Must be rendered only while there is a page, as LoadedDatabase does. The offset counts from
  // zero and the label from one: offset 200 with 100 rows reads 201–300, and a page without rows
  // reads 0.
  const { offset, rows, columns, hasMore } = view.page!;
  // Relies on a page coming with the name of its object.
  const name = view.selectedName!;
  // The width of one step through the columns. With 120 columns and a width of 50, the offsets are
  // 0, 50 and 100; at 100 the next button is disabled, since 150 is past the end. Going back stops
  // at 0. These buttons use the same call as the one for the first page, with another column
  // offset.
  const { pageColumns } = info;
  // When both hold, the restart is what is told.
  const notice = hasRestarted
    ? t('editor.database.restarted')
    : isOutdated
      ? t('editor.database.expired')
      : null;
  return (
    <footer className="database-viewer__pager">
      {notice !== null && (
        <output className="database-viewer__notice" title={notice}>
          {notice}
        </output>
      )}
      <span>{rows.length === 0 ? '0' : `${offset + 1}–${offset + rows.length}`}</span>
      <ToolButton
        icon={ChevronsLeft}
        label={t('editor.database.first')}
        aria-disabled={isBusy}
        disabled={offset === 0}
        onClick={() => browser.read(name, columnOffset)}
      />
      <ToolButton
        icon={ChevronRight}
        label={t('editor.database.next')}
        aria-disabled={isBusy}
        disabled={!hasMore}
        onClick={browser.readOn}
      />
      {columns.length > pageColumns && (
        <>
          <span className="database-viewer__separator" role="separator" />
          <Columns3 size={14} strokeWidth={1.75} aria-hidden />
          <ToolButton
            icon={ChevronLeft}
            label={t('editor.database.previousColumns')}
            aria-disabled={isBusy}
            disabled={columnOffset === 0}
            onClick={() => browser.read(name, Math.max(0, columnOffset - pageColumns))}
          />
          <ToolButton
            icon={ChevronRight}
            label={t('editor.database.nextColumns')}
            aria-disabled={isBusy}
            disabled={columnOffset + pageColumns >= columns.length}
            onClick={() => browser.read(name, columnOffset + pageColumns)}
          />
        </>
      )}
    </footer>
  );
}
