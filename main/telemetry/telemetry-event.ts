/*
 * Builds usage events from checked values and decides whether a stored event may be sent. Both
 * creators lead to one builder, which throws a TypeError at the first value that breaks its rule.
 * The check for stored events has no rules of its own: it reads the values out of the record,
 * builds the event again and compares the two. A change to the builder therefore also changes
 * which waiting events still pass.
 */
import { isDeepStrictEqual } from 'node:util';
import {
  DESKTOP_TELEMETRY_DAILY_ACTIVE_EVENT,
  DESKTOP_TELEMETRY_FIRST_RUN_EVENT,
  DESKTOP_TELEMETRY_NOTICE_VERSION,
  DESKTOP_TELEMETRY_SCHEMA_VERSION,
} from '#shared/telemetry/telemetry-contract.ts';
import { fieldsOf, type Fields } from '#shared/fields.ts';

/** One line of usage data, as it is stored and sent. */
export interface DesktopTelemetryEvent {
  readonly schema_version: number;
  readonly event_id: string;
  readonly event: EventName;
  readonly activity_day: string;
  /** Another one in each month. */
  readonly anonymous_id: string;
  readonly retention_id?: string;
  readonly properties: {
    readonly app_version: string;
    readonly platform: string;
    readonly architecture: string;
    readonly os_major: string;
    readonly notice_version: number;
    readonly onboarding_version?: number;
  };
}

/**
 * The types promise strings, but values read from a stored event are only cast to this, so the
 * builder tests each of them again.
 */
export interface TelemetryEventValues {
  readonly activityDay: string;
  readonly anonymousId: string;
  readonly appVersion: string;
  readonly architecture: string;
  readonly eventId: string;
  readonly osMajor: string;
  readonly platform: string;
  /** Only a daily event may lack it. */
  readonly retentionId?: string;
}

type EventName = typeof DESKTOP_TELEMETRY_FIRST_RUN_EVENT | typeof DESKTOP_TELEMETRY_DAILY_ACTIVE_EVENT;

const DESKTOP_TELEMETRY_ONBOARDING_VERSION = 1;

const TOKEN = /^[A-Za-z\d][\w-]{0,31}$/;
/**
 * The keys become part of the error messages. The ID rules count the characters after the prefix:
 * 43 pass, 65 do not.
 */
