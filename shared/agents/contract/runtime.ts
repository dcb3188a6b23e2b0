import type { ModelConnection } from '../models/model-connections.ts';

/* What a page knows of the agent that it talks to: who it is, what it can do, and what can be chosen. */

/** Nothing else of its program reaches the page: no path, no command, no environment. */
export interface AgentDescriptor {
  readonly id: string;
  readonly displayName: string;
  readonly version: string;
}

export interface AgentOffer {
  readonly models: readonly AgentModel[];
  readonly modes: readonly AgentMode[];
  readonly commands: readonly AgentCommand[];
  readonly capabilities: AgentCapabilities;
}

export interface AgentCapabilities {
  /** It copies conversations. */
  readonly fork: boolean;
  /** It also copies only what came before a prompt. */
  readonly forkBeforePrompt?: boolean;
  /** It makes room by summarising what was said. */
  readonly compaction: boolean;
  /** It hears what is said during a turn. */
  readonly steer: boolean;
  /** Then, too, it takes files. */
  readonly steerWithFiles: boolean;
  /** Of one picture; 0 for an agent that sees none. Other files it reads itself. */
  readonly maxPictureBytes: number;
  /** What was said can be read, but nothing can be asked. */
  readonly readOnly?: true;
}

export interface AgentModel {
  /** What a request says to choose it. */
  readonly model: string;
  readonly displayName: string;
  readonly description: string;
  readonly isDefault: boolean;
  /** Whoever computes its answers; empty for the agent's own maker. */
  readonly provider: string;
  /** How hard it can be made to think. */
  readonly variants: readonly string[];
  readonly defaultVariant: string | null;
  /** The connection of the user's that serves it. */
  readonly connectionId?: string;
  /** Where that has it. */
  readonly sourceKind?: ModelConnection['sourceKind'];
}

export interface AgentMode {
  readonly id: string;
  /** In the agent's words; empty for "agent" and "plan", which the page names itself. */
  readonly displayName: string;
  readonly description: string;
  readonly isDefault: boolean;
}

export interface AgentCommand {
  readonly name: string;
  readonly description: string;
  /** What may be written behind the name, in the agent's own words. */
  readonly argumentHint?: string;
}
