/*
 * Replaces both waiting functions on Vitest's shared `vi`, so that a call without its own time
 * limit gets WAIT_MS.
 */
import { vi } from 'vitest';
import { WAIT_MS } from './patience.ts';

/**
 * Taken before the replacement; otherwise the new functions would call themselves.
 */
const { waitFor, waitUntil } = vi;
vi.waitFor = (callback, options) => waitFor(callback, patient(options));
vi.waitUntil = (callback, options) => waitUntil(callback, patient(options));

function patient<Options extends object>(options: number | Options | undefined): number | Options {
  return typeof options === 'object' ? { timeout: WAIT_MS, ...options } : (options ?? WAIT_MS);
}
