import { codedError, type Failure } from '#shared/coded-error.ts';
import type { AgentDisplay } from '#shared/agents/contract/display.ts';
import type { AgentCommandRequest } from '#shared/agents/contract/requests.ts';
import type { AgentSessionSnapshot } from '#shared/agents/contract/session-snapshot.ts';
import { usableText, type Fields } from '#shared/fields.ts';
import type { ProjectSessionContext } from '#shared/projects/project-session-contract.ts';
import { endItemExecution } from '../../item-hosts/end-execution.ts';
import type { AgentDesktop } from './agent-conversation.ts';
import { linkConversation, type ConversationLink } from './conversation-link.ts';

/** What a page tells an agent. */
export type Wish = AgentCommandRequest extends infer Each
  ? Each extends AgentCommandRequest
    ? Omit<Each, 'sessionId' | 'instanceId' | 'commandId'>
    : never
  : never;

interface LifeOptions {
  readonly desktop: AgentDesktop;
  readonly project: ProjectSessionContext;
  readonly itemId: string;
  /** What `record` was in the page before this one. */
  readonly stored: Fields;
  /** The conversation of an earlier day that goes on. */
  readonly target: string | null;
  /** The next page must know of it. */
  readonly onChanged: () => void;
}

interface Beginning {
  readonly runtimeId: string;
  readonly model: string | undefined;
  /** What was there to be read until its agent died. */
  readonly shown: AgentDisplay | undefined;
}

/** Of a conversation that nobody can open again. */
const NOT_KEPT = 'CONVERSATION_NOT_KEPT';
const FORGOTTEN: readonly unknown[] = [NOT_KEPT, 'CONVERSATION_GONE', 'RESUME_UNSUPPORTED'];

/** The agent has nothing of the conversation any more, or never goes on with one. */
export function isForgotten(failure: Failure | null): boolean {
  return FORGOTTEN.includes(failure?.code);
}

/** One conversation and its agent's process: how they begin, go on and end, over every reload of the page. */
export function createConversationLife(options: LifeOptions) {
  const { desktop, project, itemId, stored, onChanged } = options;
  let sessionId = usableText(stored['sessionId']) ?? options.target;
  let instanceId = '';
  /** Set while it begins, also by the page before this one. */
  let creationId = usableText(stored['creationId']);
  /** Its agent has not stored it: nobody can open it again. */
  let isNew = sessionId === null || stored['isNew'] === true;
  let link: ConversationLink | null = null;
  let isDisposed = false;

  const session = () => ({ sessionId: sessionId ?? '', projectContext: project });

  /** Goes on, where there is something to go on with. */
  async function open({ runtimeId, model, shown }: Beginning): Promise<AgentSessionSnapshot> {
    link?.close();
    if (creationId !== null) await endCreation(creationId); // nobody can be told how it went
    creationId = crypto.randomUUID();
    onChanged();
    const attempt = { itemId, creationId, projectContext: project };
    const known =
      sessionId && (await desktop.resumeAgentSession({ sessionId, ...attempt, ...(shown && { shown }) }));
    if (!known && shown?.turn) throw codedError(NOT_KEPT, 'This conversation was not kept.');
    const snapshot =
      known || (await desktop.createAgentSession({ runtimeId, ...attempt, ...(model && { model }) }));
    creationId = null;
    ({ id: sessionId, instanceId } = snapshot.session);
    isNew = !snapshot.session.isConfirmed;
    return snapshot;
  }

  async function endCreation(id: string): Promise<void> {
    await endItemExecution(desktop, { kind: 'agent', itemId, creationId: id, projectContext: project });
  }

  /** What the agent has kept of it can be opened again. One that has ended may have left its process behind, or not. */
  async function end(wasOpen: boolean): Promise<void> {
    link?.close();
    const closed = desktop.closeAgentSession(session());
    await (wasOpen ? closed : closed.catch(() => {}));
  }

  return Object.freeze({
    open,
    /** Tells of an open one, until it ends. */
    async follow(onSnapshot: (snapshot: AgentSessionSnapshot) => void, onLost: () => void): Promise<void> {
      const opened = { sessionId: sessionId!, instanceId };
      link = await linkConversation({ desktop, project, session: opened, onSnapshot, onLost });
      if (isDisposed) link.close();
    },
    end,
    /** Null for one that nobody can open again. */
    storedId: () => (isNew ? null : sessionId),
    record: () => ({ sessionId, creationId, isNew }),
    /** The news of an earlier life may come when the next one has begun. */
    isThis: (news: { readonly id: string | null; readonly instanceId: string | null }) =>
      news.id === sessionId && news.instanceId === instanceId,
    /** False when that was known. */
    noteStored(isConfirmed: boolean): boolean {
      if (!isNew || !isConfirmed) return false;
      isNew = false;
      return true;
    },
    async tell(wish: Wish, commandId: string = crypto.randomUUID()): Promise<void> {
      if (instanceId === '') throw new Error('This conversation is not open.');
      await desktop.dispatchAgentCommand({ ...wish, ...session(), instanceId, commandId });
    },
    /** The id of the copy, whole or of what came before a turn. */
    async copy(place: { readonly beforeTurnId?: string }): Promise<string> {
      return (await desktop.forkAgentSession({ ...session(), ...place })).sessionId;
    },
    /** Makes room by having the agent summarise what was said. */
    compact: () => desktop.compactAgentSession(session()),
    /** The next one takes its place, or the one that a former `record` tells of. */
    replace(next: { readonly sessionId: string | null; readonly isNew: boolean }): void {
      ({ sessionId, isNew } = next);
    },
    /** Ends whatever there is of it. */
    async close(wasOpen: boolean): Promise<void> {
      if (creationId !== null) await endCreation(creationId);
      else if (sessionId !== null) await end(wasOpen);
    },
    /** Lets go of it; the agent works on. */
    dispose(): void {
      isDisposed = true;
      link?.close();
    },
  });
}
