import { useSyncExternalStore } from 'react';

const MINUTE_MS = 60_000;

/** The day on which the user looks, such as "Fri Mar 06 2026": another one after midnight, and after a night of sleep. */
export function useToday(): string {
  return useSyncExternalStore(everyMinute, () => new Date().toDateString());
}

function everyMinute(look: () => void): () => void {
  const timer = setInterval(look, MINUTE_MS);
  return () => clearInterval(timer);
}
