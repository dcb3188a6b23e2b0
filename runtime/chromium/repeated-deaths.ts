const MOST_DEATHS = 3;
const DEATHS_MS = 60_000;

/** To call at each death: true when there were so many lately that another start will not help. */
export function createDeathCount(): () => boolean {
  let deaths: readonly number[] = [];
  return () => {
    const now = performance.now();
    deaths = [...deaths.filter((death) => now - death < DEATHS_MS), now];
    return deaths.length > MOST_DEATHS;
  };
}
