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

export const ACTIVATION_STEPS = ['prepare', 'install', 'verify'] as const;
export const ACTIVATION_STEP_STATUSES = ['pending', 'running', 'complete', 'skipped', 'failed'] as const;
export type ActivationStepStatus = (typeof ACTIVATION_STEP_STATUSES)[number];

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
  readonly displayName: string;
  readonly status: ActivationStatus;
  /** In the order of `ACTIVATION_STEPS`. */
  readonly steps: readonly ActivationStep[];
  /** Its program is in its place. */
  readonly installed: boolean;
  readonly errorCode: ActivationErrorCode | null;
  /** In milliseconds since 1970. */
  readonly updatedAt: number;
}

export interface ActivationStep {
  readonly id: (typeof ACTIVATION_STEPS)[number];
  readonly status: ActivationStepStatus;
}

export interface ActivationSnapshot {
  /** That of the running application. */
  readonly epoch: string;
  /** Grows with every change. */
  readonly revision: number;
  /** At most one for each agent. */
  readonly operations: readonly ActivationOperation[];
}

export function isActivationActive(status: ActivationStatus): boolean {
  return !['ready', 'cancelled', 'failed', 'interrupted'].includes(status);
}
