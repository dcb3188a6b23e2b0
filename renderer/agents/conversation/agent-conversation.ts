import { failureOf, type Failure } from '#shared/coded-error.ts';
import type { MembersOf } from '#shared/bridge-member.ts';
import type { agentBridge } from '#shared/agents/agent-bridge.ts';
import { agentContractLimits, type AgentApprovalDecision } from '#shared/agents/contract/constants.ts';
import type { AgentApproval, AgentPrompt, AgentQuestion } from '#shared/agents/contract/display.ts';
import type { AgentModel } from '#shared/agents/contract/runtime.ts';
import type { AgentSessionSnapshot } from '#shared/agents/contract/session-snapshot.ts';
import { loseAgent } from '#shared/agents/lose-agent.ts';
import { parseFields, usableText } from '#shared/fields.ts';
import type { itemExecutionBridge } from '#shared/item-hosts/item-execution-bridge.ts';
import type { ProjectSessionContext } from '#shared/projects/project-session-contract.ts';
import { createStateStore } from '#ui/core/state-store.ts';
import type { AgentRoute } from '../../preferences/agent-preferences.ts';
import {
  EMPTY_DRAFT,
  joinDrafts,
  promptPart,
  readStoredDraft,
  submissionOf,
  visibleReferences,
  type DraftReference,
  type PromptDraft,
} from '../references/prompt-draft.ts';
import { createReferenceDrafts, type ReferenceDesktop } from '../references/reference-drafts.ts';
import {
  changeChoices,
  connectionOf,
  offeredChoices,
  recallChoices,
  withTodaysModels,
} from './agent-choices.ts';
import { createConversationLife, isForgotten, type Wish } from './conversation-life.ts';
import { createConversationWords } from './conversation-words.ts';
import { createKeptDraft } from './kept-draft.ts';
import { keepWords, newConversation, NO_WORDS, takeLostWords } from './kept-words.ts';
import { behindClearing, isClearing, isCompacting } from './own-commands.ts';
import { createPromptDelivery } from './prompt-delivery.ts';
import { promptsOf, unfinishedPrompts } from './prompts-of.ts';

export type AgentDesktop = MembersOf<typeof agentBridge> &
  MembersOf<typeof itemExecutionBridge> &
  ReferenceDesktop;

export interface ConversationState {
  readonly runtimeId: string;
  /** "ended": the agent is gone, and what was said stays to be read. */
  readonly phase: 'starting' | 'open' | 'ended' | 'failed';
  /** What was last known. */
  readonly snapshot: AgentSessionSnapshot | null;
  readonly failure: Failure | null;
  readonly draft: PromptDraft;
  /** Was sent before the agent was ready, or when it had ended. */
  readonly waiting: PromptDraft | null;
  /** Was sent, as it will stand in the conversation. */
  readonly sent: AgentPrompt | null;
  readonly chosen: AgentRoute;
}

export type AgentConversation = ReturnType<typeof createAgentConversation>;

const TOO_LONG: Failure = { code: 'PROMPT_TOO_LONG', message: 'This message is too long.' };

/** Nothing has begun. */
const NOBODY = { sessionId: null, isNew: true };

interface AgentConversationOptions {
  readonly desktop: AgentDesktop;
  readonly project: ProjectSessionContext;
  readonly itemId: string;
  readonly runtimeId: string;
  /** The conversation of an earlier day that goes on. */
  readonly target: string | null;
  readonly storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;
}

