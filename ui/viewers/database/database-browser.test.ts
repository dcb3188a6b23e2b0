/*
 * Runs the browser and the real preview reader against a fake port whose objects, failures and
 * remembered place the tests can change at any moment. Fake timers stand in for the expiry of an
 * opening and for the pauses between reloads. Each test acts on the browser, lets pending work
 * settle and then compares a short summary of the state. The counts of openings show how often the
 * file was opened and whether it was let go.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { databaseError, type DatabaseFailureCode } from '#shared/previews/databases/database-contract.ts';
import type {
  DatabaseInfo,
  DatabasePage,
  DatabasePageRequest,
} from '#shared/previews/databases/database-records.ts';
import type { DatabasePreviewPort } from '../../core/preview-services.ts';
import { createDatabaseBrowser, type DatabasePlace } from './database-browser.ts';
import { createDatabasePreviewReader } from './database-preview-reader.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

let documents = 0;

interface TestObject {
  readonly kind?: string;
  readonly columns?: number;
  readonly rows?: number;
  readonly failure?: DatabaseFailureCode;
}

/** A file that is read as the main process would, 50 rows at a time, and let go a minute after the last answer. */
function open(objects: Record<string, TestObject>, place: DatabasePlace | null = null) {
  // Shared by all openings of this file: openings only grows, while open falls again with each
  // close. Changing objects or failure affects the next answer.
  const file = { objects, openings: 0, open: 0, failure: null as DatabaseFailureCode | null, place };
  const port: DatabasePreviewPort = {
    async open() {
      file.openings += 1;
      file.open += 1;
      const snapshotEpoch = `opening ${file.openings}`;
      const names = Object.keys(file.objects);
      // Belongs to one opening. A read without a cursor starts at the first row of the object;
      // with one, it goes on from here, whatever the cursor says.
      let next = { name: '', from: 0 };
      const answer = { snapshotEpoch, expiresAt: Date.now() + 60_000 };
      const info = {
        ...answer,
        pageColumns: 24,
        objects: names.map((name, id) => ({
          id: `${id}`,
          name,
          kind: 'table',
          readable: true,
          ...file.objects[name],
        })),
      };
      return {
        ready: file.failure
          ? Promise.reject(databaseError(file.failure))
          : Promise.resolve(info as unknown as DatabaseInfo),
        async readPage({ objectId, columnOffset = 0, cursor }: DatabasePageRequest): Promise<DatabasePage> {
          if (!cursor) next = { name: names[Number(objectId)]!, from: 0 };
          const { rows = 120, columns = 2, failure } = file.objects[next.name]!;
          if (failure) throw databaseError(failure);
          const all = Array.from({ length: columns }, (_, id) => ({
            id: `${id}`,
            name: `c${id}`,
            type: '',
            primaryKey: false,
          }));
          // The usual 120 rows come as 50, 50 and 20, and the short page ends the reading with a
          // null cursor.
          const count = Math.min(50, rows - next.from);
          next = { ...next, from: next.from + count };
          return {
            ...answer,
            expiresAt: Date.now() + 60_000,
            ...(!cursor && { columns: all, visibleColumns: all.slice(columnOffset, columnOffset + 24) }),
            rows: Array.from({ length: count }, () => []),
            hasMore: count === 50,
            cursor: count === 50 ? `to ${next.from}` : null,
          };
        },
        async close() {
          file.open -= 1;
        },
      };
    },
  };
  // Each call gets a new name, so two openings in a test have only the place in common that is
  // passed on.
  const owner = { scope: 'test', instance: `${(documents += 1)}.db`, generation: 1, runtimeGeneration: 1 };
  const browser = createDatabaseBrowser({
    createController: () => new AbortController(),
    createReader: (signal) => createDatabasePreviewReader(port, owner.instance, owner, signal),
    place: { read: () => file.place, write: (written) => void (file.place = written) },
  });
  browser.reload();
  const settle = () => vi.advanceTimersByTimeAsync(0);
  // Gives the name, then an error code or the range of rows, then the column offset if it isn't 0.
  // A page with offset 50 and 50 rows reads as 51–100.
  function look() {
    const { selectedName, page, error, objectError, isBusy, columnOffset } = browser.getState();
    expect(isBusy).toBe(false);
    const shown = page && `${page.offset + 1}–${page.offset + page.rows.length}`;
    return [selectedName, error ?? objectError ?? shown, ...(columnOffset > 0 ? [columnOffset] : [])];
  }
  return { file, browser, settle, look };
}

