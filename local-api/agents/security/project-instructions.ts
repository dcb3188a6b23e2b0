import { realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { codedError } from '#shared/coded-error.ts';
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
    const refusal = (reason: string, cause?: unknown) =>
      codedError('INSTRUCTIONS_REFUSED', `${source} ${reason}`, cause);
    if (!isSameOrInsidePath(root, file)) throw refusal('resolves outside the authorized workspace.');
    const status = await stat(file);
    if (!status.isFile()) throw refusal('must resolve to a regular file.');
    if (status.size > MAX_BYTES) throw refusal('exceeds the 256 KB project-instruction limit.');
    const bytes = await readRegularFile(file, MAX_BYTES).catch((error: unknown) => {
      throw refusal('changed while it was being authorized.', error);
    });
    if (bytes.includes(0)) throw refusal('is not a valid text instruction file.');
    const text = bytes.toString('utf8');
    return text.trim() === '' ? null : { source, text };
  }
  return null;
}

/** An agent is told once what its project asks of it, and again when that has changed or may be forgotten. */
export function createInstructionReminder(load: () => Promise<ProjectInstructions | null>) {
  let known: string | null = null;
  return {
    /** Null when the agent knows them already. */
    async next(): Promise<ProjectInstructions | null> {
      const instructions = await load();
      if (!instructions || instructions.text === known) return null;
      known = instructions.text;
      return instructions;
    },
    /** All but what the agent was told for good. */
    forget: (lasting: string | null = null) => void (known = lasting),
  };
}
