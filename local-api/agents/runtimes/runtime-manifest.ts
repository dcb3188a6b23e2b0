import { sanitizeAgentRuntimeDescriptor } from '#shared/agents/contract/runtime-descriptor.ts';
import type { AgentRuntimeDescriptor, AgentRuntimeReadiness } from '#shared/agents/contract/runtime.ts';
import type { AgentRuntimeId } from '#shared/agents/contract/validation.ts';
import type { AgentRuntimeAdapter, AgentRuntimeAdapterOptions } from './runtime-port.ts';

/* Who a runtime is. How it is started belongs to its discovery and its adapter, and stays with them. */

type Owner = 'marrovek' | 'runtime' | 'user-provider';

export interface AgentRuntimeManifest {
  readonly id: AgentRuntimeId;
  readonly displayName: string;
  readonly description?: string;
  readonly iconKey?: string;
  /** Higher ones come first. */
  readonly priority?: number;
  readonly execution: {
    readonly kind: 'managed-local-process' | 'local-process' | 'sdk-mediated-process' | 'remote-service';
    readonly distribution: 'bundled' | 'user-installed' | 'managed-download' | 'remote';
    readonly controller: 'bundled-adapter' | 'bundled-sdk' | 'remote-client';
  };
  readonly protocol: {
    readonly kind: 'acp' | 'app-server' | 'agent-sdk' | 'rpc' | 'http-api';
    readonly transport: 'stdio-json-rpc' | 'stdio-jsonl' | 'in-process-sdk' | 'https';
  };
  readonly integration: {
    readonly kind:
      | 'managed-harness'
      | 'specialized-native'
      | 'native-protocol'
      | 'compatibility-bridge'
      | 'user-defined';
    readonly adapter: 'specialized' | 'generic-acp' | 'custom';
  };
  readonly trust: {
    readonly level: 'bundled-verified' | 'first-party' | 'reviewed-bridge' | 'user-defined';
    readonly publisher: string;
  };
  readonly ownership: {
    readonly harness: Owner;
    readonly credentials: readonly Owner[];
    readonly models: Owner;
    readonly billing: readonly Owner[];
    readonly session: Owner;
  };
  readonly source?: string;
  readonly compatibility?: string;
}

/** What a discovery has found. It stays outside the page, which gets the readiness alone. */
export interface AgentRuntimeFinding extends AgentRuntimeReadiness {
  readonly executablePath: string | null;
  /** Arguments that come before the runtime's own. */
  readonly argsPrefix?: readonly string[];
  readonly invokedAs?: string | null;
  readonly environment: Readonly<Record<string, string | undefined>>;
  /** Whether the user is signed in shows only when the agent is started. */
  readonly inspectionFallback?: 'runtime-handshake';
}

/** Runs an agent's program for a moment, and tells what it says. */
export type AskProgram = (
  args: readonly string[],
  timeoutMs?: number,
) => Promise<{ readonly code: number | null; readonly text: string }>;

/** One kind of agent that the system can drive. */
export interface AgentRuntimeDefinition {
  readonly manifest: AgentRuntimeManifest;
  /** Older programs speak otherwise. */
  readonly minimumVersion?: string;
  /** Set while a program only says what it can do. */
  readonly probeEnvironment?: Readonly<Record<string, string>>;
  /** Fails for a program that cannot be used, where it can say so itself before a conversation begins. */
  checkProgram?(ask: AskProgram): Promise<void>;
  createAdapter(options: AgentRuntimeAdapterOptions): AgentRuntimeAdapter;
  dispose?(): Promise<void> | void;
  hasActiveResources?(): boolean;
}

export function runtimeDescriptorFromManifest(manifest: AgentRuntimeManifest): AgentRuntimeDescriptor {
  return sanitizeAgentRuntimeDescriptor({
    ...manifest,
    kind: manifest.integration.kind,
    distribution: manifest.execution.distribution,
  });
}
