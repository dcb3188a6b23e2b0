import type { CloudPublishStage } from '#shared/cloud/cloud-publishing.ts';

/** What a person sees of publishing, in this order. The texts are `cloud.initialize.progress.step.ID`. */
export const PUBLISH_STEPS = ['check', 'create', 'connect', 'upload', 'confirm'] as const;

const STEP_OF: Readonly<Record<CloudPublishStage, number>> = {
  validating: 0,
  'creating-project': 1,
  'securing-credential': 2,
  'configuring-remote': 2,
  'checking-remote': 2,
  uploading: 3,
  confirming: 4,
  finalizing: 4,
  completed: PUBLISH_STEPS.length,
  stopped: 0,
};

/** Some stages are reported twice within an attempt. */
export function reachStep(step: number, stage: CloudPublishStage): number {
  return Math.max(step, STEP_OF[stage]);
}
