/*
 * Checks how addresses, model routes and save requests are normalized, and with which code each
 * bad one is refused. The refusals match on the code because `connectionError` puts it into its
 * message.
 */
import { expect, test } from 'vitest';
import { parseSaveRequest } from './connection-requests.ts';
import { normalizeModelBaseUrl } from './model-address.ts';
import { parseModelRoute } from './model-route.ts';

/**
 * Twelve times three characters make the 36 that `connectionId` wants after the prefix.
 */
const ID = `mc_${'0a-'.repeat(12)}`;

test.each([
  ['http://localhost:11434', 'http://127.0.0.1:11434/v1'],
  ['http://127.0.0.1:1234/v1/', 'http://127.0.0.1:1234/v1'],
  ['http://[::1]:8000', 'http://[::1]:8000/v1'],
  ['https://10.0.0.5:443/openai/', 'https://10.0.0.5/openai/v1'],
  // These have a version of their own, and nothing behind it.
  ['https://models.example/v1beta/openai', 'https://models.example/v1beta/openai'],
  ['https://models.example/api/paas/v4/', 'https://models.example/api/paas/v4'],
  // As services and people write them.
  ['https://models.example/v1/chat/completions', 'https://models.example/v1'],
  ['localhost:11434', 'http://127.0.0.1:11434/v1'],
  ['models.example/v1', 'https://models.example/v1'],
])('%s is stored as %s', (given, stored) => {
  expect(normalizeModelBaseUrl(given)).toBe(stored);
  // Normalizing again must change nothing, since a page sends a stored address back with the next
  // save.
  expect(normalizeModelBaseUrl(stored)).toBe(stored);
});

// The second host only begins like a loopback address. The last address has 23 + 2,030 = 2,053
// characters, over the limit of 2,048, and gets no `/v1` added because its path already has a
// version.
test.each([
  ['http://10.0.0.5:8000/v1', 'HTTPS_REQUIRED'],
  ['http://127.0.0.1.example/v1', 'HTTPS_REQUIRED'],
  ['https://user@models.example', 'INVALID_URL'],
  ['https://models.example/?key=1', 'INVALID_URL'],
  ['https://models.example/#v1', 'INVALID_URL'],
  ['file:///v1', 'INVALID_URL'],
  [' https://models.example', 'INVALID_URL'],
  [`https://models.example/${'v1'.padEnd(2_030, '1')}`, 'INVALID_URL'],
])('%s is refused: %s', (given, code) => {
  expect(() => normalizeModelBaseUrl(given)).toThrow(code);
});

test('a route keeps the slashes of the model', () => {
  // Only the first slash separates; the rest are joined again.
  expect(parseModelRoute(`${ID}/library/model:7b`)).toEqual({
    connectionId: ID,
    modelId: 'library/model:7b',
  });
  expect(() => parseModelRoute(ID)).toThrow('INVALID_CONNECTION');
  expect(() => parseModelRoute(`${ID}/ `)).toThrow('INVALID_CONFIGURATION');
  expect(() => parseModelRoute(7)).toThrow('MODEL_REQUIRED');
});

const SAVE = {
  driver: 'openai-compatible',
  auth: 'none',
  name: '  Work ',
  baseUrl: 'https://models.example',
};

// The source kind comes from the address, which is not on this machine.
test('a save is completed', () => {
  expect(parseSaveRequest(SAVE)).toEqual({
    id: null,
    expectedGeneration: null,
    driver: 'openai-compatible',
    name: 'Work',
    sourceKind: 'api',
    baseUrl: 'https://models.example/v1',
    auth: 'none',
    defaultModelId: null,
    manualModelId: null,
    manualContextWindow: null,
    serverToolsDisabled: false,
  });
});

// Each change is laid over a valid save, so it alone causes the refusal. The name has 118 letters
// and three blanks: 121 characters, over the limit of 120, because length counts before trimming.
test.each([
  [{ id: ID }, 'INVALID_CONFIGURATION'],
  [{ id: 'mc_1', expectedGeneration: 1 }, 'INVALID_CONNECTION'],
  [{ name: `${'a'.repeat(118)}   ` }, 'INVALID_CONFIGURATION'],
  [{ sourceKind: 'managed' }, 'INVALID_CONFIGURATION'],
  [{ apiKey: '' }, 'INVALID_KEY'],
  [{ apiKey: 'key-1\r\nHost: other' }, 'INVALID_KEY'],
  [{ manualContextWindow: 4_096.5 }, 'INVALID_CONTEXT'],
  [{ manualContextWindow: 1_023 }, 'INVALID_CONTEXT'],
])('a save with %j is refused: %s', (change, code) => {
  expect(() => parseSaveRequest({ ...SAVE, ...change })).toThrow(code);
});
