/*
 * Checks which kind of failure classifyAutomationFailure reads from a status, a code and a
 * message, mostly where several of its rules would match.
 */
import { expect, test } from 'vitest';
import { classifyAutomationFailure } from './automation-texts.ts';

// In the last row the port 5030 contains "503", yet the code must win over the message.
test.each([
  [{ status: 503, message: 'The token service is asleep.' }, 'queue-unavailable'],
  [{ status: 500, message: 'Worker pool unavailable.' }, 'queue-unavailable'],
  [{ status: 500, message: 'The token has expired.' }, 'authorization'],
  [{ status: 403, message: 'Not authorized.' }, 'generic'], // in the project, and not at the provider
  [{ code: 'OAUTH_NOT_CONFIGURED', message: 'No.' }, 'provider-unavailable'],
  [{ status: 500, message: 'Missing client id.' }, 'provider-unavailable'],
  [{ code: 'CLOUD_UNREACHABLE', message: 'Unable to reach Cloud API at http://localhost:5030.' }, 'generic'],
])('%j: %s', (failure, kind) => {
  expect(classifyAutomationFailure(failure)).toBe(kind);
});
