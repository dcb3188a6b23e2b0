/** A slow or stuck file system must not pile up work while programs are looked for. */
const discoveryIoPolicy = Object.freeze({ maxPendingTasks: 16, timeoutMs: 1_500 });

class DiscoveryIoError extends Error {
  override name = 'DiscoveryIoError';
  readonly code: 'filesystem-busy' | 'filesystem-timeout' | 'filesystem-cancelled';

  constructor(code: DiscoveryIoError['code']) {
    super('Installation filesystem check is incomplete.');
    this.code = code;
  }
}

let pendingTasks = 0;

/** Runs one look at the file system. All callers of this process share one budget. */
export async function runDiscoveryIo<Result>(
  task: () => Result | Promise<Result>,
  { signal, timeoutMs = discoveryIoPolicy.timeoutMs }: { signal?: AbortSignal; timeoutMs?: number } = {},
): Promise<Result> {
  signal?.throwIfAborted();
  if (pendingTasks === discoveryIoPolicy.maxPendingTasks) throw new DiscoveryIoError('filesystem-busy');

  // A task that nobody waits for any more still holds its place: it may not be interruptible.
  pendingTasks += 1;
  const running = Promise.resolve()
    .then(task)
    .finally(() => void (pendingTasks -= 1));
  const given = Promise.withResolvers<never>();
  const timer = setTimeout(() => given.reject(new DiscoveryIoError('filesystem-timeout')), timeoutMs).unref();
  const cancel = () => given.reject(signal?.reason ?? new DiscoveryIoError('filesystem-cancelled'));
  signal?.addEventListener('abort', cancel, { once: true });
  try {
    return await Promise.race([running, given.promise]);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', cancel);
  }
}
