/*
 * Holds the one list of agent runtimes and looks them up by id. The list is fixed when the module
 * loads, and callers share the runtime objects in it.
 */
import type { AgentRuntime } from './agent-runtime.ts';
import { BUILT_IN_AGENT_RUNTIME } from './built-in/built-in-agent.ts';
import { CLAUDE_RUNTIME } from './claude/claude-runtime.ts';
import { CODEX_RUNTIME } from './codex/codex-runtime.ts';
import { CURSOR_RUNTIME } from './cursor/cursor-runtime.ts';
import { HERMES_RUNTIME } from './hermes/hermes-runtime.ts';
import { OPENCODE_RUNTIME } from './opencode/opencode-runtime.ts';
import { PI_RUNTIME } from './pi/pi-runtime.ts';
import { WORKBUDDY_CHINA_RUNTIME, WORKBUDDY_INTERNATIONAL_RUNTIME } from './workbuddy/workbuddy-runtimes.ts';

/** The agents that can take part in a conversation. */
const AGENT_RUNTIMES: readonly AgentRuntime[] = [
  CODEX_RUNTIME,
  CLAUDE_RUNTIME,
  OPENCODE_RUNTIME,
  PI_RUNTIME,
  CURSOR_RUNTIME,
  WORKBUDDY_CHINA_RUNTIME,
  WORKBUDDY_INTERNATIONAL_RUNTIME,
  HERMES_RUNTIME,
  BUILT_IN_AGENT_RUNTIME,
];

/**
 * Ids are compared exactly, and an unknown one gives null, which the caller has to handle. Were
 * two runtimes to share an id, the earlier in the list would win.
 */
export function findAgentRuntime(runtimeId: string): AgentRuntime | null {
  return AGENT_RUNTIMES.find(({ id }) => id === runtimeId) ?? null;
}
