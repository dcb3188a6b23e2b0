/*
 * Decides whether usage events may be made, makes those that are due, and delivers them in batches
 * with growing pauses after failures. Three records are loaded once, kept in memory and changed
 * one step at a time through a queue, while sending runs outside that queue so that a slow server
 * holds up no change. Activity leads to due events, then to a planned delivery, which plans its
 * successor itself. A single AbortController stands for the delivery that waits or runs, and
 * aborting it is how a no or a new identity stops it. What callers see is a snapshot computed from
 * the records each time.
 */
import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { codeOf } from '#shared/coded-error.ts';
import { describeError } from '#shared/describe-error.ts';
import type { DesktopBuildInfo } from '#shared/desktop/desktop-build-identity.ts';
import {
  DESKTOP_TELEMETRY_NOTICE_VERSION,
  DESKTOP_TELEMETRY_SCHEMA_VERSION,
  isDesktopTelemetryLevel,
  type TelemetryIneligibility,
  type TelemetrySnapshot,
} from '#shared/telemetry/telemetry-contract.ts';
import { createKeyedQueue } from '#shared/keyed-queue.ts';
import {
  createDesktopDailyActiveEvent,
  createDesktopFirstRunEvent,
  type DesktopTelemetryEvent,
  type TelemetryEventValues,
} from './telemetry-event.ts';
import { TELEMETRY_REFUSED, type SendTelemetry } from './telemetry-http-transport.ts';
import {
  BASELINE_LIFECYCLE,
  EMPTY_QUEUE,
  FRESH_LIFECYCLE,
  MAX_QUEUED_EVENTS,
  type TelemetryLifecycle,
  type TelemetryPreference,
  type TelemetryQueue,
  type TelemetryStores,
} from './telemetry-stores.ts';

export interface DesktopTelemetryService {
  getSnapshot(): Promise<TelemetrySnapshot>;
  /** "basic" is the user's consent; "off" stops what is being sent, and forgets all that was made. */
  setLevel(level: unknown): Promise<TelemetrySnapshot>;
  /** What is sent from now on can't be joined with anything before. */
  resetIdentity(): Promise<TelemetrySnapshot>;
  /** The user is here: makes the events that are due, if any, and has them sent. */
  noteForegroundActivity(): Promise<void>;
}

interface TelemetryServiceSetup {
  readonly buildInfo: Pick<DesktopBuildInfo, 'channel' | 'version'>;
  readonly isPackaged: boolean;
  readonly system: Pick<TelemetryEventValues, 'architecture' | 'osMajor' | 'platform'>;
  readonly stores: TelemetryStores;
  /** Null where there is nobody to send to. */
  readonly send: SendTelemetry | null;
  /**
   * Called from within a queued change, also when a delivery has removed events and the count has
   * changed.
   */
  readonly onChange: (state: TelemetrySnapshot) => void;
}

/** As they are on the disk. */
interface Records {
  /**
   * Whole values are put in place of the old ones; the values themselves are read-only.
   */
  preference: TelemetryPreference;
  lifecycle: TelemetryLifecycle;
  queue: TelemetryQueue;
}

/**
 * A full queue of 32 events goes out in two batches.
 */
const MAX_BATCH_SIZE = 16;
const DAY_MS = 24 * 60 * 60_000;
/**
 * Today is one of the seven, so six earlier days are kept.
 */
const QUEUE_RETENTION_DAYS = 7;
/** For how long after its first day an installation can be followed. */
const RETENTION_MEASUREMENT_DAYS = 100;
const RETRY_BASE_DELAY_MS = 60_000;
/**
 * Pauses double from one minute: 1, 2, 4 and so on to 256. The next would be 512 minutes and is
 * cut to 360.
 */
const RETRY_MAX_DELAY_MS = 6 * 60 * 60_000;

/**
 * Usage data, from the user's consent to its delivery. Until they have answered, and whenever the answer is no, nothing
 * is made, stored or sent.
 */
