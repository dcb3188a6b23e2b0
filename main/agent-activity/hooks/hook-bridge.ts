import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { writeDurableFile } from '#local-api/files/durable-file.ts';
import { quotePosixShellArgument } from '#shared/quote-posix-shell-argument.ts';
import type { RuntimeFacts } from '#runtime/port.ts';

/**
 * The program that agents run to report. Its copy in the folder of the user's data stays where it is when the
 * application moves or is replaced.
 */
export interface HookBridge {
  /** The copy as command lines name it. Whatever runs this, it is the application's own hook. */
  readonly quotedPath: string;
  commandFor(providerId: string): string;
  isCurrent(): Promise<boolean>;
  /** Makes the copy anew when it is not that of this application. */
  ensureCurrent(): Promise<void>;
}

const FILE = 'marrovek-agent-hook.mjs';

export function createHookBridge(
  { folders, scriptProgram, scriptSwitch }: RuntimeFacts,
  userDataPath: string,
): HookBridge {
  const source = path.join(folders.application, 'out', FILE);
  const installed = path.join(userDataPath, 'agent-activity/bridge/current', FILE);
  const isWindows = process.platform === 'win32';
  const quote = isWindows ? (word: string) => `"${word}"` : quotePosixShellArgument;
  const quotedPath = quote(installed);
  const setSwitch = isWindows ? `set "${scriptSwitch}=1" && ` : `/usr/bin/env ${scriptSwitch}=1 `;
  const command = `${scriptSwitch === null ? '' : setSwitch}${quote(scriptProgram)} ${quotedPath}`;

  async function isCurrent(): Promise<boolean> {
    const [ours, copy] = await Promise.all([readFile(source), readFile(installed).catch(() => null)]);
    return copy !== null && ours.equals(copy);
  }

  return Object.freeze({
    quotedPath,
    commandFor: (providerId: string) => `${command} --provider ${providerId}`,
    isCurrent,
    async ensureCurrent() {
      if (!(await isCurrent())) await writeDurableFile(installed, await readFile(source, 'utf8'));
    },
  });
}