test('the first table that can be read is shown, and a broken view leaves the others as they are', async () => {
  const { file, browser, settle, look } = open({
    lost: { kind: 'VIEW', failure: 'host-failed' },
    broken: { failure: 'corrupt' },
    plants: {},
  });
  await settle();
  // Tables are tried before views, so the order is broken, plants, lost. The first fails with an
  // error of its own, and the second is shown.
  expect(look()).toEqual(['plants', '1–50']);
  browser.read('lost', 0);
  await settle();
  expect(look()).toEqual(['lost', 'host-failed']);
  expect(browser.getState().info?.objects).toHaveLength(3);
  browser.read('plants', 0);
  await settle();
  expect(look()).toEqual(['plants', '1–50']);
  browser.close();
  await settle();
  expect(file.open).toBe(0);
});

test('rows go on as long as the file is open, and begin again after that', async () => {
  const { file, browser, settle, look } = open({ plants: {} });
  await settle();
  for (const rows of ['51–100', '101–120']) {
    browser.readOn();
    await settle();
    expect(look()).toEqual(['plants', rows]);
    // Only a first page brings columns, so later ones must take them over from the page before.
    expect(browser.getState().page?.columns).toHaveLength(2);
  }
  browser.read('plants', 0);
  await vi.advanceTimersByTimeAsync(61_000);
  // The opening has expired a minute after its last answer, and nothing has opened the file again
  // by itself.
  expect([file.openings, file.open]).toEqual([1, 0]);
  browser.readOn();
  await settle();
  expect(look()).toEqual(['plants', '1–50']);
  expect(browser.getState().hasRestarted).toBe(true);
});

test('whoever comes back sees the same object and columns, as far as they are still there', async () => {
  const objects = { plants: {}, wide: { columns: 30 } };
  const { file, browser, settle, look } = open(objects);
  await settle();
  browser.read('wide', 24);
  await settle();
  expect(look()).toEqual(['wide', '1–50', 24]);
  const again = open(objects, file.place);
  await again.settle();
  expect(again.look()).toEqual(['wide', '1–50', 24]);
  // Offset 24 is past the 20 columns that are left, so the first read is kept, with offset 0.
  const narrower = open({ plants: {}, wide: { columns: 20 } }, file.place);
  await narrower.settle();
  expect(narrower.look()).toEqual(['wide', '1–50']);
});

test('a file that changes all the time stays on the screen, and whoever has read on keeps the place', async () => {
  const { file, browser, settle, look } = open({ plants: {} });
  await settle();
  file.objects = { plants: { rows: 7 } };
  // A waiting timer isn't put off by further changes, so reloads come at about 3, 6 and 9 seconds:
  // four openings in all.
  for (let changes = 0; changes < 100; changes += 1) {
    browser.noteChange();
    await vi.advanceTimersByTimeAsync(100);
    expect(browser.getState().page).not.toBeNull();
  }
  expect(look()).toEqual(['plants', '1–7']);
  expect(file.openings).toBeLessThan(6);

  file.failure = 'recovery-required';
  browser.noteChange();
  // The reload at 12 seconds fails, but a first passing failure leaves the rows and tries once
  // more. The second, at 15 seconds, shows the error.
  await vi.advanceTimersByTimeAsync(3_000);
  expect(look()).toEqual(['plants', '1–7']);
  await vi.advanceTimersByTimeAsync(3_000);
  expect(look()).toEqual(['plants', 'recovery-required']);
  file.failure = null;
  file.objects = { plants: {} };
  browser.noteChange();
  await vi.advanceTimersByTimeAsync(3_000);
  // This reload is due while the second page is shown. Its offset of 50 means that the rows stay
  // and are only marked as outdated.
  browser.noteChange();
  browser.readOn();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(look()).toEqual(['plants', '51–100']);
  expect(browser.getState().isOutdated).toBe(true);
});
