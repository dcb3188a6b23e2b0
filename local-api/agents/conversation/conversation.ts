import { randomUUID } from 'node:crypto';
import { codedError } from '#shared/coded-error.ts';
import type { AgentSessionMetadata, AgentSessionSnapshot } from '#shared/agents/contract/session-snapshot.ts';
import type { AgentDisplay, AgentProblem } from '#shared/agents/contract/display.ts';
import { loseAgent } from '#shared/agents/lose-agent.ts';
import { describeError } from '#shared/describe-error.ts';
import { waitAtMost } from '#shared/wait-at-most.ts';
import { turnOutcomeOf, type AgentEvent } from '../agent-events/agent-event.ts';
import { redactSecretText } from '../agent-events/redaction.ts';
import type { AgentAdapterOptions, AgentChoices, OpenedConversation } from '../runtimes/agent-adapter.ts';
import type { AgentHistoryRead } from '../runtimes/agent-history.ts';
import { assertHistorySourceScope } from '../runtimes/history-source.ts';
import type { AgentRuntime } from '../runtimes/agent-runtime.ts';
import { sealAnswers } from '../transcript/answers.ts';
import { createLiveDisplay } from '../transcript/live-display.ts';
import { restoreAdapterEvent, showAdapterEvent } from './adapter-events.ts';
import { requireModel, settleChoices, type Choices } from './choices.ts';
import { addShownBefore } from './shown-before.ts';
import { createWholeWords } from './whole-words.ts';

/*
 * One live conversation with an agent: the agent's program, what is known of it, and what pages are shown. It begins with
 * a start that either succeeds whole or leaves nothing behind.
 */

export interface ConversationStart extends Pick<
  AgentAdapterOptions,
  'appVersion' | 'program' | 'workspaceRoot' | 'modelConnections'
> {
  readonly sessionId: string;
  readonly runtime: AgentRuntime;
  readonly choices: AgentChoices;
  /** The conversation that goes on. */
  readonly stored?: StoredConversation;
  /** Whatever should outlast this conversation has changed. */
  onChanged(record: ConversationRecord): void;
  /** The attachments at these paths are not needed any longer. */
  onReferencesDone(paths: readonly string[]): void;
  /** A prompt that had to wait was refused with the files at these paths. */
  onReferencesRefused(paths: readonly string[]): void;
  onWarning(message: string): void;
}

export interface StoredConversation {
  readonly providerSessionId: string;
  /** Where the agent kept it; unknown for those of former days. */
  readonly sourceScopeId?: string;
  readonly title?: string;
  readonly createdAt?: string;
  readonly updatedAt?: string;
  readonly modelBindingRevision?: string;
  /** What was there to be read until its agent died. */
  readonly shown?: AgentDisplay;
}

/** What the list of conversations keeps. */
export interface ConversationRecord {
  readonly sessionId: string;
  readonly runtimeId: string;
  readonly providerSessionId: string;
  readonly sourceScopeId?: string;
  readonly workspaceRoot: string;
  readonly title: string;
  readonly createdAt: string;
  readonly updatedAt: string;
  readonly selectedModel: string | null;
  readonly selectedEffort?: string | null;
  readonly selectedMode?: string | null;
  /** The agent keeps it, so that it can be opened again. */
  readonly isConfirmed: boolean;
  /** The state in which the user's model connection was trusted with it. */
  readonly modelBindingRevision?: string;
  /** The agent deletes what it keeps of it, when it is asked to. */
  readonly isDeletable?: boolean;
}

const INTERRUPT_MS = 5_000;
/** How long closing a conversation waits for the end of its answer. */
const LAST_WORDS_MS = 1_000;
const MAX_TITLE_LENGTH = 80;

export type Conversation = Awaited<ReturnType<typeof startConversation>>;

