import { vi } from 'vitest';

/** Whoever waits for something in a test goes on as soon as it is there; a loaded machine may take this long. */
const WAIT_MS = 15_000;

const { waitFor, waitUntil } = vi;
vi.waitFor = (callback, options) => waitFor(callback, patient(options));
vi.waitUntil = (callback, options) => waitUntil(callback, patient(options));

function patient<Options extends object>(options: number | Options | undefined): number | Options {
  return typeof options === 'object' ? { timeout: WAIT_MS, ...options } : (options ?? WAIT_MS);
}
