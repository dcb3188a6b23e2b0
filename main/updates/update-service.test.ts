/*
 * Drives the update service through its states with mocked dependencies. By default `setUp` offers
 * 1.5.0 to an installed 1.4.2 of the stable channel, and a test replaces the mock whose outcome it
 * is about. None of them calls `start`, so each look at the feed is asked for explicitly.
 */
import { expect, test, vi } from 'vitest';
import type { PublishedRelease } from '#shared/updates/published-release.ts';
import type { UpdateState } from '#shared/updates/update-state.ts';
import { createUpdateService } from './update-service.ts';

type Dependencies = Parameters<typeof createUpdateService>[0];

const terminal = { id: 'terminal', label: '1 terminal', detail: null };

function setUp({ offers = '1.5.0', automatic = true }: { offers?: string | null; automatic?: boolean } = {}) {
  const told: UpdateState['status'][] = [];
  // The version and the size are filled in, hence the cast; name and build time stay undefined in
  // the update info.
  const release = { version: offers, artifact: { bytes: 100 } } as PublishedRelease;
  const mocks = {
    findRelease: vi.fn<Dependencies['findRelease']>(async () => (offers === null ? null : release)),
    prepare: vi.fn<Dependencies['prepare']>(async () => {}),
    persist: vi.fn<Dependencies['persistAutomaticallyDownloadUpdates']>(async () => {}),
    listRestartBlockers: vi.fn<Dependencies['listRestartBlockers']>(() => []),
    confirmRestartWithBlockers: vi.fn<Dependencies['confirmRestartWithBlockers']>(async () => false),
    restart: vi.fn(),
  };
  const service = createUpdateService({
    ...mocks,
    buildInfo: { channel: 'stable', version: '1.4.2' },
    disabled: null,
    automaticallyDownloadUpdates: automatic,
    persistAutomaticallyDownloadUpdates: mocks.persist,
    // Progress and preferences are published with an unchanged status, so repeats are dropped and
    // `told` lists transitions.
    onChanged({ status }) {
      if (told.at(-1) !== status) told.push(status);
    },
    log() {},
  });
  return { ...mocks, told, service };
}

test('a new version is found, loaded and used', async () => {
  const { service, told, restart, findRelease } = setUp();
  // The second call finds a step under way and waits for it, so one request to the feed answers
  // both.
  const [first, second] = await Promise.all([service.checkForUpdates(), service.checkForUpdates()]);
  expect(first).toMatchObject({ status: 'downloaded', availableVersion: '1.5.0' });
  expect([second, findRelease.mock.calls.length]).toEqual([first, 1]);
  await service.updateNow();
  expect(told).toEqual(['checking', 'available', 'downloading', 'downloaded', 'installing']);
  expect(restart).toHaveBeenCalledOnce();

  // The restart was already asked for; staying must bring back the prepared version without
  // another download.
  service.stay(); // a window could not save its text
  expect(service.getState()).toMatchObject({ status: 'downloaded', availableVersion: '1.5.0' });
});

// Against 1.4.2, an equal or older version ends as not available, while a prerelease on the stable
// channel or an unreadable version is an invalid feed. The service asks for `available` in these
// cases too; the check inside its `publish` turns that down. With null there is no release at all.
test.each([
  ['1.4.2', { status: 'not-available', error: null }],
  ['1.4.1', { status: 'not-available', error: null }],
  [null, { status: 'not-available', error: null }],
  ['1.5.0-beta.1', { status: 'error', code: 'UPDATE_FEED_INVALID' }],
  ['undefined', { status: 'error', code: 'UPDATE_FEED_INVALID' }],
])('of the version %j nothing is loaded', async (offers, state) => {
  const { service, told, prepare } = setUp({ offers });
  expect(await service.updateNow()).toMatchObject({ ...state, availableVersion: null });
  expect(told).not.toContain('available');
  expect(prepare).not.toHaveBeenCalled();
});

test('whoever wants to be asked decides about the download, and can leave it to the application again', async () => {
  const loading = Promise.withResolvers<void>();
  const { service, persist, prepare } = setUp({ automatic: false });
  // The download stays open until the test resolves this promise.
  prepare.mockReturnValue(loading.promise);
  // From idle, one call goes no further than the check when automatic downloads are off.
  expect(await service.updateNow()).toMatchObject({ status: 'available' });
  // The choice is saved before the state changes, so a failed write must leave the old value in
  // place.
  persist.mockRejectedValueOnce(new Error('The disk is full.'));
  await expect(service.setAutomaticallyDownloadUpdates(true)).rejects.toThrow('full');
  expect(service.getState().automaticallyDownloadUpdates).toBe(false);
  // The choice is made before the download has ended.
  expect(await service.setAutomaticallyDownloadUpdates(true)).toMatchObject({ status: 'downloading' });
  loading.resolve();
  // This joins the running download and answers with its outcome instead of looking at the feed
  // again.
  expect(await service.checkForUpdates()).toMatchObject({ status: 'downloaded' });
});

test('a restart that would end something asks each time', async () => {
  const { service, listRestartBlockers, confirmRestartWithBlockers, restart } = setUp();
  listRestartBlockers.mockReturnValue([terminal]);
  // The first call checks and downloads; the second one tries to install and meets the terminal.
  await service.updateNow();
  expect(await service.updateNow()).toMatchObject({ status: 'blocked', blockers: [terminal] });
  expect(restart).not.toHaveBeenCalled();
  // The mock has declined until now. A blocked state can be installed from, so the next call asks
  // once more.
  confirmRestartWithBlockers.mockResolvedValue(true);
  expect(await service.updateNow()).toMatchObject({ status: 'installing', blockers: [] });
  expect(restart).toHaveBeenCalledOnce();
});

test('a quit ends the download, and the next look begins anew when the application stays', async () => {
  const { service, prepare } = setUp();
  // Just the first download hangs until its signal aborts; the next one falls back to the mock
  // that succeeds.
  prepare.mockImplementationOnce(async (_, { signal }) => {
    await new Promise((_resolve, reject) => signal.addEventListener('abort', reject));
  });
  const checked = service.checkForUpdates();
  // The abort has to meet the download, whose listener exists once `prepare` has been called.
  await vi.waitFor(() => expect(prepare).toHaveBeenCalled());
  await service.dispose();
  // An aborted step counts as ended on purpose: it leads back to idle and not to an error.
  expect(await checked).toMatchObject({ status: 'idle', error: null });
  service.stay();
  expect(await service.checkForUpdates()).toMatchObject({ status: 'downloaded' });
  // Clears the timer that `stay` has set.
  await service.dispose();
});

test('a failure is told, and the next try can end well', async () => {
  const { service, prepare } = setUp();
  prepare.mockRejectedValueOnce(new Error('ENOSPC: no space left on device, write'));
  expect(await service.checkForUpdates()).toMatchObject({
    status: 'error',
    error: expect.stringContaining('ENOSPC'),
  });
  // A state of `error` is open for a new look, so this checks again and, with automatic downloads
  // on, also loads.
  expect(await service.updateNow()).toMatchObject({ status: 'downloaded', error: null });
});
