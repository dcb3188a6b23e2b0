import type { MembersOf } from '#shared/bridge-member.ts';
import type { agentBridge } from '#shared/agents/agent-bridge.ts';
import type { AgentApprovalDecision } from '#shared/agents/contract/constants.ts';
import {
  readAgentOperationFailure,
  type AgentFailureEnvelope,
  type AgentOperationFailure,
} from '#shared/agents/contract/operation-failure.ts';
import type { AgentCommandRequest } from '#shared/agents/contract/requests.ts';
import type { AgentSessionSnapshot } from '#shared/agents/contract/session-snapshot.ts';
import { parseFields, usableText } from '#shared/fields.ts';
import type { itemExecutionBridge } from '#shared/item-hosts/item-execution-bridge.ts';
import type { ProjectSessionContext } from '#shared/projects/project-session-contract.ts';
import type { Unsubscribe } from '#shared/unsubscribe.ts';
import { endItemExecution } from '../../item-hosts/end-execution.ts';
import { linkConversation, type ConversationLink } from './conversation-link.ts';

export type AgentDesktop = MembersOf<typeof agentBridge> & MembersOf<typeof itemExecutionBridge>;

export interface ConversationState {
  /** "ended": the agent is gone, and what was said stays to be read. */
  readonly phase: 'starting' | 'open' | 'ended' | 'failed';
  /** What was last known. */
  readonly snapshot: AgentSessionSnapshot | null;
  readonly failure: AgentOperationFailure | null;
  readonly draft: string;
}

/** What the next prompt runs with; what is missing stays as it was. */
export interface ConversationChoices {
  readonly model?: string;
  readonly effort?: string;
  readonly mode?: string;
}

/** The conversation of a tab, from its first word to its last, over every reload of the page. */
export interface AgentConversation {
  readonly getState: () => ConversationState;
  readonly subscribe: (listener: () => void) => Unsubscribe;
  /** Begins, or goes on. */
  readonly start: () => Promise<void>;
  readonly setDraft: (text: string) => void;
  /** Sends the draft. While the agent works, the prompt waits for its turn. */
  readonly send: () => Promise<void>;
  readonly choose: (choices: ConversationChoices) => void;
  readonly choices: () => ConversationChoices;
  readonly stop: () => Promise<void>;
  readonly answerApproval: (requestId: string, decision: AgentApprovalDecision) => Promise<void>;
  /** A row for each question; null refuses to answer. */
  readonly answerQuestion: (
    requestId: string,
    answers: readonly (readonly string[])[] | null,
  ) => Promise<void>;
  readonly dismissFailure: () => void;
  /** Ends the agent. */
  readonly close: () => Promise<void>;
  /** Lets go of it; the agent works on. */
  readonly dispose: () => void;
}

interface AgentConversationOptions {
  readonly desktop: AgentDesktop;
  readonly project: ProjectSessionContext;
  readonly itemId: string;
  readonly runtimeId: string;
  /** The conversation of an earlier day that goes on. */
  readonly target: string | null;
  readonly storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;
}

type Wish = AgentCommandRequest extends infer Each
  ? Each extends AgentCommandRequest
    ? Omit<Each, 'rootPath' | 'sessionId' | 'instanceId' | 'commandId'>
    : never
  : never;

