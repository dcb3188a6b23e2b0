import { stat } from 'node:fs/promises';
import type { AgentRuntimeFinding } from '#local-api/agents/runtimes/runtime-manifest.ts';

/** The programs of the agents, ready to be started. */
export interface KnownPrograms {
  /** Fails with what is missing. */
  find(runtimeId: string): Promise<AgentRuntimeFinding>;
  /** Something is wrong with it: the next search looks afresh. */
  forget(runtimeId: string): void;
}

interface Known {
  readonly until: number;
  readonly search: Promise<{
    readonly finding: AgentRuntimeFinding;
    /** Changes with the program's file. */
    readonly stamp: string;
  }>;
}

const KNOWN_MS = 5 * 60_000;

/** Remembers what a search has found: it runs the start-up files of the user's shell, and the program itself. */
export function createKnownPrograms(look: KnownPrograms['find']): KnownPrograms {
  const known = new Map<string, Known>();

  async function find(runtimeId: string): Promise<AgentRuntimeFinding> {
    const last = known.get(runtimeId);
    if (last && Date.now() < last.until) {
      const { finding, stamp } = await last.search;
      if ((await stampOf(finding)) === stamp) return finding;
    }
    const search = look(runtimeId).then(async (finding) => ({ finding, stamp: await stampOf(finding) }));
    const entry = { search, until: Date.now() + KNOWN_MS };
    known.set(runtimeId, entry);
    try {
      return (await search).finding;
    } catch (error) {
      if (known.get(runtimeId) === entry) known.delete(runtimeId);
      throw error;
    }
  }

  return Object.freeze({ find, forget: (runtimeId: string) => void known.delete(runtimeId) });
}

async function stampOf({ executablePath }: AgentRuntimeFinding): Promise<string> {
  const { mtimeMs, size } = await stat(executablePath ?? '').catch(() => ({ mtimeMs: 0, size: 0 }));
  return `${mtimeMs}/${size}`;
}
