import { stat } from 'node:fs/promises';
import type { AgentProgram } from '#local-api/agents/runtimes/agent-runtime.ts';
import { isRecent } from '#shared/is-recent.ts';

/** The programs of the agents, ready to be started. */
export interface KnownPrograms {
  /** Fails with what is missing. */
  find(runtimeId: string): Promise<AgentProgram>;
  /** Something is wrong with it: the next search looks afresh. */
  forget(runtimeId: string): void;
}

interface Known {
  readonly since: number;
  readonly search: Promise<{
    readonly program: AgentProgram;
    /** Changes with the program's file. */
    readonly stamp: string;
  }>;
}

const KNOWN_MS = 5 * 60_000;

/** Remembers what a search has found: it runs the start-up files of the user's shell, and the program itself. */
export function createKnownPrograms(look: KnownPrograms['find']): KnownPrograms {
  const known = new Map<string, Known>();

  async function find(runtimeId: string): Promise<AgentProgram> {
    const last = known.get(runtimeId);
    if (last && isRecent(last.since, KNOWN_MS)) {
      const { program, stamp } = await last.search;
      if ((await stampOf(program)) === stamp) return program;
    }
    const search = look(runtimeId).then(async (program) => ({ program, stamp: await stampOf(program) }));
    const entry = { search, since: Date.now() };
    known.set(runtimeId, entry);
    try {
      return (await search).program;
    } catch (error) {
      if (known.get(runtimeId) === entry) known.delete(runtimeId);
      throw error;
    }
  }

  return Object.freeze({ find, forget: (runtimeId: string) => void known.delete(runtimeId) });
}

async function stampOf({ executablePath }: AgentProgram): Promise<string> {
  const { mtimeMs, size } = await stat(executablePath).catch(() => ({ mtimeMs: 0, size: 0 }));
  return `${mtimeMs}/${size}`;
}
