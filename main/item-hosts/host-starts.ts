/** Hosts start a few at a time: many at once would each take as long as all of them together. */
export interface HostStarts {
  /** Runs `start` when there is room, in the order asked. */
  run<Result>(start: () => Promise<Result>): Promise<Result>;
}

const CONCURRENT_STARTS = 4;

export function createHostStarts(): HostStarts {
  const waiting: (() => void)[] = [];
  let starting = 0;

  async function run<Result>(start: () => Promise<Result>): Promise<Result> {
    if (starting === CONCURRENT_STARTS) await new Promise<void>((resolve) => void waiting.push(resolve));
    else starting += 1;
    try {
      return await start();
    } finally {
      const next = waiting.shift();
      if (next) next();
      else starting -= 1;
    }
  }

  return Object.freeze({ run });
}
