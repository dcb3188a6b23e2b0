/*
 * Takes an installed application from looking for a release to restarting into it, as a state
 * machine. Checks, downloads and installs run as steps through `alone`, one at a time, and change
 * the frozen state through `publish`, which reports it to `onChanged`. `check` keeps the release
 * that `download` hands to `prepare`, and `install` needs a downloaded one. A timer repeats the
 * look in the background; `dispose` ends the timer and the running step, and `stay` resumes when
 * the application did not quit after all.
 */
import { failureOf, type Failure } from '#shared/coded-error.ts';
import type { DesktopBuildInfo } from '#shared/desktop/desktop-build-identity.ts';
import type { PublishedRelease } from '#shared/updates/published-release.ts';
import {
  enforceMonotonicUpdateState,
  type UpdateBlocker,
  type UpdateInfo,
  type UpdateState,
} from '#shared/updates/update-state.ts';

/** Keeps an installed application current. Every operation answers with the state that it leads to. */
export interface UpdateService {
  /**
   * The object is frozen and gets replaced at each change, so a caller keeps a snapshot.
   */
  getState(): UpdateState;
  /** Also downloads what it finds, unless the user wants to be asked first. */
  checkForUpdates(): Promise<UpdateState>;
  /**
   * Loads even when automatic downloads are off, and checks first if nothing has been found yet.
   */
  downloadUpdate(): Promise<UpdateState>;
  /** The next step towards a new version, whatever that is. */
  updateNow(): Promise<UpdateState>;
  /**
   * Does nothing unless a version is downloaded or blocked; asks first if the restart would end
   * something.
   */
  installDownloadedUpdate(): Promise<UpdateState>;
  /**
   * Answers before a download that it sets off has ended. Rejects when the value is no boolean or
   * can't be saved.
   */
  setAutomaticallyDownloadUpdates(enabled: unknown): Promise<UpdateState>;
  /** Looks for updates from time to time. */
  start(): void;
  /** Completes when nothing is under way any more. */
  dispose(): Promise<void>;
  /** The application was to start again, but a window has stayed open. */
  stay(): void;
}

interface UpdateDependencies {
  readonly buildInfo: Pick<DesktopBuildInfo, 'channel' | 'version'>;
  /** Why there are no updates. */
  readonly disabled: Failure | null;
  readonly automaticallyDownloadUpdates: boolean;
  persistAutomaticallyDownloadUpdates(enabled: boolean): Promise<void>;
  /** The latest release of the channel; null for one that does not run here. */
  findRelease(signal: AbortSignal): Promise<PublishedRelease | null>;
  /**
   * `share` is a fraction from 0 to 1; the service derives the percentage and the bytes from it.
   */
  prepare(
    release: PublishedRelease,
    progress: { signal: AbortSignal; onProgress: (share: number) => void },
  ): Promise<void>;
  listRestartBlockers(): readonly UpdateBlocker[];
  confirmRestartWithBlockers(version: string, blockers: readonly UpdateBlocker[]): Promise<boolean>;
  restart(): void;
  onChanged(state: UpdateState): void;
  log(line: string): void;
}

const BACKGROUND_UPDATE_INITIAL_DELAY_MS = 15_000;
const BACKGROUND_UPDATE_INTERVAL_MS = 6 * 60 * 60 * 1000;
const PROGRESS_INTERVAL_MS = 250;

const NO_CANDIDATE = { availableVersion: null, updateInfo: null, progress: null, blockers: [] } as const;
const NO_FAILURE = { error: null, code: null } as const;

