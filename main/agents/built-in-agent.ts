import path from 'node:path';
import {
  createWorkerProgram,
  type WorkerProgram,
} from '#local-api/agents/runtimes/built-in/worker-program.ts';
import type { DesktopRuntime } from '#runtime/port.ts';
import type { Platform } from '../platform/platform.ts';

interface BuiltInAgentSetup {
  readonly runtime: Pick<DesktopRuntime, 'facts'>;
  readonly userDataPath: string;
  readonly platform: Pick<Platform, 'executableDiscovery'>;
}

/** The agent that comes with the application. */
export function startBuiltInAgent({ runtime, userDataPath, platform }: BuiltInAgentSetup): WorkerProgram {
  const { folders, scriptProgram, scriptSwitch } = runtime.facts;
  return createWorkerProgram({
    scriptProgram,
    scriptSwitch,
    workerPath: path.join(folders.application, 'out/utility/built-in-agent-worker.js'),
    profilePath: path.join(userDataPath, 'agent-runtime/marrovek-agent'),
    readEnvironment: async () => (await platform.executableDiscovery.recallEnvironment()).environment,
  });
}
