/*
 * Ties the built-in agent's manifest to the function that builds its adapter.
 */
import { connectionError } from '#shared/agents/models/connection-error.ts';
import type { AgentRuntimeDefinition } from '../runtime-manifest.ts';
import { createBuiltInAgentAdapter } from './built-in-agent-adapter.ts';
import { MARROVEK_AGENT_RUNTIME_MANIFEST } from './built-in-agent-manifest.ts';

/** The agent for everybody who has a model and no agent. */
export const BUILT_IN_AGENT_RUNTIME: AgentRuntimeDefinition = {
  manifest: MARROVEK_AGENT_RUNTIME_MANIFEST,
  createAdapter(options) {
    // The adapter needs the port for each model it borrows, so a missing one fails here, before
    // anything is built.
    if (!options.modelConnections) throw connectionError('AUTHORITY_REQUIRED');
    return createBuiltInAgentAdapter(options, options.modelConnections);
  },
};
