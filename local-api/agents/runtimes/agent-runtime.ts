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
  /**
   * Whether it has an account, a key or a model to work with; false when it cannot tell. Fails as a conversation would
   * that finds nothing of them. It neither signs in nor asks a server where the program can do without.
   */
  checkAccount?(ask: AskProgram, environment: Environment): Promise<boolean>;
  /** Started without an account, it would open the page for signing in. So that is checked first. */
  readonly signsInByItself?: boolean;
  /** Names the store in which the program keeps its conversations when it has these variables. */
  historySource(environment: Environment): string;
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
