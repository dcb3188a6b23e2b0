/*
 * Runs the real service on real files in a test folder, with a function in place of the server.
 * The tests follow consent, the making of events, their delivery and their removal through
 * snapshots, the files left in the folder and what the send function was given. Time is faked just
 * as far as a test needs it, so that file work goes on as usual.
 */
import { readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { codedError } from '#shared/coded-error.ts';
import type { DesktopTelemetryEvent } from './telemetry-event.ts';
import { TELEMETRY_REFUSED, type SendTelemetry } from './telemetry-http-transport.ts';
import { createDesktopTelemetryService } from './telemetry-service.ts';
import { createTelemetryStores } from './telemetry-stores.ts';

// Fake clocks and spies would otherwise leak into the next test.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * Calling this again with the same folder acts as a restart: the new service shares no memory with
 * the old one and learns what it knows from the files.
 */
const start = (folder: string, send: SendTelemetry, stores = createTelemetryStores(folder)) =>
  createDesktopTelemetryService({
    buildInfo: { channel: 'stable', version: '1.4.2' },
    isPackaged: true,
    system: { platform: 'linux', architecture: 'x64', osMajor: '6' },
    stores,
    send,
    // The tests ask for snapshots instead of listening.
    onChange: () => {},
  });

test('nothing is stored or sent before the user allows it; then one event a day, followed for 100 days', async () => {
  // The clock stands two minutes before a new UTC day and month. With timers left real, a delivery
  // planned for "now" still runs by itself.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-31T23:58Z') });
  const folder = makeTestFolder();
  const sent: DesktopTelemetryEvent[] = [];
  const service = start(folder, async (events) => void sent.push(...events));
  await service.noteForegroundActivity();
  expect(await service.getSnapshot()).toMatchObject({ noticeRequired: true, effectiveLevel: 'off' });
  expect(readdirSync(folder)).toEqual([]);

  expect(await service.setLevel('basic')).toMatchObject({ noticeRequired: false, enabled: true });
  // The second and third times after the first lie on one UTC day, so together they add a single
  // event.
  for (const time of [
    '2026-03-31T23:59Z',
    '2026-04-01T00:01Z',
    '2026-04-01T20:00Z',
    '2026-07-08',
    '2026-07-09',
  ]) {
    vi.setSystemTime(new Date(time));
    await service.noteForegroundActivity();
    // The queue must be empty before the clock jumps from April to July, or the waiting event
    // would be dropped as too old instead of sent.
    await vi.waitUntil(async () => (await service.getSnapshot()).queuedEventCount === 0);
  }
  // Counted from 2026-03-31, 2026-07-08 is 99 days later and still carries the retention id;
  // 2026-07-09 is 100 days later and does not.
  expect(sent.map((event) => [event.event, event.activity_day, 'retention_id' in event])).toEqual([
    ['desktop_first_run', '2026-03-31', true],
    ['desktop_daily_active', '2026-03-31', true],
    ['desktop_daily_active', '2026-04-01', true],
    ['desktop_daily_active', '2026-07-08', true],
    ['desktop_daily_active', '2026-07-09', false],
  ]);
  expect(new Set(sent.map((event) => event.anonymous_id)).size).toBe(3); // one for each month
});

test('a no stops the delivery that runs, and holds whatever becomes of the files', async () => {
  const folder = makeTestFolder();
  const send = vi.fn<SendTelemetry>(() => new Promise(() => {})); // the server is silent
  const service = start(folder, send);
  await service.setLevel('basic');
  await service.noteForegroundActivity();
  await vi.waitFor(() => expect(send).toHaveBeenCalledOnce());

  expect(await service.setLevel('off')).toMatchObject({ level: 'off', queuedEventCount: 0 });
  expect(send.mock.lastCall![1].aborted).toBe(true);
  // The queue and identity files are gone. The lifecycle file stays, rewritten as baseline, so
  // that a later yes makes no first-run event.
  expect(readdirSync(folder)).toEqual(['lifecycle-v1.json', 'preferences-v1.json']);
  // Null leaves the good file in place; the others stand for a record that was cut off or has
  // another version. A file that exists but can't be used must read as a no.
  for (const file of [null, '{"version": 1, "level": "ba', '', '{"version": 2, "level": "basic"}']) {
    if (file !== null) writeFileSync(path.join(folder, 'preferences-v1.json'), file);
    const later = start(folder, send);
    await later.noteForegroundActivity();
    expect(await later.getSnapshot()).toMatchObject({ level: 'off', noticeRequired: false });
  }
  // The later services have added neither a queue nor a secret.
  expect(readdirSync(folder)).toHaveLength(2);
});

test('a no that can’t be stored takes back the yes of before: the next start asks again', async () => {
  const folder = makeTestFolder();
  const stores = createTelemetryStores(folder);
  const write = vi.fn(stores.preference.write);
  const service = start(folder, async () => {}, { ...stores, preference: { ...stores.preference, write } });
  await service.setLevel('basic');
  // The yes has already gone through to the disk; this makes the write of the "off" fail.
  write.mockRejectedValueOnce(new Error('ENOSPC: no space left on device, write'));
  await expect(service.setLevel('off')).rejects.toThrow('ENOSPC');
  expect(await service.getSnapshot()).toMatchObject({ enabled: false });
  // New stores read what is really on the disk: the preference file was removed, which means "not
  // asked".
  expect(await start(folder, async () => {}).getSnapshot()).toMatchObject({ noticeRequired: true });
});

test('events wait for a server that is away, and go when it never wants them', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  // With 0.5 the random spread is 0.8 + 0.4 × 0.5 = 1, so the first pause is 60 seconds.
  vi.spyOn(Math, 'random').mockReturnValue(0.5);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const send = vi
    .fn<SendTelemetry>()
    .mockRejectedValueOnce(new Error('away'))
    .mockRejectedValueOnce(codedError(TELEMETRY_REFUSED, 'never'));
  const service = start(makeTestFolder(), send);
  await service.setLevel('basic');
  await service.noteForegroundActivity();
  // Fires the timer that was planned with no delay.
  await vi.advanceTimersByTimeAsync(0);
  await vi.waitFor(() => expect(send).toHaveBeenCalledOnce());
  await service.noteForegroundActivity(); // does not bring the next attempt forward
  // 50 seconds fall short of the pause; the 10 seconds further down complete it.
  await vi.advanceTimersByTimeAsync(50_000);
  expect(send).toHaveBeenCalledOnce();
  expect(await service.getSnapshot()).toMatchObject({ queuedEventCount: 2 });
  await vi.advanceTimersByTimeAsync(10_000);
  await vi.waitUntil(async () => (await service.getSnapshot()).queuedEventCount === 0);
  // The refusal has emptied the queue although nothing was taken, and no third attempt follows.
  expect(send).toHaveBeenCalledTimes(2);
});
