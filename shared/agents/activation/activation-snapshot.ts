import type { LocalAgentInstallationId } from '../installed/installation-ids.ts';

/*
 * How a coding agent gets onto this computer:
 *
 *     preparing ──> ready                        it was there already
 *         ├──> installing ──> verifying ──> ready
 *         └──> setup-required ──> preparing      the user follows its maker's guide, then asks for another look
 *
 * Whatever is under way ends as "failed", by a "cancelling" as "cancelled", or as "interrupted" with the application.
 */

export const ACTIVATION_STATUSES = [
  'preparing',
  'installing',
  'setup-required',
  'verifying',
  'ready',
  'cancelling',
  'cancelled',
  'failed',
  'interrupted',
] as const;
export type ActivationStatus = (typeof ACTIVATION_STATUSES)[number];

/** What an installation goes through. */
export const ACTIVATION_STEPS = ['prepare', 'install', 'verify'] as const;

export const ACTIVATION_ERRORS = [
  'installation-check',
  'download',
  'integrity',
  'archive',
  'installation-busy',
  'installation',
  'interrupted',
  'storage',
  'timeout',
  'process',
  'unsupported',
] as const;
export type ActivationErrorCode = (typeof ACTIVATION_ERRORS)[number];

/** One agent that somebody sets up, or has tried to. */
export interface ActivationOperation {
  readonly operationId: string;
  readonly setupId: LocalAgentInstallationId;
  readonly status: ActivationStatus;
  readonly stepsDone: number;
  readonly errorCode: ActivationErrorCode | null;
  /** Its program is in place. */
  readonly installed: boolean;
  /** Of the last change, in milliseconds since 1970. */
  readonly updatedAt: number;
  /** Which part of it has been downloaded, from 0 to 1. */
  readonly downloaded?: number;
}

export interface ActivationSnapshot {
  /** Grows with every change. */
  readonly revision: number;
  /** At most one for each agent. */
  readonly operations: readonly ActivationOperation[];
}

export function isActivationActive(status: ActivationStatus): boolean {
  return !['ready', 'cancelled', 'failed', 'interrupted'].includes(status);
}
