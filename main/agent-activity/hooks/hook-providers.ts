import type { AgentActivityEvent } from '#shared/agent-activity/agent-activity.ts';

/** An agent program whose hooks can tell what it does. */
export interface HookProvider {
  readonly providerId: string;
  readonly displayName: string;
  /** What its events mean, by their names in small letters. */
  readonly meanings: Readonly<Record<string, AgentActivityEvent['phase'] | 'session-ended'>>;
  /** Where the application registers the hook. Null for programs where users do that themselves. */
  readonly config: HookConfigForm | null;
}

export interface HookConfigForm {
  /** In the home folder. */
  readonly file: string;
  /** The events that the hook is registered for, with what narrows down each. */
  readonly events: Readonly<Record<string, { readonly matcher?: string }>>;
  /** "groups": an event has groups, and those have the hooks. "list": an event has the hooks. */
  readonly layout: 'groups' | 'list';
  /** The form of the file, where it names one. */
  readonly version?: number;
}

const CURSOR_TOOLS = { matcher: 'Read|Write|Grep|Delete' };

/** In the order in which the settings list them. */
export const HOOK_PROVIDERS: readonly HookProvider[] = [
  {
    providerId: 'codex',
    displayName: 'Codex',
    meanings: { pretooluse: 'started', posttooluse: 'completed', sessionend: 'session-ended' },
    config: {
      file: '.codex/hooks.json',
      events: { PreToolUse: {}, PostToolUse: {}, SessionEnd: {} },
      layout: 'groups',
    },
  },
  {
    providerId: 'claude',
    displayName: 'Claude Code',
    meanings: {
      pretooluse: 'started',
      posttooluse: 'completed',
      posttoolusefailure: 'failed',
      sessionend: 'session-ended',
    },
    config: {
      file: '.claude/settings.json',
      events: { PreToolUse: {}, PostToolUse: {}, PostToolUseFailure: {}, SessionEnd: {} },
      layout: 'groups',
    },
  },
  {
    providerId: 'cursor',
    displayName: 'Cursor Agent CLI',
    meanings: {
      pretooluse: 'started',
      beforereadfile: 'started',
      posttooluse: 'completed',
      afterfileedit: 'completed',
      posttoolusefailure: 'failed',
      sessionend: 'session-ended',
    },
    config: {
      file: '.cursor/hooks.json',
      events: {
        preToolUse: CURSOR_TOOLS,
        postToolUse: CURSOR_TOOLS,
        postToolUseFailure: CURSOR_TOOLS,
        sessionEnd: {},
      },
      layout: 'list',
      version: 1,
    },
  },
  {
    providerId: 'opencode',
    displayName: 'OpenCode',
    meanings: {
      'tool.execute.before': 'started',
      'tool.execute.after': 'completed',
      'tool.execute.error': 'failed',
    },
    config: null,
  },
  {
    providerId: 'pi',
    displayName: 'Pi Agent',
    meanings: { tool_call: 'started', tool_result: 'completed', tool_error: 'failed' },
    config: null,
  },
  {
    providerId: 'hermes',
    displayName: 'Hermes Agent',
    meanings: {
      pre_tool_call: 'started',
      post_tool_call: 'completed',
      tool_call_error: 'failed',
      on_session_end: 'session-ended',
      on_session_finalize: 'session-ended',
    },
    config: null,
  },
];

export function findHookProvider(providerId: string): HookProvider | null {
  return HOOK_PROVIDERS.find((provider) => provider.providerId === providerId) ?? null;
}
