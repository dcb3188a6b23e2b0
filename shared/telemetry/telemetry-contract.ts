export type DesktopTelemetryLevel = (typeof DESKTOP_TELEMETRY_LEVELS)[number];

/** What the user has decided about usage data. */
export interface TelemetryState {
  readonly level: DesktopTelemetryLevel;
  /** They have yet to be asked. Until they answer, nothing is made, stored or sent. */
  readonly noticeRequired: boolean;
}

/** And what follows from it. */
export interface TelemetrySnapshot extends TelemetryState {
  readonly schemaVersion: typeof DESKTOP_TELEMETRY_SCHEMA_VERSION;
  readonly defaultLevel: DesktopTelemetryLevel;
  /** The level that counts: "off" while there is a reason for it. */
  readonly effectiveLevel: DesktopTelemetryLevel;
  readonly enabled: boolean;
  /** This build may send usage data at all. */
  readonly eligible: boolean;
  readonly disabledReason: TelemetryDisabledReason | null;
  readonly noticeVersion: typeof DESKTOP_TELEMETRY_NOTICE_VERSION;
  readonly noticeSeenVersion: number;
  readonly transportConfigured: boolean;
  readonly queuedEventCount: number;
}

export type TelemetryIneligibility = 'unpackaged-build' | 'non-stable-build';
type TelemetryDisabledReason =
  | TelemetryIneligibility
  | 'level-off'
  | 'notice-required'
  | 'transport-unconfigured';

export type TelemetryDisclosure = typeof DISCLOSURE;

export const DESKTOP_TELEMETRY_SCHEMA_VERSION = 2;
/** Of the question that the user is asked. */
export const DESKTOP_TELEMETRY_NOTICE_VERSION = 2;
export const DESKTOP_TELEMETRY_LEVELS = ['off', 'basic'] as const;
/** Once for a new installation. */
export const DESKTOP_TELEMETRY_FIRST_RUN_EVENT = 'desktop_first_run';
/** At most once for each day, which begins at midnight UTC. */
export const DESKTOP_TELEMETRY_DAILY_ACTIVE_EVENT = 'desktop_daily_active';

const COMMON_FIELDS = [
  'schema_version',
  'event_id',
  'event',
  'activity_day',
  'anonymous_id',
  'properties.app_version',
  'properties.platform',
  'properties.architecture',
  'properties.os_major',
  'properties.notice_version',
] as const;

const DISCLOSURE = {
  schemaVersion: DESKTOP_TELEMETRY_SCHEMA_VERSION,
  noticeVersion: DESKTOP_TELEMETRY_NOTICE_VERSION,
  levels: [
    { id: 'off', sendsData: false, description: 'No MarroVek product analytics are sent.' },
    {
      id: 'basic',
      sendsData: true,
      description: 'Bounded first-run and daily activity events are sent from eligible Stable builds.',
    },
  ],
  events: [
    {
      name: DESKTOP_TELEMETRY_FIRST_RUN_EVENT,
      purpose: 'Measure anonymous installation cohorts after the first-run notice is shown.',
      maximumFrequency: 'Once per fresh installation while Basic analytics is enabled.',
      identifierRotation: 'Not account-linked; retained for at most 100 days at the ingestion service.',
      fields: [...COMMON_FIELDS, 'retention_id', 'properties.onboarding_version'],
    },
    {
      name: DESKTOP_TELEMETRY_DAILY_ACTIVE_EVENT,
      purpose: 'Measure active Stable installations, application-version adoption, and bounded retention.',
      maximumFrequency: 'Once per installation per UTC day while MarroVek is foregrounded.',
      identifierRotation:
        'Calendar-month activity ID; a separate retention ID is sent only during the first 100 lifecycle days.',
      fields: [...COMMON_FIELDS, 'retention_id'],
    },
  ],
  neverCollected: [
    'account identifiers',
    'authentication credentials',
    'file contents',
    'file or repository paths',
    'Git remotes, commits, branches, or author details',
    'prompts, agent responses, or terminal content',
    'hardware serial numbers, MAC addresses, or device fingerprints',
    'raw IP addresses or full user-agent strings in the event payload',
  ],
} as const;

/** All that is ever sent, and why. */
export function getDesktopTelemetryDisclosure(): TelemetryDisclosure {
  return DISCLOSURE;
}

export function isDesktopTelemetryLevel(value: unknown): value is DesktopTelemetryLevel {
  return (DESKTOP_TELEMETRY_LEVELS as readonly unknown[]).includes(value);
}
