/*
 * Draws a question mark in a ring, in the colour of the surrounding text. It is hidden from
 * assistive technology, so the control that shows it needs a label of its own.
 */
import type { ReactNode } from 'react';

export function FeedbackHelpIcon(): ReactNode {
  return (
    <svg
      className="desktop-feedback-help-icon"
      width={17}
      height={17}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth={1.65}
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden
    >
      <circle data-feedback-ring cx={12} cy={12} r={10} />
      <path data-feedback-question-stem d="M9.1 9a3 3 0 0 1 5.8 1c0 2-2.9 2.6-2.9 4" />
      <circle data-feedback-question-dot cx={12} cy={17} r={0.82} fill="currentColor" stroke="none" />
    </svg>
  );
}
