import { codeOf } from '#shared/coded-error.ts';
import type {
  DatabaseColumn,
  DatabaseInfo,
  DatabaseObject,
  DatabasePage,
} from '#shared/previews/databases/database-records.ts';
import { createStateStore, type StateSource } from '../../core/state-store.ts';
import type { DatabasePreviewReader, DatabaseReadResult } from './database-preview-reader.ts';

/** Rows of one object, as they are on the screen. */
export interface ShownDatabasePage extends DatabasePage {
  readonly columns: readonly DatabaseColumn[];
  readonly visibleColumns: readonly DatabaseColumn[];
  /** Of the first row, among all of the object. */
  readonly offset: number;
}

export interface DatabaseView {
  readonly info: DatabaseInfo | null;
  /** Why the file can't be shown, as a code. */
  readonly error: string | null;
  /** The same for the selected object; the others may well be readable. */
  readonly objectError: string | null;
  readonly isBusy: boolean;
  /** It takes so long that one wants to see something meanwhile. */
  readonly isSlow: boolean;
  readonly selectedName: string | null;
  readonly columnOffset: number;
  readonly page: ShownDatabasePage | null;
  /** The rows after the last page were asked for, and the first ones came. */
  readonly hasRestarted: boolean;
  /** The file has changed since these rows were read, and only its first ones could be shown anew. */
  readonly isOutdated: boolean;
}

/** Where the user was in a database. */
export interface DatabasePlace {
  readonly selectedName: string;
  readonly columnOffset: number;
}

/** A browser of one file, which is open as long as somebody looks at it. */
export interface DatabaseBrowser extends StateSource<DatabaseView> {
  reload(): void;
  /** The file or something beside it is another one. Programs that write often make this happen all the time. */
  noteChange(): void;
  /** From the first row on. Does nothing while something else is being read, as the others do. */
  read(objectName: string, columnOffset: number): void;
  readOn(): void;
  showError(code: string): void;
  close(): void;
}

interface Opening {
  readonly reader: DatabasePreviewReader;
  readonly controller: AbortController;
}

interface BrowserOptions {
  readonly createController: () => AbortController;
  readonly createReader: (signal: AbortSignal) => DatabasePreviewReader;
  /** Outlives the browser. */
  readonly place: {
    read(): DatabasePlace | null;
    write(place: DatabasePlace): void;
  };
}

const SLOW_MS = 500;
const QUIET_MS = 500;
const BETWEEN_RELOADS_MS = 3_000;
/** The first object that can be read is shown, but nobody waits for a whole list of broken ones. */
const MAX_FIRST_ATTEMPTS = 3;
/** A program is writing. What is on the screen stays there until it is done, unless it takes long. */
const PASSING_FAILURES: readonly string[] = ['busy', 'stale-input', 'recovery-required'];

/** The file could not be opened again. */
const FAILURES_OF_THE_FILE: readonly string[] = [
  'missing-member',
  'recovery-required',
  'unrecognized-format',
];

