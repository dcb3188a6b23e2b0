import { inquiry, request, subscription } from '../bridge-member.ts';
import type { FeedbackSubmission } from './feedback-submission.ts';
import type { TelemetryDisclosure, TelemetryState } from './telemetry-contract.ts';

export const telemetryBridge = {
  getTelemetryState: inquiry<TelemetryState>('telemetry:get-state'),
  getTelemetryDisclosure: inquiry<TelemetryDisclosure>('telemetry:get-disclosure'),
  setTelemetryLevel: request<Pick<TelemetryState, 'level'>, TelemetryState>('telemetry:set-level'),
  resetTelemetryIdentity: inquiry<TelemetryState>('telemetry:reset-identity'),
  onTelemetryStateChanged: subscription<TelemetryState>('telemetry:state-changed'),
};

export const updateBridge = {
  getUpdateState: inquiry('updates:get-state'),
  checkForUpdates: inquiry('updates:check'),
  downloadUpdate: inquiry('updates:download'),
  updateNow: inquiry('updates:update-now'),
  installUpdate: inquiry('updates:install'),
  setAutomaticallyDownloadUpdates: request('updates:set-automatically-download'),
  onUpdateStateChanged: subscription('updates:state'),
};

export const feedbackBridge = {
  submitFeedback: request<FeedbackSubmission, { readonly ok: true }>('feedback:submit'),
};