export function createUpdateService(dependencies: UpdateDependencies): UpdateService {
  const { disabled, log } = dependencies;
  const { channel, version: currentVersion } = dependencies.buildInfo;
  let state: UpdateState = Object.freeze({
    ...NO_CANDIDATE,
    status: disabled ? 'disabled' : 'idle',
    currentVersion,
    channel,
    error: null,
    reason: disabled?.message ?? null,
    code: disabled?.code ?? null,
    lastCheckedAt: null,
    updatedAt: new Date().toISOString(),
    automaticallyDownloadUpdates: dependencies.automaticallyDownloadUpdates,
  });
  let release: PublishedRelease | null = null;
  // A step's failure is caught before `ended` settles, so those who wait for it get the state and
  // not the error.
  let running: { readonly ended: Promise<unknown>; readonly canceller: AbortController } | null = null;
  let timer: NodeJS.Timeout | undefined;

  /** For somebody who asks for updates, or for the next look at the feed. */
  const isWaiting = () => ['idle', 'not-available', 'error'].includes(state.status);

  function publish(change: Partial<UpdateState>): void {
    const wanted = { ...state, ...change, updatedAt: new Date().toISOString() };
    // The result may differ from what was wanted: with 1.4.2 installed, `available` for 1.4.1
    // comes out as `not-available`. Later steps therefore read `state.status` and don't assume
    // that their change was accepted.
    state = Object.freeze(enforceMonotonicUpdateState(wanted));
    if (state.status !== wanted.status) {
      log(
        `Suppressed unsafe ${wanted.status} state for ${wanted.availableVersion} from ${currentVersion} on ${channel}.`,
      );
    }
    dependencies.onChanged(state);
  }

  // The release found is not cleared here. `error` counts as waiting, so the next request begins
  // with a check, which clears it.
  function publishFailure(error: unknown): void {
    const { message, code = null } = failureOf(error);
    log(`Failed: ${message}`);
    publish({ status: 'error', error: message || 'Unknown update error.', code, progress: null });
  }

  /** One step at a time: whoever asks meanwhile waits for that one, and hears what has become of it. */
  async function alone(step: (signal: AbortSignal) => Promise<void>): Promise<UpdateState> {
    if (disabled) return state;
    // The second request's own step is dropped: an install asked for during a check just answers
    // with what the check led to.
    if (running) {
      await running.ended;
      return state;
    }
    const canceller = new AbortController();
    const { signal } = canceller;
    // Once the signal has aborted, whatever the step throws is taken for the result of that, and
    // the candidate is dropped.
    const ended = step(signal).catch((error: unknown) => {
      if (signal.aborted) publish({ ...NO_CANDIDATE, ...NO_FAILURE, status: 'idle' });
      else publishFailure(error);
    });
    // No await lies between the test of `running` and this line, so two calls in a row can't both
    // start a step.
    running = { ended, canceller };
    await ended;
    running = null;
    return state;
  }

  async function check(signal: AbortSignal): Promise<void> {
    publish({ ...NO_CANDIDATE, ...NO_FAILURE, status: 'checking' });
    release = await dependencies.findRelease(signal);
    publish(
      release
        ? { status: 'available', availableVersion: release.version, updateInfo: describe(release) }
        : { status: 'not-available', lastCheckedAt: new Date().toISOString() },
    );
    // If `publish` has turned the release down, the status is not `available` and `download`
    // returns at once.
    await downloadByItself(signal);
  }

  async function downloadByItself(signal: AbortSignal): Promise<void> {
    if (state.automaticallyDownloadUpdates) await download(signal);
  }

  async function download(signal: AbortSignal): Promise<void> {
    if (state.status !== 'available' || !release) return;
    const total = release.artifact.bytes;
    const started = performance.now();
    // Lets the first report through, whenever it comes.
    let told = -Infinity;
    const tell = (share: number) => {
      const now = performance.now();
      // Passes on at most four reports a second. A dropped one does no harm, because the end is
      // published separately.
      if (now - told < PROGRESS_INTERVAL_MS) return;
      told = now;
      const transferred = Math.round(share * total);
      // Half of 100 bytes after 2000 ms gives 50 * 1000 / 2000 = 25 bytes per second, an average
      // since the start. The lower bound of 1 ms avoids a division by zero.
      const bytesPerSecond = Math.round((transferred * 1000) / Math.max(1, now - started));
      publish({ progress: { percent: share * 100, bytesPerSecond, transferred, total } });
    };
    const nothing = { percent: 0, bytesPerSecond: 0, transferred: 0, total };
    publish({ ...NO_FAILURE, status: 'downloading', progress: nothing });
    // When this rejects, the lines below are skipped and `alone` publishes the error, or idle
    // after an abort.
    await dependencies.prepare(release, { signal, onProgress: tell });
    publish({ status: 'downloaded', progress: null });
    log(`Prepared ${release.version}.`);
  }

  async function install(): Promise<void> {
    // `blocked` is admitted too, so that a declined restart can be asked for again.
    if (state.status !== 'downloaded' && state.status !== 'blocked') return;
    const blockers = dependencies.listRestartBlockers();
    if (blockers.length > 0) {
      // Published before the question, since `dispose` recognizes an open question by this status;
      // it also remains when the answer is no.
      publish({ status: 'blocked', blockers });
      if (!(await dependencies.confirmRestartWithBlockers(state.availableVersion!, blockers))) return;
    }
    // This has to precede the restart: `stay` tells by `installing` that a restart was called off.
    publish({ status: 'installing', blockers: [] });
    dependencies.restart();
  }

  // A downloaded or blocked version falls through both branches, so asking again does not replace
  // what is prepared.
  async function checkUnlessReady(signal: AbortSignal): Promise<void> {
    if (state.status === 'available') await downloadByItself(signal);
    else if (isWaiting()) await check(signal);
  }

  function checkLater(delay: number): void {
    // Each timer fires once and the next is set after the look, so looks don't pile up. Without
    // `unref` the timer would keep the process alive.
    if (!disabled) timer = setTimeout(() => void checkAndGoOn(), delay).unref();
  }

  async function checkAndGoOn(): Promise<void> {
    if (isWaiting()) await alone(check);
    // A timer that has fired still leaves its handle here; the variable is empty if `dispose` ran
    // during the look, and then no further one is planned.
    if (timer) checkLater(BACKGROUND_UPDATE_INTERVAL_MS);
  }

  return Object.freeze({
    getState: () => state,
    checkForUpdates: () => alone(checkUnlessReady),
    downloadUpdate: () =>
      alone(async (signal) => {
        if (isWaiting()) await check(signal);
        await download(signal);
      }),
    // One call does one stage: from idle it checks, and loads if that is automatic; from
    // `available` it downloads; from `downloaded` or `blocked` it installs.
    updateNow: () =>
      alone(async (signal) => {
        if (isWaiting()) await check(signal);
        else if (state.status === 'available') await download(signal);
        else await install();
      }),
    installDownloadedUpdate: () => alone(install),
    async setAutomaticallyDownloadUpdates(enabled: unknown) {
      if (disabled) return state;
      if (typeof enabled !== 'boolean') {
        throw new TypeError('Automatic update download preference must be a boolean.');
      }
      if (enabled !== state.automaticallyDownloadUpdates) {
        // Saved before it is published, so a failed write rejects and leaves the state as it was.
        await dependencies.persistAutomaticallyDownloadUpdates(enabled);
        publish({ automaticallyDownloadUpdates: enabled });
      }
      void alone(downloadByItself); // it takes minutes, and the choice is made
      return state;
    },
    start: () => checkLater(BACKGROUND_UPDATE_INITIAL_DELAY_MS),
    async dispose() {
      clearTimeout(timer);
      timer = undefined;
      if (state.status === 'blocked') return; // the question is still open, and nobody will answer it
      // An install step that has just called `restart` pays no heed to the signal and ends
      // normally, so `installing` is kept for `stay`.
      running?.canceller.abort();
      await running?.ended;
    },
    stay() {
      if (state.status === 'installing') publish({ status: 'downloaded' });
      // `dispose` has cleared the timer; if it did not run, the one that exists goes on and no
      // second is added.
      if (!timer) checkLater(BACKGROUND_UPDATE_INTERVAL_MS);
    },
  });
}

function describe({ version, name, builtAt }: PublishedRelease): UpdateInfo {
  return { version, releaseName: name, releaseDate: builtAt, releaseNotes: null };
}