export function createDatabaseBrowser({
  createController,
  createReader,
  place,
}: BrowserOptions): DatabaseBrowser {
  const store = createStateStore<DatabaseView>({
    info: null,
    error: null,
    objectError: null,
    isBusy: true,
    isSlow: false,
    selectedName: null,
    columnOffset: 0,
    page: null,
    hasRestarted: false,
    isOutdated: false,
  });
  let opening: Opening | null = null;
  let reloadTimer: ReturnType<typeof setTimeout> | null = null;
  let lastLoadAt = -Infinity;
  let hasJustFailed = false;

  function leave(): void {
    if (reloadTimer !== null) clearTimeout(reloadTimer);
    reloadTimer = null;
    opening?.controller.abort(); // which closes the file
    opening = null;
  }

  async function load(isAsked: boolean): Promise<void> {
    leave();
    lastLoadAt = performance.now();
    const controller = createController();
    const own: Opening = { controller, reader: createReader(controller.signal) };
    opening = own;
    store.set({ isBusy: true, hasRestarted: false, ...(isAsked && { error: null }) });
    const slowTimer = setTimeout(() => own === opening && store.set({ isSlow: true }), SLOW_MS);
    try {
      const info = await own.reader.open();
      if (own !== opening) return;
      hasJustFailed = false;
      if (store.getState().page === null) store.set({ info, error: null });
      await readFirst(own, info);
    } catch (error) {
      if (own !== opening) return;
      const code = describe(error);
      const { page } = store.getState();
      if (!isAsked && page && !hasJustFailed && PASSING_FAILURES.includes(code)) {
        hasJustFailed = true;
        scheduleReload();
      } else showError(code);
    } finally {
      clearTimeout(slowTimer);
      if (own === opening) store.set({ isBusy: false, isSlow: false });
    }
  }

  /** What was on the screen, or was when the user left; else the first that can be read. */
  async function readFirst(own: Opening, info: DatabaseInfo): Promise<void> {
    const { selectedName, columnOffset } = store.getState();
    const shown = findReadable(info, selectedName);
    if (shown) {
      await readPlace(own, info, { selectedName: shown.name, columnOffset });
      return;
    }
    const left = place.read();
    const known = findReadable(info, left?.selectedName ?? null);
    const candidates = new Set([...(known ? [known] : []), ...listReadable(info)]);
    for (const { name } of [...candidates].slice(0, MAX_FIRST_ATTEMPTS)) {
      const isKnown = name === left?.selectedName;
      await readPlace(own, info, { selectedName: name, columnOffset: isKnown ? left.columnOffset : 0 });
      const { objectError } = store.getState();
      if (own !== opening || objectError === null || objectError === 'timeout') return;
    }
    if (candidates.size === 0) store.set({ info, error: null, selectedName: null, page: null });
  }

  /** The columns may have become fewer meanwhile. */
  async function readPlace(own: Opening, info: DatabaseInfo, wanted: DatabasePlace): Promise<void> {
    const { selectedName: objectName, columnOffset } = wanted;
    try {
      let result = await own.reader.read({ objectName });
      const { columns = [] } = result.page;
      if (columnOffset > 0 && columnOffset < columns.length) {
        result = await own.reader.read({ objectName, columnOffset });
      }
      if (own === opening) show(objectName, result, null);
    } catch (error) {
      if (own === opening) showFailure(objectName, error, info);
    }
  }

  async function readNext(objectName: string, columnOffset: number, before: ShownDatabasePage | null) {
    const own = opening;
    if (!own || store.getState().isBusy) return;
    store.set({ isBusy: true, hasRestarted: false });
    const isOther = objectName !== store.getState().selectedName;
    const slowTimer = setTimeout(() => {
      if (own !== opening || !isOther) return;
      store.set({ isSlow: true, selectedName: objectName, page: null, objectError: null });
    }, SLOW_MS);
    try {
      const { cursor = null, snapshotEpoch = '' } = before ?? {};
      const result = await own.reader.read({ objectName, columnOffset, cursor, snapshotEpoch });
      if (own === opening) show(objectName, result, before);
    } catch (error) {
      if (own === opening) showFailure(objectName, error);
    } finally {
      clearTimeout(slowTimer);
      if (own === opening) store.set({ isBusy: false, isSlow: false });
    }
  }

  function show(selectedName: string, result: DatabaseReadResult, before: ShownDatabasePage | null): void {
    const { info, page, continued } = result;
    const continues = continued ? before : null;
    const { columns = continues?.columns ?? [], visibleColumns = continues?.visibleColumns ?? [] } = page;
    const offset = continues ? continues.offset + continues.rows.length : 0;
    const columnOffset = Number(visibleColumns[0]?.id ?? 0);
    store.set({
      info,
      error: null,
      objectError: null,
      selectedName,
      columnOffset,
      page: { ...page, columns, visibleColumns, offset },
      hasRestarted: before !== null && !continued,
      isOutdated: false,
    });
    place.write({ selectedName, columnOffset });
  }

  function showFailure(selectedName: string, reason: unknown, info = store.getState().info): void {
    const code = describe(reason);
    if (FAILURES_OF_THE_FILE.includes(code)) {
      showError(code);
      return;
    }
    const isOther = selectedName !== store.getState().selectedName;
    const objectError = code;
    store.set({
      info,
      error: null,
      objectError,
      selectedName,
      ...(isOther && { columnOffset: 0 }),
      page: null,
    });
  }

  function showError(error: string): void {
    store.set({ info: null, page: null, error });
  }

  /** Soon, since most programs write several times in a row, and seldom beside one that never stops. */
  function scheduleReload(): void {
    const untilNext = lastLoadAt + BETWEEN_RELOADS_MS - performance.now();
    reloadTimer ??= setTimeout(reloadUnasked, Math.max(QUIET_MS, untilNext));
  }

  function reloadUnasked(): void {
    reloadTimer = null;
    const { isBusy, objectError, page } = store.getState();
    if (isBusy) scheduleReload();
    else if (page && page.offset > 0) store.set({ isOutdated: true }); // whoever has read on keeps the place
    else if (objectError !== 'timeout') void load(false); // an endless view would keep a processor busy for good
  }

  return Object.freeze({
    getState: store.getState,
    subscribe: store.subscribe,
    reload: () => void load(true),
    noteChange: scheduleReload,
    read: (objectName: string, columnOffset: number) => void readNext(objectName, columnOffset, null),
    readOn() {
      const { selectedName, columnOffset, page } = store.getState();
      if (selectedName !== null && page) void readNext(selectedName, columnOffset, page);
    },
    showError,
    close: leave,
  });
}

function describe(error: unknown): string {
  return codeOf(error) ?? 'host-failed';
}

function findReadable({ objects }: DatabaseInfo, name: string | null): DatabaseObject | undefined {
  return objects.find((object) => object.readable && object.name === name);
}

/** Tables before views: what a view is made from may be gone, or endless. */
function listReadable({ objects }: DatabaseInfo): readonly DatabaseObject[] {
  const isView = ({ kind }: DatabaseObject): boolean => kind.toLowerCase() === 'view';
  return objects
    .filter(({ readable }) => readable)
    .toSorted((one, other) => Number(isView(one)) - Number(isView(other)));
}