export function createDesktopTelemetryService(setup: TelemetryServiceSetup): DesktopTelemetryService {
  const { buildInfo, system, stores, send, onChange } = setup;
  const eligibility = resolveTelemetryEligibility(setup);
  // One key for all changes, so that none works on records another is halfway through replacing.
  const changes = createKeyedQueue<'records'>();
  let loading: Promise<Records> | null = null;
  /** The one that waits or runs: there is never another beside it, so activity never shortens a back-off. */
  let delivery: AbortController | null = null;
  // Failed attempts in a row. A batch that is taken or refused sets it back to zero.
  let failures = 0;

  async function load(): Promise<Records> {
    // Calls that arrive during the first read share its promise, and all later ones get the same
    // Records object. A change made by one is therefore seen by those that already hold it.
    loading ??= loadRecords(stores);
    try {
      return await loading;
    } catch (error) {
      loading = null; // the next call tries again
      throw error;
    }
  }

  /** One change after another. The windows are told when it makes a difference. */
  function change(step: (records: Records) => Promise<void>): Promise<TelemetrySnapshot> {
    // Loading happens inside the queued step, so the state before and after belongs to this change
    // alone.
    return changes.run('records', async () => {
      const records = await load();
      const before = describe(records);
      await step(records);
      const state = describe(records);
      if (!isDeepStrictEqual(state, before)) onChange(state);
      return state;
    });
  }

  async function setLevel(level: unknown): Promise<TelemetrySnapshot> {
    if (!isDesktopTelemetryLevel(level)) throw new Error('Unsupported desktop telemetry level.');
    // Done before the change is queued: the sending must stop now, not after the changes that are
    // ahead.
    if (level === 'off') stopDelivery();
    return change(async (records) => {
      const isOff = level === 'off';
      // A yes also records the current notice as seen, without which describe() would still report
      // telemetry as disabled. A no leaves the seen version as it was.
      const preference: TelemetryPreference = {
        version: 1,
        level,
        notice_seen_version: isOff
          ? records.preference.notice_seen_version
          : DESKTOP_TELEMETRY_NOTICE_VERSION,
        updated_at: new Date().toISOString(),
      };
      if (isOff) records.preference = preference; // it holds even if the disk is full
      try {
        await stores.preference.write(preference);
      } catch (error) {
        // The next start must ask again rather than find the yes of before.
        if (isOff) await stores.preference.clear();
        throw error;
      }
      // A yes counts from here on, once it is on the disk. If the write fails, the earlier
      // preference stays in force.
      records.preference = preference;
      if (isOff) await forget(records);
    });
  }

  async function resetIdentity(): Promise<TelemetrySnapshot> {
    // A batch under the old names must not go on while the files are being cleared.
    stopDelivery();
    return change(forget);
  }

  // Runs as a step of change(). Clearing the queue also forgets the last counted day, so a daily
  // event may follow on the same day under a new name. The baseline lifecycle keeps a second
  // first-run event from being made and gives no first day to follow.
  async function forget(records: Records): Promise<void> {
    await stores.queue.clear();
    records.queue = EMPTY_QUEUE;
    await stores.identity.clear();
    await stores.lifecycle.write(BASELINE_LIFECYCLE);
    records.lifecycle = BASELINE_LIFECYCLE;
  }

  async function noteForegroundActivity(): Promise<void> {
    await change(async (records) => {
      // Asked inside the queue, so a choice made just before this call is already in the records.
      if (!describe(records).enabled) return;
      await makeDueEvents(records, new Date());
      // Events left from an earlier start are sent too, even if nothing new was due.
      if (records.queue.events.length > 0) deliverAfter(0);
    });
  }

  async function makeDueEvents(records: Records, now: Date): Promise<void> {
    const { queue, lifecycle } = records;
    const today = utcDayOf(now);
    // Baseline has this flag set, so it never counts as a first run.
    const isFirstRun = !lifecycle.first_run_enqueued;
    const isNewDay = queue.last_enqueued_utc_day !== today;
    if (!isFirstRun && !isNewDay) return;
    // The ids are asked for only once an event is due, because asking creates the secret if there
    // is none. On a first run the lifecycle holds no first day yet, hence the separate condition
    // for the retention id.
    const values = {
      ...system,
      appVersion: buildInfo.version,
      activityDay: today,
      anonymousId: await stores.identity.getMonthlyAnonymousId(now),
      ...((isFirstRun || isMeasured(lifecycle.first_run_utc_day, today)) && {
        retentionId: await stores.identity.getRetentionAnonymousId(),
      }),
    };
    // A first run on a new day gives two events, the first-run event ahead of the daily one.
    const events = [...queue.events];
    if (isFirstRun) events.push(createDesktopFirstRunEvent({ ...values, eventId: randomUUID() }));
    if (isNewDay) events.push(createDesktopDailyActiveEvent({ ...values, eventId: randomUUID() }));
    // The day and its events go to the disk in one record, so a restart can't find the day marked
    // without its event. Beyond 32 events the oldest fall out.
    await saveQueue(records, {
      version: 1,
      last_enqueued_utc_day: today,
      events: events.slice(-MAX_QUEUED_EVENTS),
    });
    if (!isFirstRun) return;
    const begun = { ...FRESH_LIFECYCLE, first_run_utc_day: today, first_run_enqueued: true };
    // Written after the queue: the lifecycle must not claim a first run whose event was not
    // stored.
    await stores.lifecycle.write(begun);
    records.lifecycle = begun;
  }

  async function saveQueue(records: Records, queue: TelemetryQueue): Promise<void> {
    // The disk comes first; if the write fails, memory still matches the file.
    await stores.queue.write(queue);
    records.queue = queue;
  }

  async function removeEvents(isGone: (event: DesktopTelemetryEvent) => boolean): Promise<void> {
    await change(async (records) => {
      // Filters the queue as it is now, not as it was when a batch was taken, so events added
      // meanwhile survive. With nothing to remove, the file is left alone.
      const events = records.queue.events.filter((event) => !isGone(event));
      if (events.length < records.queue.events.length) await saveQueue(records, { ...records.queue, events });
    });
  }

  function stopDelivery(): void {
    delivery?.abort();
    delivery = null;
  }

  function deliverAfter(delay: number): void {
    // A delivery that is planned or running stays as it is, whatever delay is asked for.
    if (delivery || !send) return;
    const planned = new AbortController();
    delivery = planned;
    // unref() lets the process exit while a pause of up to hours is still running.
    const timer = setTimeout(() => void deliver(planned, send), delay).unref();
    // One abort serves both phases: before the timer fires it cancels the plan, afterwards the
    // same signal ends the request.
    planned.signal.addEventListener('abort', () => clearTimeout(timer));
  }

  async function deliver(planned: AbortController, sendBatch: SendTelemetry): Promise<void> {
    // Sending errors are handled in deliverBatch; what arrives here comes from loading or saving
    // records. No retry is planned then, and the next activity starts a new delivery.
    const pause = await deliverBatch(planned.signal, sendBatch).catch((error: unknown) => {
      console.warn('Desktop telemetry flush failed before delivery.', describeError(error));
      return null;
    });
    if (delivery !== planned) return; // it was stopped
    // Must be cleared first, or deliverAfter() would see a delivery in place and do nothing.
    delivery = null;
    if (pause !== null) deliverAfter(pause);
  }

  /** Answers after how long the next batch may follow; null when nothing is left. */
  async function deliverBatch(signal: AbortSignal, sendBatch: SendTelemetry): Promise<number | null> {
    // On 2026-04-10 this is 2026-04-04, and events of 2026-04-03 go. Days written as yyyy-mm-dd
    // sort as text in the order of time.
    const firstKept = utcDayOf(new Date(Date.now() - (QUEUE_RETENTION_DAYS - 1) * DAY_MS));
    await removeEvents((event) => event.activity_day < firstKept);
    const records = await load();
    const batch = records.queue.events.slice(0, MAX_BATCH_SIZE);
    // Checked again after the file work, during which a no may have arrived.
    if (signal.aborted || batch.length === 0 || !describe(records).enabled) return null;
    try {
      await sendBatch(batch, signal);
    } catch (error) {
      // Being stopped is not a failure: no warning, no longer pause.
      if (signal.aborted) return null;
      console.warn('Desktop telemetry delivery failed.', describeError(error));
      // A refused batch goes on to the lines below and is removed just like one that was taken;
      // keeping it would block the events behind it.
      if (codeOf(error) !== TELEMETRY_REFUSED) return nextRetryDelay();
    }
    failures = 0;
    // Compares objects, not ids. That works because saving a queue puts the same event objects
    // into the new array.
    await removeEvents((event) => batch.includes(event));
    // The records object is shared, so this sees the queue after the removal and anything added
    // during the send.
    return records.queue.events.length > 0 ? 0 : null;
  }

  function nextRetryDelay(): number {
    // After two earlier failures this is 60,000 × 4 = 240,000 ms, which the spread turns into
    // something from 192,000 to just under 288,000.
    const delay = Math.min(RETRY_BASE_DELAY_MS * 2 ** failures, RETRY_MAX_DELAY_MS);
    failures += 1;
    return Math.round(delay * (0.8 + 0.4 * Math.random())); // a service that comes back must not meet everybody at once
  }

  function describe({ preference, queue }: Records): TelemetrySnapshot {
    const { level, notice_seen_version: noticeSeenVersion } = preference;
    // Raising the notice version makes an earlier yes count as unasked until the user answers
    // again.
    const isUnasked = noticeSeenVersion < DESKTOP_TELEMETRY_NOTICE_VERSION;
    // The first reason that applies wins: the build, then the user's no, then the unanswered
    // notice, then the missing transport.
    const disabledReason =
      eligibility.reason ??
      (level === 'off' ? 'level-off' : null) ??
      (isUnasked ? 'notice-required' : null) ??
      (send === null ? 'transport-unconfigured' : null);
    return Object.freeze({
      schemaVersion: DESKTOP_TELEMETRY_SCHEMA_VERSION,
      defaultLevel: 'basic',
      level,
      effectiveLevel: disabledReason === null ? level : 'off',
      enabled: disabledReason === null,
      eligible: eligibility.eligible,
      disabledReason,
      noticeVersion: DESKTOP_TELEMETRY_NOTICE_VERSION,
      noticeSeenVersion,
      noticeRequired: eligibility.eligible && level !== 'off' && isUnasked,
      transportConfigured: send !== null,
      queuedEventCount: queue.events.length,
    });
  }

  return Object.freeze({
    // Skips the change queue, so a snapshot does not wait for a change that is still being
    // written.
    getSnapshot: async () => describe(await load()),
    setLevel,
    resetIdentity,
    noteForegroundActivity,
  });
}

