import {
  isLocalAgentInstallationId,
  type LocalAgentInstallationId,
} from '#shared/agents/installed/installation-ids.ts';
import { fieldsOf, listOf, parseFields, usableText } from '#shared/fields.ts';

/** What the user has decided about the coding agents of this computer. */
export interface AgentPreferences {
  /** Agents that new terminals do not offer. */
  readonly hiddenTerminalAgentIds: readonly string[];
  /** Whether past conversations are also looked for in the agents' own histories. */
  readonly chatHistoryDiscoveryEnabled: boolean;
  readonly setupSuggestions?: SetupSuggestionPreferences;
}

/** Whether to suggest agents that could be set up, and which of them no longer. */
export interface SetupSuggestionPreferences {
  readonly enabled: boolean;
  readonly dismissedSetupIds: readonly LocalAgentInstallationId[];
  /** A suggestion stays hidden until then, in milliseconds since 1970. */
  readonly snoozedUntil: Readonly<Partial<Record<LocalAgentInstallationId, number>>>;
}

const MAX_HIDDEN_AGENTS = 16;
const AGENT_ID = /^[a-z0-9][a-z0-9._-]{0,79}$/;

export function parseAgentPreferences(text: string | null | undefined): AgentPreferences {
  const { hiddenTerminalAgentIds, chatHistoryDiscoveryEnabled, setupSuggestions } = parseFields(text) ?? {};
  const hidden = listOf(hiddenTerminalAgentIds)
    .filter((id): id is string => typeof id === 'string' && AGENT_ID.test(id))
    // An earlier release had one agent where there are two now.
    .flatMap((id) => (id === 'workbuddy' ? ['workbuddy-china', 'workbuddy-international'] : id));
  return {
    hiddenTerminalAgentIds: [...new Set(hidden)].slice(0, MAX_HIDDEN_AGENTS),
    chatHistoryDiscoveryEnabled: chatHistoryDiscoveryEnabled === true,
    ...(setupSuggestions ? { setupSuggestions: parseSetupSuggestionPreferences(setupSuggestions) } : {}),
  };
}

/** What the next prompt runs with; what is missing stays as it was. */
export interface AgentRoute {
  readonly model?: string;
  readonly effort?: string;
  readonly mode?: string;
}

export function parseAgentRoutes(
  text: string | null | undefined,
): Readonly<Partial<Record<string, AgentRoute>>> {
  const routes = Object.entries(parseFields(text) ?? {}).map(([runtimeId, value]): [string, AgentRoute] => {
    const route = fieldsOf(value);
    const known = (['model', 'effort', 'mode'] as const).flatMap((name) => {
      const choice = usableText(route[name]);
      return choice === null ? [] : [[name, choice]];
    });
    return [runtimeId, Object.fromEntries(known)];
  });
  return Object.fromEntries(routes);
}

export function parseSetupSuggestionPreferences(value: unknown): SetupSuggestionPreferences {
  const { enabled, dismissedSetupIds, snoozedUntil } = fieldsOf(value);
  const snoozes = Object.entries(fieldsOf(snoozedUntil)).filter(
    ([id, time]) => isLocalAgentInstallationId(id) && Number.isSafeInteger(time) && Number(time) >= 0,
  );
  return {
    enabled: enabled !== false,
    dismissedSetupIds: [...new Set(listOf(dismissedSetupIds).filter(isLocalAgentInstallationId))],
    snoozedUntil: Object.fromEntries(snoozes),
  };
}
