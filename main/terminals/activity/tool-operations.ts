import type { AgentActivityEvent } from '#shared/agents/agent-activity.ts';
import type { HookPayload } from '#shared/agents/hook-frame.ts';

type Operation = AgentActivityEvent['operation'];
type Access = AgentActivityEvent['targets'][number]['access'];

/** A file as the agent has named it. */
export interface NamedFile {
  readonly path: string;
  readonly access: Access;
}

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

const MOVE_SOURCES = new Set(['source_path', 'old_path', 'from']);

export function findToolOperation({ toolName, input }: HookPayload): Operation {
  const name = toolName.toLowerCase();
  const operation = TOOL_GROUPS.find(([, names]) => names.test(name))?.[0] ?? 'tool';
  return operation === 'command' && Array.isArray(input['read_paths']) ? 'file.read' : operation;
}

/** The files that the tool works on; none for what is no work on files. */
export function listToolFiles(operation: Operation, { input }: HookPayload): readonly NamedFile[] {
  const accessOf = (name: string): Access | null => {
    switch (operation) {
      case 'file.read':
        return 'read';
      case 'file.search':
        return 'search';
      case 'file.write':
        return 'write';
      case 'file.delete':
        return 'delete';
      case 'file.move':
        return MOVE_SOURCES.has(name) ? 'move-from' : 'move-to';
      default:
        return null;
    }
  };
  return Object.entries(input).flatMap(([name, paths]) => {
    const access = accessOf(name);
    return access === null ? [] : [paths].flat().map((path) => ({ path, access }));
  });
}
