import { homedir as userHome } from 'node:os';
import { setTimeout as delay } from 'node:timers/promises';
import { readUserCommandEnvironment, type EnvironmentSnapshot } from './command-environment.ts';

/** What the search for installed programs sees of the machine. */
export interface ExecutableDiscoveryPort {
  readonly nodePlatform: string;
  readonly homedir: string;
  /**
   * Reads the user's variables afresh, so that a program installed a moment ago is found. That runs a shell with all its
   * start-up files, so whoever asks meanwhile gets the same answer. One that is slow or fails gives what it gave before.
   */
  captureEnvironment(): Promise<EnvironmentSnapshot>;
  /** What the user's shell gave last, without a wait. After a minute it is read anew beside that, which is told. */
  recallEnvironment(onRenewed?: () => void): Promise<EnvironmentSnapshot>;
}

/** Somebody waits, and what the shell gave before is nearly always still right. */
const SLOW_MS = 4_000;
const RECENT_MS = 60_000;

export function createExecutableDiscoveryPort({
  nodePlatform = process.platform,
  homedir = userHome(),
}: Partial<Pick<ExecutableDiscoveryPort, 'nodePlatform' | 'homedir'>> = {}): ExecutableDiscoveryPort {
  let reading: Promise<EnvironmentSnapshot> | null = null;
  let known: EnvironmentSnapshot | null = null;
  let knownSince = 0;

  async function read(): Promise<EnvironmentSnapshot> {
    const snapshot = await readUserCommandEnvironment({ homedir, platform: nodePlatform });
    if (snapshot.complete) [known, knownSince] = [snapshot, performance.now()];
    return known ?? snapshot;
  }

  function readOnce(): Promise<EnvironmentSnapshot> {
    reading ??= read().finally(() => (reading = null));
    return reading;
  }

  async function captureEnvironment(): Promise<EnvironmentSnapshot> {
    const fresh = readOnce();
    return known ? Promise.race([fresh, delay(SLOW_MS, known, { ref: false })]) : fresh;
  }

  async function recallEnvironment(onRenewed?: () => void): Promise<EnvironmentSnapshot> {
    const before = known;
    if (!before) return readOnce();
    if (performance.now() - knownSince > RECENT_MS) {
      void readOnce().then((fresh) => fresh === before || onRenewed?.());
    }
    return before;
  }

  return Object.freeze({ nodePlatform, homedir, captureEnvironment, recallEnvironment });
}