/** Only releases for everybody are counted. */
function resolveTelemetryEligibility({
  buildInfo,
  isPackaged,
}: Pick<TelemetryServiceSetup, 'buildInfo' | 'isPackaged'>): {
  readonly eligible: boolean;
  readonly reason: TelemetryIneligibility | null;
} {
  if (!isPackaged) return { eligible: false, reason: 'unpackaged-build' };
  if (buildInfo.channel !== 'stable') return { eligible: false, reason: 'non-stable-build' };
  return { eligible: true, reason: null };
}

async function loadRecords(stores: TelemetryStores): Promise<Records> {
  const [preference, lifecycle, queue] = await Promise.all([
    stores.preference.read(),
    stores.lifecycle.read(),
    stores.queue.read(),
  ]);
  // Without a usable lifecycle record, an installation is fresh only if its user was never asked.
  // One that has already answered becomes baseline, so it isn't counted as new a second time.
  const isUnasked = preference.level === 'basic' && preference.notice_seen_version === 0;
  return { preference, queue, lifecycle: lifecycle ?? (isUnasked ? FRESH_LIFECYCLE : BASELINE_LIFECYCLE) };
}

function isMeasured(firstDay: string | null, today: string): boolean {
  // From 2026-01-01, April 10 is 99 days on and counts, April 11 is 100 and doesn't. A clock set
  // back before the first day gives a negative number, which doesn't count either.
  const days = (Date.parse(today) - Date.parse(firstDay ?? '')) / DAY_MS;
  return days >= 0 && days < RETENTION_MEASUREMENT_DAYS;
}

function utcDayOf(time: Date): string {
  return time.toISOString().slice(0, 'yyyy-mm-dd'.length);
}
