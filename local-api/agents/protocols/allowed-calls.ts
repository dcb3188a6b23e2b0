import type { Fields } from '#shared/fields.ts';

/*
 * What the user has allowed for the rest of a conversation. Agents would allow more: every tool of a server, or all that
 * begins like a command. So they are only ever told "once", and asked again they get their answer from here.
 */

export interface AgentCall {
  readonly tool: string;
  readonly input: Fields;
  /** Of a file that it changes: all changes of that one are alike. */
  readonly changedPath?: string | null;
}

/** Whichever agent asks, for the kinds of calls that all of them have. */
export const APPROVAL_TITLES: ReadonlyMap<string, string> = new Map([
  ['command', 'Run command'],
  ['file-change', 'Apply file changes'],
]);

/** What was shown cut is allowed only once. */
const MAX_SHOWN = 32_768;

export function createAllowedCalls() {
  const allowed = new Set<string>();
  return {
    has: (call: AgentCall) => allowed.has(scopeOf(call)),
    add: (call: AgentCall) => void allowed.add(scopeOf(call)),
    canAdd: (call: AgentCall) => scopeOf(call).length <= MAX_SHOWN,
  };
}

function scopeOf({ tool, input, changedPath }: AgentCall): string {
  if (changedPath) return `change ${changedPath}`;
  // The model describes the same call in other words each time.
  return `${tool} ${JSON.stringify({ ...input, description: undefined })}`;
}
