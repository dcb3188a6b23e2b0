/** False for whoever has asked the system for less of it. */
export function hasMotion(): boolean {
  return !matchMedia('(prefers-reduced-motion: reduce)').matches;
}