export function createAgentConversation(options: AgentConversationOptions): AgentConversation {
  const { desktop, project, itemId, runtimeId, target, storage } = options;
  const { rootPath } = project;
  const storageKey = `marrovek-agent:${itemId}`;
  const stored = parseFields(storage.getItem(storageKey)) ?? {};
  const listeners = new Set<() => void>();
  let sessionId = usableText(stored['sessionId']) ?? target;
  let choices: ConversationChoices = {};
  let link: ConversationLink | null = null;
  let creationId: string | null = null;
  /** The user has sent the draft before the agent was ready. */
  let isSendAwaited = false;
  let isDisposed = false;
  let state: ConversationState = {
    phase: 'starting',
    snapshot: null,
    failure: null,
    draft: usableText(stored['draft']) ?? '',
  };

  const stopListening = desktop.onSessionRuntimeFailure(({ kind, id, message }) => {
    if (kind === 'agent' && id === sessionId) lose(message);
  });

  function change(next: Partial<ConversationState>): void {
    if (isDisposed) return;
    state = { ...state, ...next };
    for (const listener of listeners) listener();
  }

  function remember(): void {
    storage.setItem(storageKey, JSON.stringify({ sessionId, draft: state.draft }));
  }

  async function start(): Promise<void> {
    link?.close();
    change({ phase: 'starting', failure: null });
    try {
      creationId = crypto.randomUUID();
      const snapshot = (sessionId && (await resume(sessionId, creationId))) || (await create(creationId));
      creationId = null;
      const { id, instanceId = '' } = snapshot.session;
      sessionId = id;
      remember();
      link = await linkConversation({
        desktop,
        project,
        session: { sessionId: id, instanceId },
        onSnapshot(next) {
          if (next.session.terminalState === 'provider-exited') lose(null);
          change({ phase: state.phase === 'ended' ? 'ended' : 'open', snapshot: next });
        },
        onLost: () => lose(null),
      });
      if (isDisposed) link.close();
      else if (isSendAwaited) void conversation.send();
      isSendAwaited = false;
    } catch (error) {
      change({ phase: 'failed', failure: failureOf(error) });
    }
  }

  async function create(id: string): Promise<AgentSessionSnapshot> {
    return answerOf(
      await desktop.createAgentSession({
        rootPath,
        runtimeId,
        itemId,
        creationId: id,
        projectContext: project,
      }),
    );
  }

  async function resume(session: string, id: string): Promise<AgentSessionSnapshot | null> {
    const request = { rootPath, sessionId: session, runtimeId, itemId, creationId: id };
    return answerOf(await desktop.resumeAgentSession({ ...request, projectContext: project }));
  }

  /** Prompts that no agent has taken existed only there: they go back to where they were written. */
  function lose(reason: string | null): void {
    if (state.phase === 'ended' || state.phase === 'failed') return;
    const waiting = (state.snapshot?.display.messages ?? [])
      .filter(({ role, deliveryStatus }) => role === 'user' && deliveryStatus === 'queued')
      .map(({ text }) => text);
    change({
      phase: 'ended',
      draft: [...waiting, state.draft].filter((text) => text !== '').join('\n\n'),
      failure: reason === null ? state.failure : failureOf(new Error(reason)),
    });
    remember();
  }

  async function tell(wish: Wish): Promise<void> {
    const { session } = state.snapshot ?? {};
    if (!session?.instanceId) return;
    const request = { rootPath, sessionId: session.id, instanceId: session.instanceId };
    const commandId = crypto.randomUUID();
    answerOf(
      await desktop.dispatchAgentCommand({
        ...wish,
        ...request,
        commandId,
        projectContext: project,
      }),
    );
  }

  /** Says what went wrong, and answers whether it went well. */
  async function attempt(work: () => Promise<void>): Promise<boolean> {
    change({ failure: null });
    try {
      await work();
      return true;
    } catch (error) {
      change({ failure: failureOf(error) });
      return false;
    }
  }

  function setDraft(text: string): void {
    change({ draft: text });
    remember();
  }

  const conversation: AgentConversation = Object.freeze({
    getState: () => state,
    subscribe(listener: () => void): Unsubscribe {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    start,
    setDraft,
    async send() {
      const prompt = state.draft;
      if (prompt.trim() === '') return;
      if (state.phase !== 'open') {
        isSendAwaited = state.phase === 'starting';
        return;
      }
      setDraft('');
      if (await attempt(() => tell({ kind: 'start', prompt, ...choices }))) return;
      setDraft([prompt, state.draft].filter((text) => text !== '').join('\n\n'));
    },
    choices: () => choices,
    choose(next: ConversationChoices) {
      // Another model thinks in other ways.
      const { effort: _, ...others } = choices;
      choices = next.model === undefined ? { ...choices, ...next } : { ...others, ...next };
      change({});
    },
    async stop() {
      const turnId = state.snapshot?.session.activeTurnId;
      if (turnId) await attempt(() => tell({ kind: 'interrupt', turnId }));
    },
    async answerApproval(requestId: string, decision: AgentApprovalDecision) {
      const approval = state.snapshot?.display.approvals.find((each) => each.requestId === requestId);
      if (!approval) return;
      await attempt(() => tell({ kind: 'approval', requestId, turnId: approval.turnId, decision }));
    },
    async answerQuestion(requestId: string, answers: readonly (readonly string[])[] | null) {
      const question = state.snapshot?.display.questions.find((each) => each.requestId === requestId);
      if (!question) return;
      const { turnId } = question;
      const answer = answers === null ? { rejected: true } : { answers };
      await attempt(() => tell({ kind: 'question', requestId, turnId, ...answer }));
    },
    dismissFailure: () => change({ failure: null }),
    async close() {
      if (creationId !== null) {
        await endItemExecution(desktop, { kind: 'agent', itemId, creationId, projectContext: project });
      } else if (sessionId !== null && state.phase === 'open') {
        link?.close();
        answerOf(await desktop.closeAgentSession({ rootPath, sessionId, projectContext: project }));
      }
      storage.removeItem(storageKey);
    },
    dispose() {
      isDisposed = true;
      stopListening();
      link?.close();
    },
  });
  return conversation;
}

function answerOf<Answer>(answer: Answer): Exclude<Answer, AgentFailureEnvelope> {
  const failure = readAgentOperationFailure(answer);
  if (failure) throw Object.assign(new Error(failure.message), { failure });
  return answer as Exclude<Answer, AgentFailureEnvelope>;
}

function failureOf(error: unknown): AgentOperationFailure {
  const known = (error as { readonly failure?: AgentOperationFailure }).failure;
  const message = error instanceof Error ? error.message : String(error);
  return known ?? { schemaVersion: 1, code: 'unknown', message, retryable: true, actions: [] };
}
