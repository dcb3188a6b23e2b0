import { homedir as userHome } from 'node:os';
import { readUserCommandEnvironment, type EnvironmentSnapshot } from './command-environment.ts';

/** What the search for installed programs sees of the machine. */
export interface ExecutableDiscoveryPort {
  readonly nodePlatform: string;
  readonly homedir: string;
  /**
   * Reads the user's variables afresh, so that a program installed a moment ago is found. That runs a shell with all its
   * start-up files, so whoever asks meanwhile gets the same answer.
   */
  captureEnvironment(): Promise<EnvironmentSnapshot>;
}

export function createExecutableDiscoveryPort({
  nodePlatform = process.platform,
  homedir = userHome(),
}: Partial<Pick<ExecutableDiscoveryPort, 'nodePlatform' | 'homedir'>> = {}): ExecutableDiscoveryPort {
  let reading: Promise<EnvironmentSnapshot> | null = null;

  function captureEnvironment(): Promise<EnvironmentSnapshot> {
    reading ??= readUserCommandEnvironment({ homedir, platform: nodePlatform }).finally(
      () => (reading = null),
    );
    return reading;
  }

  return Object.freeze({ nodePlatform, homedir, captureEnvironment });
}
