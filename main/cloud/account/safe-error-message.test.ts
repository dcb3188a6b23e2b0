import { expect, test } from 'vitest';
import { safeErrorMessage } from './safe-error-message.ts';

const TOKEN = [
  'eyJhbGciOiJub25lIiwidHlwIjoiSldUIn0',
  'eyJzdWIiOiJ1c2VyLTEifQ',
  'c2lnbmF0dXJlLXNpZ25hdHVyZQ',
].join('.');

test.each([
  [new Error(`The token ${TOKEN} is refused.`), 'The token [redacted-token] is refused.'],
  [
    new Error('Asked for /a?Access_Token=abc&b=1 in vain.'),
    'Asked for /a?Access_Token=[redacted]&b=1 in vain.',
  ],
  [new Error(''), 'Cloud authentication failed.'],
])('%s', (error, expected) => expect(safeErrorMessage(error)).toBe(expected));
