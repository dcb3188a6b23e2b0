import { expect, onTestFinished, test, vi } from 'vitest';
import { requestCloudApi } from './cloud-api.ts';

test.each([
  [20_000, 7],
  [31_000, 'CLOUD_UNREACHABLE'],
])('a long answer with %j ms between its parts ends with %j', async (pauseMs, expected) => {
  vi.useFakeTimers();
  const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>();
  const service = writable.getWriter();
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (_, init) => {
    init!.signal!.addEventListener('abort', () => void service.abort().catch(() => {}));
    return new Response(readable);
  });
  onTestFinished(() => {
    vi.useRealTimers();
    vi.restoreAllMocks();
  });
  const answered = requestCloudApi('http://localhost:1/api/v1', '/tree').catch(({ code }) => code);
  for (const part of ['{ "data"', ': ', '7 }']) {
    await vi.advanceTimersByTimeAsync(pauseMs);
    await service.write(new TextEncoder().encode(part)).catch(() => {});
  }
  await service.close().catch(() => {});
  expect(await answered).toBe(expected);
});
