import { useEffect, useState, type ReactNode } from 'react';

interface ElapsedTimeProps {
  /** A time such as that of `Date.now`. */
  readonly since: number;
  /** What is over sooner needs no clock. */
  readonly shownFromMs: number;
}

/** A clock beside something that takes its time, such as "1:12". */
export function ElapsedTime({ since, shownFromMs }: ElapsedTimeProps): ReactNode {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  const elapsed = now - since;
  return elapsed >= shownFromMs && <time aria-hidden>{formatClock(elapsed)}</time>;
}

function formatClock(milliseconds: number): string {
  const seconds = Math.floor(milliseconds / 1000);
  const pad = (value: number) => String(value).padStart(2, '0');
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60];
  return `${hours > 0 ? `${hours}:${pad(minutes)}` : minutes}:${pad(seconds % 60)}`;
}
