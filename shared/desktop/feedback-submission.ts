/** What the user tells those who make MarroVek. */
export interface FeedbackSubmission {
  readonly message: string;
  readonly email: string;
  readonly locale: string;
  readonly screenshot?: { readonly bytes: Uint8Array; readonly mimeType: string };
}
