/** Something that goes wrong once, or as often as it says. */
export interface Failure {
  /** Part of the method and path, such as `POST /projects/` or `git-receive-pack`. */
  readonly call: string;
  /** So many calls pass before. */
  readonly skip?: number;
  readonly times?: number;
  readonly delayMs?: number;
  /** The call waits for this. */
  readonly until?: Promise<unknown>;
  /** Refuses with this status, without having done anything. */
  readonly status?: number;
  readonly code?: string;
  /** A page instead of the answer, as from a proxy on the way; with the status, or else 200. */
  readonly page?: string;
  /** Sends the caller on with 307, body and all. */
  readonly redirect?: string;
  /**
   * Cuts the connection: before anything is done, after it is done but before anybody hears of it, or when so many bytes
   * of the request have arrived.
   */
  readonly cut?: 'before' | 'after' | number;
}

export interface Failures {
  add(failure: Failure): void;
  /** Null when the call may go well. */
  take(call: string): Failure | null;
  clear(): void;
}

export function createFailures(): Failures {
  let waiting: { readonly failure: Failure; skip: number; times: number }[] = [];
  return {
    add(failure) {
      waiting.push({ failure, skip: failure.skip ?? 0, times: failure.times ?? 1 });
    },
    take(call) {
      const next = waiting.find(({ failure }) => call.includes(failure.call));
      if (!next) return null;
      if (next.skip > 0) {
        next.skip -= 1;
        return null;
      }
      next.times -= 1;
      if (next.times <= 0) waiting = waiting.filter((one) => one !== next);
      return next.failure;
    },
    clear: () => void (waiting = []),
  };
}
