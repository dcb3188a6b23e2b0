/*
 * Checks the form built from a submission: first its fields and picture for a good one, then the
 * error for submissions that break a rule. Each refused case changes the good submission in a few
 * fields, so the rest stays valid.
 */
import { expect, test } from 'vitest';
import { createFeedbackForm } from './feedback-form.ts';

const BUILD = { version: '1.4.2', platform: 'linux' };
const PNG = Uint8Array.of(0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a, 1, 2, 3);
/**
 * The locale has 100 characters, of which 80 are kept; the spaces around the texts must go.
 */
const GIVEN = { message: ' More plants! \n', email: ' ada@example.org ', locale: 'en'.repeat(50) };

test('the service gets the message, what it needs to answer it, and the picture', async () => {
  const form = createFeedbackForm({ ...GIVEN, screenshot: { bytes: PNG, mimeType: ' IMAGE/PNG ' } }, BUILD);
  const { attachment, timestamp, ...texts } = Object.fromEntries(form);
  expect(texts).toEqual({
    message: 'More plants!',
    email: 'ada@example.org',
    appVersion: '1.4.2',
    locale: 'en'.repeat(40),
    platform: 'linux',
    source: 'MarroVek Desktop',
    subject: 'MarroVek Desktop Feedback · v1.4.2',
    _gotcha: '',
  });
  expect(Date.parse(timestamp as string)).not.toBeNaN();
  expect(attachment).toMatchObject({ name: 'feedback-screenshot.png', type: 'image/png' });
  expect(new Uint8Array(await (attachment as File).arrayBuffer())).toEqual(PNG);
  expect(createFeedbackForm({ ...GIVEN, screenshot: null }, BUILD).has('attachment')).toBe(false);
});

// Two cases break two rules and fix which is told: length comes before the email, and the picture
// before the missing message. The oversized picture holds zeros, so it also shows that size is
// checked before the leading bytes.
test.each([
  [{ message: ' \n ' }, 'requires a message'],
  [{ message: 'x'.repeat(2001), email: '' }, 'cannot exceed 2000'],
  [{ email: 'ada@example' }, 'valid contact email'],
  [{ email: 'ada@b@example.org' }, 'valid contact email'],
  [{ message: '', screenshot: { bytes: PNG, mimeType: 'image/gif' } }, 'PNG, JPEG, or WebP'],
  [{ screenshot: { bytes: PNG, mimeType: 'image/webp' } }, 'does not match'],
  [
    { screenshot: { bytes: new Uint8Array(3 * 1024 * 1024 + 1), mimeType: 'image/png' } },
    'smaller than 3 MB',
  ],
  [{ screenshot: { bytes: 'text', mimeType: 'image/png' } }, 'data is invalid'],
])('%j is refused: %s', (change, reason) => {
  expect(() => createFeedbackForm({ ...GIVEN, ...change }, BUILD)).toThrow(reason);
});
