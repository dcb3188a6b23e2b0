import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { allowMissing } from '../../files/allow-missing.ts';
import { isSameOrInsidePath } from '../../files/path-policy.ts';
import { readRegularFile } from '../../files/regular-file.ts';
import type { ProjectInstructions } from './prompt-wrapping.ts';

const MAX_BYTES = 256 * 1024;

/** What a project tells agents: the first of these files that it has. Nothing outside the project is read. */
export async function loadProjectInstructions(
  workspaceRoot: string,
  names: readonly string[],
): Promise<ProjectInstructions | null> {
  const root = await realpath(workspaceRoot);
  for (const source of names) {
    const file = await realpath(path.join(root, source)).catch(allowMissing);
    if (file === null) continue;
    if (!isSameOrInsidePath(root, file)) {
      throw new Error(`${source} resolves outside the authorized workspace.`);
    }
    return { source, text: (await readRegularFile(file, MAX_BYTES)).toString('utf8') };
  }
  return null;
}

/** An agent is told once what its project asks of it, and again when that has changed or may be forgotten. */
export function createInstructionReminder(load: () => Promise<ProjectInstructions | null>) {
  let told: string | null = null;
  return {
    /** Null when the agent knows them already. */
    async next(): Promise<ProjectInstructions | null> {
      const instructions = await load();
      if (!instructions || instructions.text === told) return null;
      told = instructions.text;
      return instructions;
    },
    forget: () => void (told = null),
  };
}