const RULES = {
  'application version': /^[A-Za-z\d][A-Za-z\d.+-]{0,79}$/,
  platform: TOKEN,
  architecture: TOKEN,
  'retention ID': /^r1_[\w-]{32,64}$/,
  'event ID': /^[\da-f]{8}-[\da-f]{4}-[1-8][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i,
  'anonymous ID': /^m1_[\w-]{32,64}$/,
} as const;

export function createDesktopFirstRunEvent(values: TelemetryEventValues): DesktopTelemetryEvent {
  return createEvent(DESKTOP_TELEMETRY_FIRST_RUN_EVENT, values);
}

export function createDesktopDailyActiveEvent(values: TelemetryEventValues): DesktopTelemetryEvent {
  return createEvent(DESKTOP_TELEMETRY_DAILY_ACTIVE_EVENT, values);
}

/**
 * Whether the value is exactly what is made here, down to the order of its members: nothing else may leave, whoever has
 * changed the file in which events wait. Daily events of the first schema are still sent as they are.
 */
export function isDesktopTelemetryEvent(value: unknown): value is DesktopTelemetryEvent {
  const record = fieldsOf(value);
  try {
    // Compared by content, so the order of members does not matter here, unlike below.
    if (record['schema_version'] === 1) return isDeepStrictEqual(value, createFirstSchemaEvent(record));
    // An unknown event name is built as a daily event; the new one then has the daily name, and
    // the comparison fails.
    const create =
      record['event'] === DESKTOP_TELEMETRY_FIRST_RUN_EVENT
        ? createDesktopFirstRunEvent
        : createDesktopDailyActiveEvent;
    // Catches what the rules let through or put right: a stored os_major of '10.3' is rebuilt as
    // '10', an added member is missing from the rebuilt event, and a later schema number differs.
    return JSON.stringify(value) === JSON.stringify(create(readValues(record)));
  } catch {
    return false;
  }
}

/** "10" for "10.0.22631"; "unknown" for anything that does not begin with such a number. */
export function normalizeDesktopOsMajor(version: unknown): string {
  // A fourth digit rules out the match, so '1234.1' is unknown and not 123; '007' becomes '7'. A
  // result put in again comes out the same, which the rebuilding of stored events relies on.
  const [, major] = /^\s*(\d{1,3})(?!\d)/.exec(typeof version === 'string' ? version : '') ?? [];
  return major === undefined ? 'unknown' : String(Number(major));
}

export function isUtcDay(value: unknown): value is string {
  if (typeof value !== 'string' || !/^\d{4}-\d{2}-\d{2}$/.test(value)) return false;
  const midnight = new Date(`${value}T00:00:00Z`);
  // A day past the end of its month gives no valid date or rolls over, as 2024-02-30 to
  // 2024-03-01; both fail here. The first test must come first, since toISOString throws on an
  // invalid date.
  return !Number.isNaN(midnight.getTime()) && midnight.toISOString().startsWith(value);
}

function createEvent(event: EventName, values: TelemetryEventValues): DesktopTelemetryEvent {
  const isFirstRun = event === DESKTOP_TELEMETRY_FIRST_RUN_EVENT;
  // Frozen on its own, because freezing the event does not reach into it. The order of members
  // here and below is part of the format that stored events are compared with.
  const properties = Object.freeze({
    app_version: requireText('application version', values.appVersion),
    platform: requireText('platform', values.platform),
    architecture: requireText('architecture', values.architecture),
    os_major: normalizeDesktopOsMajor(values.osMajor),
    notice_version: DESKTOP_TELEMETRY_NOTICE_VERSION,
    ...(isFirstRun && { onboarding_version: DESKTOP_TELEMETRY_ONBOARDING_VERSION }),
  });
  // A first event without the ID still goes on to the check and throws there. A daily event
  // without one leaves the member out, and one with a malformed ID throws.
  const hasRetention = isFirstRun || values.retentionId !== undefined;
  const retention = hasRetention && { retention_id: requireText('retention ID', values.retentionId) };
  return Object.freeze({
    schema_version: DESKTOP_TELEMETRY_SCHEMA_VERSION,
    event_id: requireText('event ID', values.eventId),
    event,
    activity_day: requireUtcDay(values.activityDay),
    anonymous_id: requireText('anonymous ID', values.anonymousId),
    ...retention,
    properties,
  });
}

function createFirstSchemaEvent(record: Fields): object {
  // The second name is left out, so a stored event of the first schema that has one does not
  // match.
  const { retentionId: _, ...values } = readValues(record);
  const event = createDesktopDailyActiveEvent(values);
  return { ...event, schema_version: 1, properties: { ...event.properties, notice_version: 1 } };
}

/** What an event was made of. Nothing is checked yet: whoever makes it again does that. */
function readValues(record: Fields): TelemetryEventValues {
  const properties = fieldsOf(record['properties']);
  return {
    activityDay: record['activity_day'],
    anonymousId: record['anonymous_id'],
    appVersion: properties['app_version'],
    architecture: properties['architecture'],
    eventId: record['event_id'],
    osMajor: properties['os_major'],
    platform: properties['platform'],
    retentionId: record['retention_id'],
  } as TelemetryEventValues;
}

function requireText(name: keyof typeof RULES, value: unknown): string {
  // The type is tested first because a regular expression would turn a number such as 7 into text
  // and accept it.
  if (typeof value === 'string' && RULES[name].test(value)) return value;
  throw new TypeError(`A valid telemetry ${name} is required.`);
}

function requireUtcDay(value: unknown): string {
  if (isUtcDay(value)) return value;
  throw new TypeError('A valid UTC telemetry activity day is required.');
}
