import fs from 'node:fs/promises';
import os from 'node:os';
import { readUserCommandEnvironment, type EnvironmentSnapshot } from './command-environment.ts';
import type { Environment } from './process-invocation.ts';

/** What the search for installed programs sees of the machine. */
export interface ExecutableDiscoveryPort {
  readonly nodePlatform: string;
  readonly env: Environment;
  readonly homedir: string;
  readonly fsModule: typeof fs;
  /** Read afresh at each call, so that a program installed a moment ago is found. */
  captureEnvironment(options?: { signal?: AbortSignal }): Promise<EnvironmentSnapshot>;
}

interface DiscoveryOptions extends Partial<Omit<ExecutableDiscoveryPort, 'captureEnvironment'>> {
  readonly readEnvironment?: typeof readUserCommandEnvironment;
}

export function createExecutableDiscoveryPort({
  nodePlatform = process.platform,
  env = process.env,
  homedir = os.homedir(),
  fsModule = fs,
  readEnvironment = readUserCommandEnvironment,
}: DiscoveryOptions = {}): ExecutableDiscoveryPort {
  return Object.freeze({
    nodePlatform,
    env,
    homedir,
    fsModule,
    captureEnvironment: ({ signal }: { signal?: AbortSignal } = {}) =>
      readEnvironment({ env, homedir, platform: nodePlatform, signal }),
  });
}
