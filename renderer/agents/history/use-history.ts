import { useEffect, useState } from 'react';
import { failureOf, type Failure } from '#shared/coded-error.ts';
import type { AgentSessionListItem, AgentSessionPage } from '#shared/agents/contract/requests.ts';
import type { ProjectSessionContext } from '#shared/projects/project-session-contract.ts';
import { usePreference } from '../../preferences/preference.ts';
import { agentPreferences } from '../../preferences/preferences.ts';
import type { AgentDesktop } from '../conversation/agent-conversation.ts';

interface History {
  /** Null until there is something to show. */
  readonly sessions: readonly AgentSessionListItem[] | null;
  /** Why an agent's own history is missing, by the ids of the agents. */
  readonly failures: Readonly<Record<string, Failure>>;
  readonly isLooking: boolean;
  readonly hasMore: boolean;
  readonly look: () => void;
  readonly lookFurther: () => void;
}

/** Where each agent goes on; null for those that are asked for the first time. */
type Cursors = Readonly<Record<string, string | null>>;

interface Found {
  readonly sessions: History['sessions'];
  readonly failures: History['failures'];
  /** Of the agents that have more. */
  readonly next: Cursors;
  readonly isLooking: boolean;
}

/**
 * The past conversations of a project: at once those that were held here, and then, if the user wants that, those that
 * each agent has kept by itself, a page at a time.
 */
export function useHistory(
  desktop: AgentDesktop,
  project: ProjectSessionContext,
  runtimeIds: readonly string[],
): History {
  const { chatHistoryDiscoveryEnabled: isAllowed } = usePreference(agentPreferences);
  const agents = isAllowed ? runtimeIds.join() : '';
  /** Null: all agents, from the beginning. */
  const [asked, setAsked] = useState<{ readonly from: Cursors | null }>({ from: null });
  const [found, setFound] = useState<Found>({ sessions: null, failures: {}, next: {}, isLooking: true });

  useEffect(() => {
    let isOver = false;
    const show = (change: (before: Found) => Partial<Found>) => {
      if (!isOver) setFound((before) => ({ ...before, ...change(before) }));
    };

    const list = (more: object = {}): Promise<AgentSessionPage> =>
      desktop.listAgentSessions({ ...more, projectContext: project });

    async function ask(runtimeId: string, cursor: string | null): Promise<void> {
      try {
        const { sessions, nextCursor } = await list({ runtimeId, ...(cursor && { cursor }) });
        const more = nextCursor === null ? {} : { [runtimeId]: nextCursor };
        show(({ next }) => ({ sessions, next: { ...next, ...more } }));
      } catch (error) {
        show(({ failures }) => ({ failures: { ...failures, [runtimeId]: failureOf(error) } }));
      }
    }

    async function look(): Promise<void> {
      const all = agents.split(',').filter(Boolean);
      const from = asked.from ?? Object.fromEntries(all.map((id) => [id, null]));
      show(() => ({ next: {}, failures: {}, isLooking: true }));
      const { sessions } = await list();
      show(() => ({ sessions }));
      await Promise.all(Object.entries(from).map(([runtimeId, cursor]) => ask(runtimeId, cursor)));
    }

    look()
      .catch((error: unknown) => show(() => ({ failures: { '': failureOf(error) } })))
      .finally(() => show(() => ({ isLooking: false })));
    return () => void (isOver = true);
  }, [desktop, project, agents, asked]);

  const { next, ...shown } = found;
  return {
    ...shown,
    hasMore: Object.keys(next).length > 0,
    look: () => setAsked({ from: null }),
    lookFurther: () => setAsked({ from: next }),
  };
}