export async function startConversation(start: ConversationStart) {
  const { sessionId, runtime, appVersion, program, workspaceRoot, modelConnections, stored } = start;
  const label = runtime.displayName;
  const sourceScopeId = runtime.historySource(program.environment);
  assertHistorySourceScope(sourceScopeId, stored?.sourceScopeId);
  const instanceId = randomUUID();
  const display = createLiveDisplay();
  /** Paths of the user's machine that the agent got for an attachment, and the name that people know. */
  const privatePaths = new Map<string, string>();
  const createdAt = stored?.createdAt ?? new Date().toISOString();
  const untitled = `${label} session`;
  /** What happens before the conversation has begun, to be told then; null afterwards. */
  let early: (() => void)[] | null = [];
  let updatedAt = stored?.updatedAt ?? createdAt;
  let isConfirmed = stored !== undefined;
  let stopping: { readonly turnId: string; readonly timer: NodeJS.Timeout } | null = null;
  let closing: Promise<void> | null = null;
  /** Of the turn in which the conversation is closed. */
  const lastTurnEnded = Promise.withResolvers<void>();

  const words = createWholeWords(receive);
  const adapter = runtime.createAdapter({
    appVersion,
    program,
    workspaceRoot,
    modelConnections,
    onEvent: words.hear,
    onExit({ expected, diagnostics, error }) {
      if (!expected) retire('exited', diagnostics || error || '');
    },
    onStored() {
      isConfirmed = true;
      if (early) return;
      start.onChanged(record());
      display.change((shown) => shown); // so that pages hear of it
    },
  });
  const opened = await begin().catch(async (error: unknown) => {
    await adapter.dispose().catch(() => {});
    throw error;
  });
  let title = stored?.title ?? opened.title ?? untitled;
  let choices = settleChoices(start.choices, opened);
  let { commands } = opened;
  const missed = early;
  early = null;
  for (const tell of missed) tell();
  start.onChanged(record());

  async function begin(): Promise<OpenedConversation> {
    const conversation = await adapter.open(stored?.providerSessionId ?? null, start.choices);
    if (!stored) return conversation;
    // What the agent remembers is the source of what was said before. Not all agents tell it.
    const { events, gap } = (await readHistory()) ?? { events: [], gap: 'unsupported' };
    const told = events.map((event) => restoreAdapterEvent(event, workspaceRoot));
    const history = stored.shown ? addShownBefore(told, stored.shown) : told;
    display.applyHistory(history, gap ?? (history.length === 0 ? 'unverified' : null));
    return conversation;
  }

  /** An agent that has opened it goes on, also with what can no longer be read. */
  async function readHistory(): Promise<AgentHistoryRead | null> {
    try {
      return await adapter.readHistory();
    } catch (error) {
      const message = redactSecretText(describeError(error));
      return { events: [{ type: 'notice', payload: { kind: 'warning', message } }], gap: 'unverified' };
    }
  }

  function receive(event: AgentEvent): void {
    if (early) return void early.push(() => receive(event));
    if (isOver()) {
      if (turnOutcomeOf(event)) lastTurnEnded.resolve();
      return;
    }
    if (event.providerSessionId && event.providerSessionId !== opened.providerSessionId) {
      return retire('exited', 'The agent has changed to another conversation.');
    }
    if (event.type === 'session.updated') {
      const { title: told = '', mode = choices.mode, commands: known = commands } = event.payload;
      title = told.trim() || title;
      commands = known;
      choices = { ...choices, mode };
    }
    const { runningTurnId } = display.get();
    showAdapterEvent(display, event, { workspaceRoot, privatePaths });
    const isWorking = display.get().runningTurnId !== null;
    // Some agents say something whenever a conversation is opened.
    if (runningTurnId !== null || isWorking) updatedAt = new Date().toISOString();
    if ('isUnheard' in event.payload) finishReferences(start.onReferencesRefused);
    if (runningTurnId !== null && !isWorking) endTurn();
  }

  function isOver(): boolean {
    return closing !== null || display.get().hasExited;
  }

  function endTurn(): void {
    clearTimeout(stopping?.timer);
    finishReferences();
    start.onChanged(record());
  }

  function finishReferences(tell = start.onReferencesDone): void {
    if (privatePaths.size > 0) tell([...privatePaths.keys()]);
    privatePaths.clear();
  }

  /** The agent is no longer to be spoken to; the conversation stays to be read, and can be resumed. */
  function retire(problem: AgentProblem, diagnostic: string): void {
    if (early) return void early.push(() => retire(problem, diagnostic));
    if (isOver()) return;
    words.release();
    const detail = redactSecretText(diagnostic);
    display.apply({ type: 'notice', payload: { kind: 'error', problem, message: '', detail } });
    display.change((shown) => loseAgent(sealAnswers(shown)));
    endTurn();
    adapter.dispose().catch((error: unknown) => {
      start.onWarning(`Unable to release exited Agent adapter: ${redactSecretText(error)}`);
    });
  }

  /** An agent that does not stop when it is asked to is stopped. Asking again gives it no more time. */
  function expectInterrupt(turnId: string): void {
    if (stopping?.turnId === turnId) return;
    clearTimeout(stopping?.timer);
    const timer = setTimeout(() => {
      if (display.get().runningTurnId !== turnId || closing) return;
      adapter.terminate(`${label} did not confirm the interrupt in time.`);
      retire('unstoppable', '');
    }, INTERRUPT_MS).unref();
    stopping = { turnId, timer };
  }

  function metadata(): AgentSessionMetadata {
    const { model: selectedModel, effort: selectedEffort, mode: selectedMode } = choices;
    return { id: sessionId, instanceId, isConfirmed, title, selectedModel, selectedEffort, selectedMode };
  }

  function record(): ConversationRecord {
    const { instanceId: _, id: __, ...kept } = metadata();
    const { providerSessionId, modelBindingRevision = stored?.modelBindingRevision } = opened;
    return {
      ...kept,
      sessionId,
      runtimeId: runtime.id,
      providerSessionId,
      sourceScopeId,
      isDeletable: opened.isDeletable === true,
      workspaceRoot,
      createdAt,
      updatedAt,
      ...(modelBindingRevision !== undefined && { modelBindingRevision }),
    };
  }

  function snapshot(): AgentSessionSnapshot {
    const { models, modes, capabilities } = opened;
    return {
      revision: display.revision(),
      session: metadata(),
      display: display.get(),
      runtime: { id: runtime.id, displayName: label, version: program.version },
      models,
      modes,
      commands,
      capabilities,
    };
  }

  /** Some agents store what they have said only when the turn is over. */
  async function endLastTurn(turnId: string): Promise<void> {
    adapter.interruptTurn({ turnId }).catch(lastTurnEnded.resolve);
    await waitAtMost(lastTurnEnded.promise, LAST_WORDS_MS, `${label} does not stop.`).catch(() => {});
  }

  async function close(): Promise<void> {
    closing ??= (async () => {
      const { runningTurnId } = display.get();
      clearTimeout(stopping?.timer);
      start.onChanged(record());
      display.change((shown) => loseAgent(sealAnswers(shown)));
      finishReferences();
      if (runningTurnId !== null) await endLastTurn(runningTurnId);
      await adapter.dispose();
    })();
    await closing;
  }

  return {
    instanceId,
    label,
    display,
    adapter,
    privatePaths,
    snapshot,
    metadata,
    /** Some agents tell them long after they have opened the conversation. */
    commands: () => commands,
    capabilities: opened.capabilities,
    /** What the next turn runs with stays chosen. */
    choose(next: AgentChoices): Choices {
      const wanted = {
        model: next.model ?? choices.model,
        effort: next.effort ?? null,
        mode: next.mode ?? choices.mode,
      };
      const keepsEffort = wanted.model === choices.model && wanted.effort === null;
      choices = settleChoices({ ...wanted, effort: keepsEffort ? choices.effort : wanted.effort }, opened);
      requireModel(choices, opened.models);
      return choices;
    },
    requireConnected(): void {
      if (!isOver()) return;
      throw codedError('AGENT_ENDED', `${label} has ended.`);
    },
    /** Until the agent has a better name for it. */
    nameAfter(prompt: string): void {
      const [firstLine = ''] = prompt.trim().split('\n');
      if (title === untitled && firstLine !== '') title = firstLine.slice(0, MAX_TITLE_LENGTH);
    },
    expectInterrupt,
    returnReferences: start.onReferencesRefused,
    close,
  };
}
