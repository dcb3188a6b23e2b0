import type { AgentActivityEvent } from '#shared/agent-activity/agent-activity.ts';
import type { HookPayload } from '#shared/agent-activity/hook-frame.ts';

type Operation = AgentActivityEvent['operation'];

/** Which kind of tool it is, by its name in small letters. The first that matches counts. */
const TOOL_GROUPS: readonly (readonly [Operation, RegExp])[] = [
  ['command', /^(bash|shell|terminal|exec|exec_command|unified_exec)$/],
  ['subagent', /^(agent|task|delegate_task|spawn_agent)$/],
  ['file.delete', /(delete|remove|unlink).*(file|path)|^delete$/],
  ['file.move', /(move|rename).*(file|path)/],
  ['file.write', /write|edit|patch|replace|create|save/],
  ['file.search', /grep|glob|search|find|list_files/],
  ['file.read', /read|view|open|get/],
];

export function findToolOperation({ toolName, input }: HookPayload): Operation {
  const name = toolName.toLowerCase();
  const operation = TOOL_GROUPS.find(([, names]) => names.test(name))?.[0] ?? 'tool';
  return operation === 'command' && Array.isArray(input['read_paths']) ? 'file.read' : operation;
}

/** The files that the tool works on, as the agent has named them; none for what is no work on files. */
export function listToolFiles(operation: Operation, { input }: HookPayload): readonly string[] {
  return operation.startsWith('file.') ? Object.values(input).flat() : [];
}
