/*
 * Declares the request that carries a feedback submission through the bridge.
 */
import { request } from '../bridge-member.ts';
import type { FeedbackSubmission } from './feedback-submission.ts';

export const feedbackBridge = {
  submitFeedback: request<FeedbackSubmission, { readonly ok: true }>('feedback:submit'),
};
