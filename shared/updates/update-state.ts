import type { DesktopBuildChannel } from '../desktop/release-identity.ts';
import { evaluateDesktopUpdateCandidate } from './update-policy.ts';

/*
 * How a new version gets in use:
 *
 *     idle ──> checking ──> available ──> downloading ──> downloaded ──> installing ──> the application starts again
 *                  └──> not-available                          └──> blocked <──┘ when something runs that would end
 *
 * Any step can end in "error", from which the next check leads out. "disabled" is for good.
 */
export interface UpdateState {
  readonly status: UpdateStatus;
  readonly currentVersion: string;
  readonly channel: DesktopBuildChannel;
  /** The candidate: newer than this version, and of its channel. */
  readonly availableVersion: string | null;
  readonly updateInfo: UpdateInfo | null;
  readonly progress: UpdateProgress | null;
  /** What a restart would end. */
  readonly blockers: readonly UpdateBlocker[];
  readonly error: string | null;
  /** Why there are no updates. */
  readonly reason: string | null;
  /** Names the error or the reason, for those that `explainFailure` knows. */
  readonly code: string | null;
  /** When there was last nothing new; in ISO format. */
  readonly lastCheckedAt: string | null;
  readonly updatedAt: string;
  readonly automaticallyDownloadUpdates: boolean;
}

export type UpdateStatus =
  | 'disabled'
  | 'idle'
  | 'checking'
  | 'not-available'
  | 'available'
  | 'downloading'
  | 'downloaded'
  | 'blocked'
  | 'installing'
  | 'error';

export interface UpdateInfo {
  readonly version: string;
  readonly releaseName: string | null;
  readonly releaseDate: string | null;
  readonly releaseNotes: string | null;
}

export interface UpdateProgress {
  readonly percent: number;
  readonly bytesPerSecond: number;
  readonly transferred: number;
  readonly total: number;
}

/** In the user's language. */
export interface UpdateBlocker {
  readonly id: string;
  readonly label: string;
  readonly detail: string | null;
}

const ACTIONABLE_UPDATE_STATES: readonly UpdateStatus[] = [
  'available',
  'downloading',
  'downloaded',
  'blocked',
  'installing',
];

/** Without a candidate that may be installed, nobody is offered one: whatever a state says, it passes through here. */
export function enforceMonotonicUpdateState(state: UpdateState): UpdateState {
  if (!ACTIONABLE_UPDATE_STATES.includes(state.status)) return state;
  const { channel, currentVersion, availableVersion: candidateVersion } = state;
  const decision = evaluateDesktopUpdateCandidate({ channel, currentVersion, candidateVersion });
  if (decision.allowed) return state;
  const nothing = {
    availableVersion: null,
    updateInfo: null,
    progress: null,
    blockers: [],
    lastCheckedAt: state.updatedAt,
  };
  return decision.relation === 'invalid' || !decision.channelCompatible
    ? { ...state, ...nothing, status: 'error', error: FEED_MESSAGE, code: 'UPDATE_FEED_INVALID' }
    : { ...state, ...nothing, status: 'not-available', error: null, code: null };
}

const FEED_MESSAGE = 'The update feed returned an invalid or cross-channel version.';
