/*
 * Turns an unchecked submission from a page into the form data that is sent on. Texts are
 * normalised and the picture is read first, then the rules for message and email are applied, and
 * the form is filled after all of them have passed. A picture must agree with its declared type by
 * its leading bytes.
 */
import type { Unchecked } from '#shared/bridge-member.ts';
import {
  isContactEmail,
  MAX_FEEDBACK_LENGTH,
  MAX_SCREENSHOT_BYTES,
  type FeedbackSubmission,
} from '#shared/feedback/feedback-submission.ts';
import { fieldsOf, usableText } from '#shared/fields.ts';

/** Longer ones are cut. */
const MAX_LOCALE_LENGTH = 80;

const SCREENSHOT_FILENAMES = {
  'image/jpeg': 'feedback-screenshot.jpg',
  'image/png': 'feedback-screenshot.png',
  'image/webp': 'feedback-screenshot.webp',
} as const;
type ScreenshotType = keyof typeof SCREENSHOT_FILENAMES;

/** What the form service gets, and nothing else. Fails with the first rule that the submission breaks. */
export function createFeedbackForm(
  submission: Unchecked<FeedbackSubmission>,
  { version, platform }: { readonly version: string; readonly platform: string },
): FormData {
  const message = usableText(submission.message) ?? '';
  const email = usableText(submission.email) ?? '';
  // No picture is fine, but a bad one fails here, before any complaint about the texts.
  const screenshot = submission.screenshot ? readScreenshot(submission.screenshot) : null;
  if (message.length > MAX_FEEDBACK_LENGTH) {
    throw new Error(`Feedback cannot exceed ${MAX_FEEDBACK_LENGTH} characters.`);
  }
  if (message === '') throw new Error('Feedback requires a message.');
  if (!isContactEmail(email)) throw new Error('Feedback requires a valid contact email.');

  const form = new FormData();
  form.set('message', message);
  form.set('email', email);
  form.set('appVersion', version);
  form.set('locale', (usableText(submission.locale) ?? '').slice(0, MAX_LOCALE_LENGTH));
  form.set('platform', platform);
  form.set('source', 'MarroVek Desktop');
  form.set('subject', `MarroVek Desktop Feedback · v${version}`);
  form.set('timestamp', new Date().toISOString());
  form.set('_gotcha', ''); // whoever fills this in is a machine
  if (screenshot) form.set('attachment', screenshot);
  return form;
}

function readScreenshot(value: unknown): File {
  const { bytes, mimeType } = fieldsOf(value);
  const type = usableText(mimeType)?.toLowerCase() ?? '';
  if (!isScreenshotType(type)) throw new Error('Screenshot must be a PNG, JPEG, or WebP image.');
  if (!(bytes instanceof Uint8Array)) throw new Error('Screenshot data is invalid.');
  // Exactly the maximum is still accepted; an empty picture gets the same message as one that is
  // too large.
  if (bytes.length === 0 || bytes.length > MAX_SCREENSHOT_BYTES) {
    throw new Error('Screenshot must be smaller than 3 MB.');
  }
  if (typeOf(bytes) !== type) throw new Error('Screenshot data does not match its image type.');
  // The bytes are copied, and the file name comes from the checked type, not from the submission.
  return new File([Uint8Array.from(bytes)], SCREENSHOT_FILENAMES[type], { type });
}

function isScreenshotType(type: string): type is ScreenshotType {
  // Own keys only: with "in", an inherited name such as "constructor" would pass as a type.
  return Object.hasOwn(SCREENSHOT_FILENAMES, type);
}

/** By how such files begin. */
function typeOf(bytes: Uint8Array): ScreenshotType | null {
  // Latin-1 gives one character per byte, so the signatures can be compared as text.
  const start = Buffer.from(bytes.subarray(0, 12)).toString('latin1');
  if (start.startsWith('\x89PNG\r\n\x1a\n')) return 'image/png';
  if (start.startsWith('\xff\xd8\xff')) return 'image/jpeg';
  // "RIFF" fills bytes 0 to 3, a length follows in 4 to 7, and "WEBP" must fill 8 to 11, which is
  // where the 12-byte cut ends.
  return start.startsWith('RIFF') && start.endsWith('WEBP') ? 'image/webp' : null;
}
