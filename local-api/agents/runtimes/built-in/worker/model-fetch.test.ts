import { expect, test, vi } from 'vitest';
import type { ModelConnectionConfiguration } from '#shared/agents/models/model-lease.ts';
import { createModelFetch, redactModelResponse } from './model-fetch.ts';
import { separateThoughts } from './model-thoughts.ts';

const configuration = { baseUrl: 'https://models.test/api/v1', auth: 'none', apiKey: null };

// The allowed path ends in a slash, "/api/v1/", so neither "/api/v1" itself nor "/api/v10/models"
// begins with it. Parsing turns both "/../keys" and "/%2e%2e/keys" into "/api/keys" before the
// comparison. The rest differ in port, scheme or host, and so in origin.
test.each([
  'https://models.test/api/v1',
  'https://models.test/api/v10/models',
  'https://models.test/api/v1/../keys',
  'https://models.test/api/v1/%2e%2e/keys',
  'https://models.test:8443/api/v1/models',
  'http://models.test/api/v1/models',
  'https://other.test/api/v1/models',
])('%s is not part of the connection', async (address) => {
  const send = vi.fn<typeof fetch>();
  const modelFetch = createModelFetch(configuration as unknown as ModelConnectionConfiguration, send);
  await expect(modelFetch(address)).rejects.toMatchObject({ code: 'ENDPOINT_NOT_ALLOWED' });
  expect(send).not.toHaveBeenCalled();
});

test('nothing is sent on, and without a key none is made up', async () => {
  const send = vi.fn<typeof fetch>(async () => new Response('Fine.'));
  const modelFetch = createModelFetch(configuration as unknown as ModelConnectionConfiguration, send);
  await modelFetch('https://models.test/api/v1/chat', { headers: { authorization: 'Bearer none' } });
  const request = send.mock.calls[0]![0] as Request;
  expect(request.redirect).toBe('error');
  expect(request.headers.get('authorization')).toBeNull();
});

test('a key is hidden wherever it is cut; all else comes at once', async () => {
  // The quote and the backslash make the key look different inside JSON, so both forms have to be
  // found.
  const key = 'a"key\\that-nobody-may-see';
  // `a"key` begins like the key and is held back until the comma shows that it isn't; "é" is two
  // bytes, which arrive one by one.
  const text = `One ${key} two ${JSON.stringify(key)} three a"key, é, `;
  const bytes = new TextEncoder().encode(text);
  const source = new TransformStream<Uint8Array, Uint8Array>();
  const reader = redactModelResponse(new Response(source.readable), key).body!.getReader();
  const writer = source.writable.getWriter();
  // Not awaited: writes wait until somebody reads, so waiting for them before the loop below would
  // never end.
  void (async () => {
    for (const byte of bytes) await writer.write(Uint8Array.of(byte));
  })();
  const decoder = new TextDecoder();
  let read = '';
  // The writer is never closed, so this ends only if the text comes without the final flush.
  while (!read.endsWith('é, ')) read += decoder.decode((await reader.read()).value, { stream: true });
  expect(read).toBe('One [redacted] two "[redacted]" three a"key, é, ');
});

// A mark counts only at the very beginning. "<thin" may still become one, so it is held until the
// last event and then said; a thought that never closes remains a thought.
test.each([
  ['<think>Beans or peas?</think>\n\nPeas.', 'Beans or peas?', '\n\nPeas.'],
  ['Peas, <think> is a mark.', '', 'Peas, <think> is a mark.'],
  ['<thin', '', '<thin'],
  ['<think>For ever', 'For ever', ''],
])('of %j the model thinks %j and says %j, wherever it is cut', async (text, thought, said) => {
  const eventOf = (delta: object, finish_reason: string | null = null) =>
    `data: ${JSON.stringify({ choices: [{ delta, finish_reason }] })}\n\n`;
  // One event for each character cuts the marks at every possible place. The last event has no
  // content, only the reason for the end.
  const events =
    text
      .split('')
      .map((content) => eventOf({ content }))
      .join('') + eventOf({}, 'stop');
  const headers = { 'content-type': 'text/event-stream' };
  const told = await separateThoughts(new Response(`${events}data: [DONE]\n\n`, { headers })).text();
  const deltas = [...told.matchAll(/^data: (\{.*)$/gm)].map(([, json]) => JSON.parse(json!).choices[0].delta);
  const join = (name: string) => deltas.map((delta) => delta[name] ?? '').join('');
  expect([join('reasoning_content'), join('content')]).toEqual([thought, said]);
  expect(told).toMatch(/data: \[DONE\]\n\n$/);
});
