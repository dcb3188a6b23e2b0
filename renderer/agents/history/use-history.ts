import { useEffect, useState } from 'react';
import { failureOf, type Failure } from '#shared/coded-error.ts';
import type { AgentSessionListItem } from '#shared/agents/contract/requests.ts';
import type { ProjectSessionContext } from '#shared/projects/project-session-contract.ts';
import { usePreference } from '../../preferences/preference.ts';
import { agentPreferences } from '../../preferences/preferences.ts';
import type { AgentDesktop } from '../conversation/agent-conversation.ts';

interface History {
  /** Newest first; null until there is something to show. */
  readonly sessions: readonly AgentSessionListItem[] | null;
  /** Why an agent's own history is missing, by the ids of the agents. */
  readonly failures: Readonly<Record<string, Failure>>;
  readonly isLooking: boolean;
  readonly hasMore: boolean;
  readonly look: () => void;
  readonly lookFurther: () => void;
  /** It has been removed, or put into the archive. */
  readonly drop: (sessionId: string) => void;
}

/** Where each list goes on; null for those that begin. */
type Cursors = Readonly<Record<string, string | null>>;

/** The list of those that are known here, beside those of the agents. */
const KNOWN = '';

interface Found {
  readonly sessions: History['sessions'];
  readonly failures: History['failures'];
  /** Of the lists that have more. */
  readonly next: Cursors;
  readonly isLooking: boolean;
}

interface HistoryOptions {
  readonly desktop: AgentDesktop;
  readonly project: ProjectSessionContext;
  readonly runtimeIds: readonly string[];
  readonly includeArchived: boolean;
}

/**
 * The past conversations of a project: at once those that were held here, and then, if the user wants that, those that
 * each agent has kept by itself, a page at a time.
 */
export function useHistory({ desktop, project, runtimeIds, includeArchived }: HistoryOptions): History {
  const { chatHistoryDiscoveryEnabled: isAllowed } = usePreference(agentPreferences);
  const agents = isAllowed ? runtimeIds.join() : '';
  /** Null: all lists, from the beginning. */
  const [asked, setAsked] = useState<{ readonly from: Cursors | null }>({ from: null });
  const [found, setFound] = useState<Found>({ sessions: null, failures: {}, next: {}, isLooking: true });

  useEffect(() => {
    let isOver = false;
    const show = (change: (before: Found) => Partial<Found>) => {
      if (!isOver) setFound((before) => ({ ...before, ...change(before) }));
    };

    async function ask(list: string, cursor: string | null): Promise<void> {
      try {
        const agent = list !== KNOWN && { runtimeId: list };
        const request = { ...agent, ...(cursor && { cursor }), includeArchived, projectContext: project };
        const { sessions, nextCursor } = await desktop.listAgentSessions(request);
        const more = nextCursor === null ? {} : { [list]: nextCursor };
        const isFirst = list === KNOWN && cursor === null;
        show(({ next, sessions: before }) => ({
          sessions: isFirst ? sessions : merge(before ?? [], sessions),
          next: { ...next, ...more },
        }));
      } catch (error) {
        const failure = failureOf(error);
        const isWorthAgain = cursor !== null && failure.code !== 'HISTORY_CURSOR_LOOP';
        show(({ failures, next }) => ({
          failures: { ...failures, [list]: failure },
          next: isWorthAgain ? { ...next, [list]: cursor } : next,
        }));
      }
    }

    async function look(): Promise<void> {
      const all = agents.split(',').filter(Boolean);
      const { [KNOWN]: known, ...others } = asked.from ?? {
        [KNOWN]: null,
        ...Object.fromEntries(all.map((id) => [id, null])),
      };
      show(() => ({ next: {}, failures: {}, isLooking: true }));
      if (known !== undefined) await ask(KNOWN, known);
      await Promise.all(Object.entries(others).map(([runtimeId, cursor]) => ask(runtimeId, cursor)));
    }

    void look().finally(() => show(() => ({ isLooking: false })));
    return () => void (isOver = true);
  }, [desktop, project, agents, includeArchived, asked]);

  const { next, ...shown } = found;
  return {
    ...shown,
    hasMore: Object.keys(next).length > 0,
    look: () => setAsked({ from: null }),
    lookFurther: () => setAsked({ from: next }),
    drop: (sessionId) =>
      setFound((before) => ({
        ...before,
        sessions: before.sessions?.filter(({ id }) => id !== sessionId) ?? null,
      })),
  };
}

function merge(
  before: readonly AgentSessionListItem[],
  news: readonly AgentSessionListItem[],
): readonly AgentSessionListItem[] {
  const all = new Map([...before, ...news].map((session) => [session.id, session]));
  return [...all.values()].toSorted((one, other) => other.updatedAt.localeCompare(one.updatedAt));
}
