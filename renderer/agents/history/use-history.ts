import { useEffect, useState } from 'react';
import { readAgentOperationFailure } from '#shared/agents/contract/operation-failure.ts';
import type {
  AgentSessionListItem,
  AgentSessionsListResponse,
} from '#shared/agents/contract/session-lists.ts';
import type { ProjectSessionContext } from '#shared/projects/project-session-contract.ts';
import { usePreference } from '../../preferences/preference.ts';
import { agentPreferences } from '../../preferences/preferences.ts';
import type { AgentDesktop } from '../conversation/agent-conversation.ts';

interface History {
  /** Null until there is something to show. */
  readonly sessions: readonly AgentSessionListItem[] | null;
  readonly failures: readonly string[];
  readonly isLooking: boolean;
  readonly look: () => void;
}

/** An agent may keep many thousands; these are enough to find something. */
const MAX_PAGES = 10;

/**
 * The past conversations of a project: at once those that were held here, and then, if the user wants that, those that
 * each agent has kept by itself.
 */
export function useHistory(
  desktop: AgentDesktop,
  project: ProjectSessionContext,
  runtimeIds: readonly string[],
): History {
  const { chatHistoryDiscoveryEnabled: isAllowed } = usePreference(agentPreferences);
  const [asked, setAsked] = useState(0);
  const [found, setFound] = useState<Omit<History, 'look'>>({
    sessions: null,
    failures: [],
    isLooking: true,
  });
  const asksAgents = isAllowed ? runtimeIds.join() : '';

  useEffect(() => {
    const stop = new AbortController();
    const request = { rootPath: project.rootPath, projectContext: project };
    const show = (next: Partial<typeof found>) => {
      if (!stop.signal.aborted) setFound((before) => ({ ...before, ...next }));
    };

    async function list(more: object = {}): Promise<AgentSessionsListResponse> {
      const answer = await desktop.listAgentSessions({ ...request, ...more });
      const refused = readAgentOperationFailure(answer);
      if (refused) throw new Error(refused.message);
      return answer as AgentSessionsListResponse;
    }

    async function askAgent(runtimeId: string): Promise<string | null> {
      try {
        let cursor: string | undefined;
        for (let page = 0; page < MAX_PAGES && !stop.signal.aborted; page += 1) {
          const { discovery } = await list({ runtimeId, discoverNative: true, ...(cursor && { cursor }) });
          if (discovery.nextCursor === null) break;
          cursor = discovery.nextCursor;
        }
        return null;
      } catch (error) {
        return error instanceof Error ? error.message : String(error);
      }
    }

    async function look(): Promise<void> {
      show({ sessions: (await list()).sessions, failures: [], isLooking: true });
      const failures = await Promise.all(asksAgents.split(',').filter(Boolean).map(askAgent));
      show({
        sessions: (await list()).sessions,
        failures: failures.filter((each) => each !== null),
        isLooking: false,
      });
    }

    look().catch((error: Error) => show({ failures: [error.message], isLooking: false }));
    return () => stop.abort();
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- each time somebody asks
  }, [desktop, project, asksAgents, asked]);
  return { ...found, look: () => setAsked((count) => count + 1) };
}