/** The conversation of a tab, from its first word to its last, over every reload of the page. */
export function createAgentConversation(options: AgentConversationOptions) {
  const { desktop, project, itemId, target, storage } = options;
  const keyOf = (item: string) => `marrovek-agent:${item}`;
  const storageKey = keyOf(itemId);
  const stored = parseFields(storage.getItem(storageKey)) ?? {};
  const life = createConversationLife({
    desktop,
    project,
    itemId,
    stored,
    target,
    onChanged: () => remember(),
  });
  /** Its tab is going: nothing may begin in its place any more. */
  let isClosing = false;
  /** Those of the user's connections; null as long as nobody has told. */
  let todaysModels: readonly AgentModel[] | null = null;
  const words = createConversationWords({
    itemId,
    rootPath: project.rootPath,
    storedSession: life.storedId,
    hasDraft: stored['draft'] !== undefined,
  });
  const delivery = createPromptDelivery(words.sentBefore, (draft, commandId) => {
    words.noteReturned(commandId);
    setDraft(joinDrafts(draft, getState().draft));
  });
  const firstAgent = usableText(stored['runtimeId']) ?? options.runtimeId;
  const store = createStateStore<ConversationState>({
    runtimeId: firstAgent,
    phase: 'starting',
    snapshot: null,
    failure: null,
    draft: readStoredDraft(stored['draft']),
    waiting: null,
    sent: null,
    chosen: life.record().sessionId === null ? recallChoices(firstAgent) : {},
  });
  const { getState, subscribe, set: change } = store;
  const written = createKeptDraft(store, keepDraft);
  const { remember, setDraft, giveBack, returnUnheardAnswers } = written;

  const stopListening = desktop.onSessionRuntimeFailure(({ kind, id, instanceId, code, message }) => {
    if (kind !== 'agent' || !life.isThis({ id, instanceId })) return;
    lose(code === 'HOST_EXITED' ? null : { code, message });
  });

  const references = createReferenceDrafts({
    desktop,
    project,
    epoch: itemId,
    readDraft: () => getState().draft,
    changeReferences(next) {
      const { draft } = getState();
      setDraft({ ...draft, references: next(draft.references) });
    },
  });

  /** For the page after this one, and for the next start of the application. */
  function keepDraft(draft: PromptDraft): void {
    const { runtimeId } = getState();
    try {
      const record = { ...life.record(), generation: project.generation };
      if (!isClosing) storage.setItem(storageKey, JSON.stringify({ runtimeId, ...record, draft }));
    } catch {
      // too much to be kept: who writes it must not notice
    }
    words.keepDraft(draft.text);
  }

  /** Not one that has gone with an earlier opening of the project. */
  function isOpen(item: string): boolean {
    return parseFields(storage.getItem(keyOf(item)))?.['generation'] === project.generation;
  }

  const findUnfinished = (snapshot: AgentSessionSnapshot) =>
    unfinishedPrompts(snapshot).filter(({ id }) => !delivery.isReturned(id));

  /** What was sent is kept until the agent has surely stored it. */
  function keepSent(snapshot: AgentSessionSnapshot): void {
    const sent = [...findUnfinished(snapshot), ...delivery.unseen()];
    const isStoredNow = life.noteStored(snapshot.session.isConfirmed);
    const isSentNew = words.noteSent(sent, snapshot.session.instanceId);
    if (isSentNew || isStoredNow) remember();
  }

  async function start(): Promise<void> {
    if (isClosing) return;
    change({ phase: 'starting', failure: null });
    const earlier = words.takeDraft();
    if (earlier !== null) {
      // In sight at once: who writes into an empty field would send it unseen when it came back.
      giveBack(life.storedId() === null ? takeLostWords(project.rootPath, isOpen) : [earlier]);
    }
    try {
      if (getState().snapshot?.capabilities.readOnly) await endSession(); // to see whether it can go on by now
      const { runtimeId, chosen, snapshot: last } = getState();
      const snapshot = await life.open({ runtimeId, model: chosen.model, shown: last?.display });
      // After a crash of the computer, it may be a moment old, and sent by now.
      const isSent = promptsOf(snapshot).some(({ text }) => text.trim() === earlier?.trim());
      const { draft } = getState();
      if (isSent && earlier && draft.text === earlier) setDraft({ ...draft, text: '' });
      giveBack(words.takeLost(snapshot));
      change({ phase: 'open', snapshot: withTodaysModels(snapshot, todaysModels) });
      await life.follow(show, () => lose(null));
      const { waiting } = getState();
      if (waiting) void deliver(waiting);
    } catch (error) {
      const failure = failureOf(error);
      const { waiting, draft } = getState();
      change({ phase: 'failed', failure, draft: joinDrafts(waiting, draft), waiting: null });
      if (isForgotten(failure)) giveBack(words.takeLost(null));
    }
  }

  /** What the agent tells of the conversation, again and again. */
  function show(told: AgentSessionSnapshot): void {
    const next = withTodaysModels(told, todaysModels);
    const prompts = promptsOf(next);
    delivery.noteSeen(prompts);
    if (next.display.hasExited) lose(null, next);
    const { phase, snapshot: last, sent, chosen } = getState();
    const isHeld = prompts.some(({ submissionId }) => submissionId === sent?.submissionId);
    const hasEnded = phase === 'ended';
    // It is what was chosen, or the agent has changed it by itself.
    const hasNewMode = next.session.selectedMode !== last?.session.selectedMode;
    const { mode: _, ...withoutMode } = chosen;
    change({
      phase: hasEnded ? 'ended' : 'open',
      snapshot: hasEnded ? { ...next, display: loseAgent(next.display) } : next,
      ...(isHeld && { sent: null }),
      ...(hasNewMode && { chosen: withoutMode }),
    });
    if (getState().phase === 'open') keepSent(next);
    const refused = delivery.takeRefused(prompts);
    if (refused.length > 0) setDraft(joinDrafts(getState().draft, ...refused));
    returnUnheardAnswers();
  }

  async function endSession(end = life.end): Promise<void> {
    const wasOpen = getState().phase === 'open';
    try {
      await end(wasOpen);
    } catch (error) {
      if (wasOpen) change({ phase: 'open' }); // the next one was to begin
      lose(null); // whatever is left of it takes no more words
      throw error;
    }
  }

  /** For another conversation, which also gets what is sent meanwhile. */
  async function makeRoom(): Promise<void> {
    const ending = endSession();
    change({ phase: 'starting' });
    await ending;
  }

  async function fork(place: { readonly beforeTurnId?: string }): Promise<string | null> {
    let copy: string | null = null;
    await attempt(async () => void (copy = await life.copy(place)));
    return copy;
  }

  /** Answers whether another conversation has taken the place of this one. */
  async function beginAnew(agent = getState().runtimeId): Promise<boolean> {
    if (life.record().sessionId !== null && !(await attempt(makeRoom))) return false;
    const unanswered = words.leave();
    life.replace(NOBODY);
    change({ runtimeId: agent, snapshot: null, chosen: recallChoices(agent) });
    giveBack(unanswered);
    await start();
    return getState().phase !== 'failed';
  }

  /**
   * A conversation has one model connection for all its life. As long as nothing was said, it can have another life; else a
   * new one begins, and when that cannot be, the old one goes on as it was.
   */
  async function moveTo(model: string | null | undefined, before: AgentRoute): Promise<void> {
    const { snapshot, runtimeId } = getState();
    const { models = [], session, display } = snapshot ?? {};
    if (!model || !session) return;
    if (connectionOf(models, model) === connectionOf(models, session.selectedModel)) return;
    if (!display?.turn) {
      await makeRoom();
      life.replace(NOBODY);
      return start();
    }
    const former = life.record();
    if (await beginAnew()) return;
    const { failure } = getState();
    change({ chosen: changeChoices(runtimeId, {}, before) });
    if (life.record().sessionId !== former.sessionId) {
      life.replace(former);
      await start();
    }
    if (getState().phase === 'open') change({ failure });
  }

  /** Prompts that no agent has taken existed only there: they go back to where they were written. */
  function lose(reason: Failure | null, last = getState().snapshot): void {
    const { phase, waiting, draft, failure } = getState();
    if (phase !== 'open' || !last) return;
    const snapshot = { ...last, display: loseAgent(last.display) };
    const untaken = promptsOf(snapshot).filter(
      ({ deliveryStatus, submissionId }) =>
        deliveryStatus === 'cancelled' && !delivery.isReturned(submissionId),
    );
    const returned = [...untaken.map(delivery.takeBack), ...delivery.takeUnseen()];
    change({
      phase: 'ended',
      sent: null,
      snapshot,
      draft: joinDrafts(...returned, waiting, draft),
      waiting: null,
      failure: reason ?? failure,
    });
    words.noteSent(findUnfinished(snapshot));
    returnUnheardAnswers();
    remember();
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

  function choices(): AgentRoute {
    const { chosen, snapshot } = getState();
    return offeredChoices(chosen, snapshot);
  }

  function draftReferences(): readonly DraftReference[] {
    const { draft, snapshot } = getState();
    return visibleReferences(draft, snapshot?.capabilities);
  }

  function canSend(): boolean {
    const { phase, snapshot, draft } = getState();
    if (phase === 'failed') return false;
    if (phase === 'open' && snapshot?.capabilities.readOnly) return false;
    // Behind the work it would wait, and then be told to the agent.
    if (phase === 'open' && snapshot?.display.runningTurnId && isClearing(draft, snapshot)) return false;
    return draft.text.trim() !== '' && draftReferences().every(({ status }) => status === 'ready');
  }

  async function send(steeredTurnId: string | null = null): Promise<void> {
    const { draft, waiting, phase } = getState();
    if (!canSend()) return;
    if (draft.text.length > agentContractLimits.maxMessageLength) return change({ failure: TOO_LONG });
    if (phase === 'open' && !waiting) return deliver(draft, steeredTurnId);
    change({ waiting: joinDrafts(waiting, draft) });
    setDraft(EMPTY_DRAFT);
    if (phase === 'ended') await start();
  }

  async function deliver(draft: PromptDraft, steeredTurnId: string | null = null): Promise<void> {
    const { snapshot, waiting } = getState();
    change(draft === waiting ? { waiting: null } : { draft: EMPTY_DRAFT });
    if (isClearing(draft, snapshot) && !snapshot?.display.runningTurnId) {
      setDraft(joinDrafts(behindClearing(draft), getState().draft));
      await beginAnew();
      return;
    }
    if (isCompacting(draft, snapshot)) {
      remember();
      return compact();
    }
    const delivered = delivery.deliver(draft, (commandId) => hand(commandId, draft, steeredTurnId));
    if (snapshot) keepSent(snapshot);
    return delivered;
  }

  async function hand(commandId: string, draft: PromptDraft, steeredTurnId: string | null): Promise<boolean> {
    change({ sent: promptPart(commandId, draft) });
    const files = { ...submissionOf(draft), referenceEpoch: itemId };
    const wish: Wish =
      steeredTurnId === null
        ? { kind: 'start', prompt: draft.text, ...choices(), ...files }
        : { kind: 'steer', turnId: steeredTurnId, message: draft.text, ...files };
    if (await attempt(() => life.tell(wish, commandId))) {
      references.finish(draft);
      return true;
    }
    const { sent, failure, snapshot } = getState();
    if (sent?.submissionId === commandId) change({ sent: null });
    const isReceived = promptsOf(snapshot).some(({ submissionId }) => submissionId === commandId);
    return isReceived && failure?.code === 'HOST_DELIVERY_UNKNOWN';
  }

  async function compact(): Promise<void> {
    await attempt(life.compact);
  }

  return Object.freeze({
    rootPath: project.rootPath,
    getState,
    subscribe,
    /** It has begun in the page before this one. */
    isUnderWay: stored['draft'] !== undefined,
    /** Begins, or goes on. */
    start,
    /** Ends this one and begins another in its place, also with another agent. The draft stays. */
    beginAnew,
    /** A copy for a tab of its own; null when there is none. */
    copy: () => fork({}),
    /**
     * A copy of what came before a prompt, which takes its words as a draft. Without a target it is a new conversation, as
     * nothing came before; null when there is none.
     */
    async copyBefore({ turnId, text }: AgentPrompt): Promise<{ readonly target?: string } | null> {
      const { parts = [], isCut = false, historyGap = null } = getState().snapshot?.display ?? {};
      const isFirst =
        !isCut && historyGap === null && parts.find((part) => part.turnId !== null)?.turnId === turnId;
      if (isFirst) {
        keepWords(newConversation(crypto.randomUUID()), { ...NO_WORDS, draft: text }, project.rootPath);
        return {};
      }
      if (getState().phase === 'ended') await start();
      const copy = await fork({ beforeTurnId: turnId! });
      if (copy === null) return null;
      keepWords(copy, { ...NO_WORDS, draft: text }, project.rootPath);
      return { target: copy };
    },
    /** A prompt that still waits goes back to where it was written; one that the agent has by now stays. */
    async takeBack(prompt: AgentPrompt) {
      const wish = { kind: 'withdraw', promptId: prompt.submissionId! } as const;
      const isBack = await life.tell(wish).then(
        () => true,
        () => false,
      );
      if (isBack) setDraft(joinDrafts(delivery.takeBack(prompt), getState().draft));
    },
    /** Makes room by having the agent summarise what was said. */
    compact,
    /** Ends the agent, also one that has only begun to start. What was said stays to be read. */
    async end() {
      if (await attempt(() => endSession(life.close))) lose(null);
    },
    setDraft: written.type,
    /** What was dropped and names no file. */
    appendText(added: string) {
      const { draft } = getState();
      const gap = /\S$/.test(draft.text) ? ' ' : '';
      setDraft({ ...draft, text: draft.text + gap + added });
    },
    references,
    /** What would be sent, with what the agent does not take marked as an error. */
    draftReferences,
    canSend,
    /** Sends the draft. While the agent works, the prompt waits for its turn. */
    send: () => send(),
    /** Tells the agent the draft in the middle of its work; where it cannot be told, the draft waits like any other. */
    steer() {
      const { display, capabilities } = getState().snapshot ?? {};
      const isTold = draftReferences().length > 0 ? capabilities?.steerWithFiles : capabilities?.steer;
      return send(isTold ? display?.runningTurnId : null);
    },
    /** Goes on with a turn that has ended before everything was done. */
    async recover(prompt: string, recoveryOfTurnId: string) {
      await attempt(() => life.tell({ kind: 'start', prompt, recoveryOfTurnId, ...choices() }));
    },
    noteModels(models: readonly AgentModel[]) {
      todaysModels = models;
      const { snapshot } = getState();
      if (snapshot) change({ snapshot: withTodaysModels(snapshot, models) });
    },
    choices,
    choose(next: AgentRoute) {
      const { runtimeId, chosen } = getState();
      change({ chosen: changeChoices(runtimeId, chosen, next) });
      void attempt(() => moveTo(next.model, chosen));
    },
    /** Answers whether the agent was told: then it stops, or is stopped. */
    async stop(): Promise<boolean> {
      const turnId = getState().snapshot?.display.runningTurnId;
      return Boolean(turnId) && attempt(() => life.tell({ kind: 'interrupt', turnId: turnId! }));
    },
    async answerApproval({ requestId, turnId }: AgentApproval, decision: AgentApprovalDecision) {
      await attempt(() => life.tell({ kind: 'approval', requestId, turnId, decision }));
    },
    /** A row for each question; null refuses to answer. */
    async answerQuestion(question: AgentQuestion, answers: readonly (readonly string[])[] | null) {
      const { requestId, turnId } = question;
      await written.sendAnswer(question, () =>
        attempt(() => life.tell({ kind: 'question', requestId, turnId, answers })),
      );
    },
    noteAnswer: written.noteAnswer,
    dismissFailure: () => change({ failure: null }),
    /** Ends the agent. */
    async close() {
      isClosing = true;
      try {
        await endSession(life.close);
      } catch (error) {
        isClosing = false;
        remember();
        throw error;
      }
      references.discard();
      written.rememberRest(); // the draft comes back with the conversation, or in the next new one
      storage.removeItem(storageKey);
      words.close();
    },
    /** Lets go of it; the agent works on, and gets what it was sent before it was ready. */
    dispose() {
      written.dispose();
      stopListening();
      life.dispose();
      references.dispose();
    },
  });
}
