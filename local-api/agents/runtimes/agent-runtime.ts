import type { Environment } from '../../programs/process-invocation.ts';
import type { AgentAdapter, AgentAdapterOptions } from './agent-adapter.ts';

/** One kind of agent that can take part in conversations. */
export interface AgentRuntime {
  readonly id: string;
  readonly displayName: string;
  /** Older programs speak otherwise. */
  readonly minimumVersion?: string;
  /** Set while a program only says what it can do. */
  readonly probeEnvironment?: Readonly<Record<string, string>>;
  /** Fails for a program that cannot be used, where it can say so itself before a conversation begins. */
  checkProgram?(ask: AskProgram): Promise<void>;
  createAdapter(options: AgentAdapterOptions): AgentAdapter;
}

/** An agent's program, ready to be started. */
export interface AgentProgram {
  readonly executablePath: string;
  /** Arguments that come before the agent's own. */
  readonly argsPrefix?: readonly string[];
  readonly environment: Environment;
  readonly version: string;
}

/** Runs an agent's program for a moment, and tells what it says. */
export type AskProgram = (
  args: readonly string[],
  timeoutMs?: number,
) => Promise<{ readonly code: number | null; readonly text: string }>;
