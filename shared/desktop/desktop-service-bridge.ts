import { inquiry, request, subscription } from '../bridge-member.ts';
import type { FeedbackSubmission } from './feedback-submission.ts';
import type { TelemetryState } from './telemetry-state.ts';

export const telemetryBridge = {
  getTelemetryState: inquiry<TelemetryState>('telemetry:get-state'),
  getTelemetryDisclosure: inquiry('telemetry:get-disclosure'),
  markTelemetryNoticeSeen: inquiry<TelemetryState>('telemetry:mark-notice-seen'),
  setTelemetryLevel: request<Pick<TelemetryState, 'level'>, TelemetryState>('telemetry:set-level'),
  resetTelemetryIdentity: inquiry('telemetry:reset-identity'),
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

export const feedbackBridge = { submitFeedback: request<FeedbackSubmission>('feedback:submit') };
