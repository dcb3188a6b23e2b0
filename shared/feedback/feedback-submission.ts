/** What the user tells those who make MarroVek. */
export interface FeedbackSubmission {
  readonly message: string;
  /** Where an answer would go. */
  readonly email: string;
  readonly locale: string;
  readonly screenshot?: FeedbackScreenshot;
}

export interface FeedbackScreenshot {
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly mimeType: string;
}

export const MAX_FEEDBACK_LENGTH = 2_000;
export const MAX_CONTACT_EMAIL_LENGTH = 254;
export const MAX_SCREENSHOT_BYTES = 3 * 1024 * 1024;

export function isContactEmail(text: string): boolean {
  return text.length <= MAX_CONTACT_EMAIL_LENGTH && /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text);
}
