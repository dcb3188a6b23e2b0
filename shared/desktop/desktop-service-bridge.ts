/*
 * Declares the typed calls and subscriptions for telemetry, updates and feedback as three separate
 * tables. `desktopBridge` spreads none of them in, so code can't count on these members being in
 * every build.
 */
import { inquiry, request, subscription } from '../bridge-member.ts';
import type { FeedbackSubmission } from './feedback-submission.ts';
import type { TelemetryDisclosure, TelemetryState } from './telemetry-contract.ts';
import type { UpdateState } from './update-state.ts';

/**
 * The argument of `setTelemetryLevel` is picked from `TelemetryState`, so the two types of `level`
 * stay the same.
 */
export const telemetryBridge = {
  getTelemetryState: inquiry<TelemetryState>('telemetry:get-state'),
  getTelemetryDisclosure: inquiry<TelemetryDisclosure>('telemetry:get-disclosure'),
  setTelemetryLevel: request<Pick<TelemetryState, 'level'>, TelemetryState>('telemetry:set-level'),
  resetTelemetryIdentity: inquiry<TelemetryState>('telemetry:reset-identity'),
  onTelemetryStateChanged: subscription<TelemetryState>('telemetry:state-changed'),
};

/**
 * Every answer and every notification is a whole `UpdateState`, so a page can handle both with the
 * same code.
 */
export const updateBridge = {
  getUpdateState: inquiry<UpdateState>('updates:get-state'),
  checkForUpdates: inquiry<UpdateState>('updates:check'),
  downloadUpdate: inquiry<UpdateState>('updates:download'),
  updateNow: inquiry<UpdateState>('updates:update-now'),
  installUpdate: inquiry<UpdateState>('updates:install'),
  setAutomaticallyDownloadUpdates: request<{ readonly enabled: boolean }, UpdateState>(
    'updates:set-automatically-download',
  ),
  onUpdateStateChanged: subscription<UpdateState>('updates:state'),
};

/**
 * The answer type has no value for a failure.
 */
export const feedbackBridge = {
  submitFeedback: request<FeedbackSubmission, { readonly ok: true }>('feedback:submit'),
};
