import { useSyncExternalStore } from 'react';

/* What the address of a test screen says beside its name. */

const readOption = (name: string) => new URLSearchParams(location.search).get(name);

/** Has a screen drawn anew when its driver goes to another address without loading the page. */
export function useAddress(): void {
  useSyncExternalStore(subscribeToAddress, () => location.search);
}

function subscribeToAddress(listener: () => void): () => void {
  addEventListener('popstate', listener);
  return () => removeEventListener('popstate', listener);
}

export function readText(name: string, fallback: string): string {
  return readOption(name) || fallback;
}

export function readChoice<Choice extends string>(
  name: string,
  choices: readonly Choice[],
  fallback: Choice,
): Choice {
  return choices.find((choice) => choice === readOption(name)) ?? fallback;
}

/** A whole number above 0; whatever follows its digits does not count. */
export function readCount(name: string, fallback: number): number {
  const count = Number.parseInt(readOption(name) ?? '', 10);
  return count > 0 ? count : fallback;
}

export function isSwitchedOn(name: string): boolean {
  return readOption(name) === 'true';
}
