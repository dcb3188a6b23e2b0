/*
 * Keeps the preference, the lifecycle and the queue as small JSON files in one folder, next to the
 * file of the identity store. Reading goes through a parser for each kind of record, which
 * replaces what it can't accept with a cautious value, so callers get well-formed records even
 * from damaged files. A file that is missing and a file that is unusable are kept apart, since
 * they mean different things for consent. The constants are the starting values that the service
 * shares and replaces but doesn't modify.
 */
import { readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import { allowMissing } from '#local-api/files/allow-missing.ts';
import { writeDurableFile } from '#local-api/files/durable-file.ts';
import {
  DESKTOP_TELEMETRY_NOTICE_VERSION,
  isDesktopTelemetryLevel,
  type DesktopTelemetryLevel,
} from '#shared/telemetry/telemetry-contract.ts';
import { fieldsOf, parseFields, type Fields } from '#shared/fields.ts';
import { isDesktopTelemetryEvent, isUtcDay, type DesktopTelemetryEvent } from './telemetry-event.ts';
import { createTelemetryIdentityStore, type TelemetryIdentityStore } from './telemetry-identity-store.ts';

/** Everything that usage data leaves on the disk. Nothing is there before the user has answered. */
export interface TelemetryStores {
  readonly preference: RecordStore<TelemetryPreference>;
  /**
   * Null leaves it to the service to choose between fresh and baseline, which depends on the
   * preference.
   */
  readonly lifecycle: RecordStore<TelemetryLifecycle | null>;
  readonly queue: RecordStore<TelemetryQueue>;
  readonly identity: TelemetryIdentityStore;
}

interface RecordStore<Stored> {
  /**
   * Gives a fallback for a missing file; other read errors are left to allowMissing.
   */
  read(): Promise<Stored>;
  write(record: Stored): Promise<void>;
  clear(): Promise<void>;
}

export interface TelemetryPreference {
  readonly version: 1;
  readonly level: DesktopTelemetryLevel;
  readonly notice_seen_version: number;
  readonly updated_at: string | null;
}

/** An installation is "fresh" until its first event is made; "baseline" has none, and nobody can follow it. */
export interface TelemetryLifecycle {
  readonly version: 1;
  readonly cohort_status: 'fresh' | 'baseline';
  readonly first_run_utc_day: string | null;
  /**
   * Also true for baseline, where it means that no such event is to be made.
   */
  readonly first_run_enqueued: boolean;
}

export interface TelemetryQueue {
  readonly version: 1;
  /**
   * Kept apart from the events, so that a day stays counted after its event was delivered and
   * removed.
   */
  readonly last_enqueued_utc_day: string | null;
  /** The oldest first. */
  readonly events: readonly DesktopTelemetryEvent[];
}

/**
 * Applied when events are added and again when the file is read.
 */
export const MAX_QUEUED_EVENTS = 32;

/**
 * "basic" is no consent here: the notice version of 0 marks the user as not yet asked, and nothing
 * is made until that changes.
 */
const UNASKED: TelemetryPreference = { version: 1, level: 'basic', notice_seen_version: 0, updated_at: null };
export const FRESH_LIFECYCLE: TelemetryLifecycle = {
  version: 1,
  cohort_status: 'fresh',
  first_run_utc_day: null,
  first_run_enqueued: false,
};
/**
 * The flag rules out a first-run event and the missing day rules out a retention id, so daily
 * events are all that can follow.
 */
export const BASELINE_LIFECYCLE: TelemetryLifecycle = {
  version: 1,
  cohort_status: 'baseline',
  first_run_utc_day: null,
  first_run_enqueued: true,
};
export const EMPTY_QUEUE: TelemetryQueue = { version: 1, last_enqueued_utc_day: null, events: [] };

export function createTelemetryStores(folder: string): TelemetryStores {
  // "queue" becomes queue-v1.json.
  const fileOf = (name: string) => path.join(folder, `${name}-v1.json`);
  return Object.freeze({
    preference: createRecordStore(fileOf('preferences'), parsePreference, UNASKED),
    lifecycle: createRecordStore(fileOf('lifecycle'), parseLifecycle, null),
    queue: createRecordStore(fileOf('queue'), parseQueue, EMPTY_QUEUE),
    identity: createTelemetryIdentityStore(fileOf('identity')),
  });
}

/** `parse` is given no fields when the file is damaged, or comes from another version. */
function createRecordStore<Stored>(
  filePath: string,
  parse: (record: Fields) => Stored,
  missing: Stored,
): RecordStore<Stored> {
  return Object.freeze({
    async read() {
      const text = await readFile(filePath, 'utf8').catch(allowMissing);
      // Returned as it is, without the parser: for preferences this gives "not asked", where the
      // parser's answer to an unusable file is "off".
      if (text === null) return missing;
      const record = fieldsOf(parseFields(text));
      // A record of version 2 is parsed as if it had no fields, so none of its values are taken
      // over under a meaning they may not have.
      return parse(record['version'] === 1 ? record : {});
    },
    write: (record: Stored) => writeDurableFile(filePath, `${JSON.stringify(record, null, 2)}\n`),
    clear: () => rm(filePath, { force: true }),
  });
}

/** Who has said no must not send again because a file was damaged: only a file that is not there means "not asked". */
function parsePreference(record: Fields): TelemetryPreference {
  // Each field is judged alone. A record with level "basic" but no notice version keeps its level,
  // gets 0 for the notice, and so the user is asked again. A notice version above the current one
  // is also read as 0.
  const { level, notice_seen_version: seen, updated_at: updated } = record;
  const isKnown = typeof seen === 'number' && Number.isInteger(seen) && seen >= 0;
  // Anything but a readable date becomes an invalid Date, whose toISOString() would throw; the
  // check below turns it into null.
  const time = new Date(typeof updated === 'string' ? updated : Number.NaN);
  return {
    version: 1,
    level: isDesktopTelemetryLevel(level) ? level : 'off',
    notice_seen_version: isKnown && seen <= DESKTOP_TELEMETRY_NOTICE_VERSION ? seen : 0,
    updated_at: Number.isNaN(time.getTime()) ? null : time.toISOString(),
  };
}

/**
 * A fresh record that has not made its event starts over as plain fresh. One that claims the event
 * but has no valid day is unusable, because the days since the first run could not be counted:
 * null, as for an unknown cohort.
 */
function parseLifecycle(record: Fields): TelemetryLifecycle | null {
  const { cohort_status: cohort, first_run_utc_day: day, first_run_enqueued: enqueued } = record;
  if (cohort === 'baseline' && enqueued === true) return BASELINE_LIFECYCLE;
  if (cohort !== 'fresh') return null;
  if (enqueued !== true) return FRESH_LIFECYCLE;
  return isUtcDay(day) ? { ...FRESH_LIFECYCLE, first_run_utc_day: day, first_run_enqueued: true } : null;
}

function parseQueue(record: Fields): TelemetryQueue {
  const { events, last_enqueued_utc_day: day } = record;
  // One bad event is dropped without losing the others; of too many, the newest 32 stay.
  const known = Array.isArray(events) ? events.filter(isDesktopTelemetryEvent) : [];
  return {
    version: 1,
    last_enqueued_utc_day: isUtcDay(day) ? day : null,
    events: known.slice(-MAX_QUEUED_EVENTS),
  };
}
