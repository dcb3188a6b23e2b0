import path from 'node:path';

/*
 * Programs are looked for in folders that may belong to a network which is gone. A process has few threads for all
 * files: were they stuck there, nothing could be saved. So there are never more than two looks at a time, and a folder
 * that does not answer is left alone until it does.
 */
const MAX_LOOKS = 2;
const PATIENCE_MS = 5_000;

export class DiscoveryIoError extends Error {
  override name = 'DiscoveryIoError';
  readonly code: 'filesystem-busy' | 'filesystem-timeout';

  constructor(code: DiscoveryIoError['code']) {
    super('Installation filesystem check is incomplete.');
    this.code = code;
  }
}

/** The folder of each look that has not answered in time. Such a look still keeps its place. */
const silentFolders: string[] = [];
let looks = 0;
let change = Promise.withResolvers<void>();

/**
 * Runs one short look at a file. Fails with "filesystem-timeout" when its folder does not answer, and with
 * "filesystem-busy" when nothing else can be looked at either.
 */
export async function lookAtFile<Result>(
  file: string,
  look: () => Promise<Result>,
  patienceMs = PATIENCE_MS,
): Promise<Result> {
  const folder = path.dirname(file);
  while (looks === MAX_LOOKS) {
    if (silentFolders.length === MAX_LOOKS) throw new DiscoveryIoError('filesystem-busy');
    await change.promise;
  }
  if (silentFolders.includes(folder)) throw new DiscoveryIoError('filesystem-timeout');

  looks += 1;
  let isOver = false;
  let isSilent = false;
  const running = look().finally(() => {
    isOver = true;
    looks -= 1;
    if (isSilent) silentFolders.splice(silentFolders.indexOf(folder), 1);
    tellChange();
  });
  const late = Promise.withResolvers<never>();
  function giveUp(): void {
    if (isOver) return;
    isSilent = true;
    silentFolders.push(folder);
    tellChange();
    late.reject(new DiscoveryIoError('filesystem-timeout'));
  }
  // A process that was held up itself reads only then what has been answered meanwhile.
  const timer = setTimeout(() => setImmediate(giveUp), patienceMs);
  try {
    return await Promise.race([running, late.promise]);
  } finally {
    clearTimeout(timer);
  }
}

function tellChange(): void {
  change.resolve();
  change = Promise.withResolvers();
}
