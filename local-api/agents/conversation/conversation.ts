import { randomUUID } from 'node:crypto';
import type { AgentRuntimeDescriptor, AgentRuntimeInspection } from '#shared/agents/contract/runtime.ts';
import type { AgentSessionMetadata, AgentSessionSnapshot } from '#shared/agents/contract/session-snapshot.ts';
import type { AgentSessionControl } from '#shared/agents/contract/session-control.ts';
import type { ModelConnectionPort } from '#shared/agents/models/model-lease.ts';
import { fieldsOf } from '#shared/fields.ts';
import { redactSecretText } from '../agent-events/redaction.ts';
import { projectAgentControlView } from '../domain/control/control-view.ts';
import { createAgentSessionActor, type AgentReportedEvent } from '../domain/session-actor.ts';
import {
  assertAgentHistoryRead,
  assertHistorySourceScope,
  resolveAgentSessionHistoryPort,
} from '../runtimes/history-port.ts';
import type { AgentRuntimeDefinition, AgentRuntimeFinding } from '../runtimes/runtime-manifest.ts';
import {
  assertAgentRuntimeInspection,
  assertAgentRuntimePort,
  type AgentProviderSession,
  type AgentSessionChoices,
} from '../runtimes/runtime-port.ts';
import { acceptAdapterEvent, cancelRequests, type EventJournal } from './adapter-events.ts';
import { requireAvailableChoices, settleChoices, type Choices } from './choices.ts';
import { createAgentDisplayFeed } from './display-feed.ts';
import { addLastWords, type LastWords } from './last-words.ts';
import { restorePrompt } from './restore-prompt.ts';
import { createWholeWords } from './whole-words.ts';

/*
 * One live conversation with an agent: the agent's program, what is known of it, and what pages are shown. It begins with
 * a start that either succeeds whole or leaves nothing behind.
 */

export interface ConversationStart {
  readonly sessionId: string;
  readonly runtime: AgentRuntimeDefinition;
  readonly descriptor: AgentRuntimeDescriptor;
  readonly readiness: AgentRuntimeFinding;
  readonly workspaceRoot: string;
  readonly choices: AgentSessionChoices;
  readonly modelConnections?: ModelConnectionPort;
  /** The conversation that goes on. */
  readonly stored?: StoredConversation;
  /** Whatever should outlast this conversation has changed. */
  onChanged(record: ConversationRecord): void;
  /** The agent has gone by itself. */
  onRuntimeFailure(): void;
  /** The attachments at these paths are not needed any longer. */
  onReferencesDone(paths: readonly string[]): void;
  onWarning(message: string): void;
}

export interface StoredConversation {
  readonly providerSessionId: string;
  readonly title?: string;
  readonly createdAt?: string;
  readonly sourceScopeId?: string;
  readonly modelBindingRevision?: string;
  /** Of its agent, which has died. */
  readonly lastWords?: LastWords;
}

/** What the list of conversations keeps. */
export interface ConversationRecord extends Omit<AgentSessionMetadata, 'activeTurnId' | 'instanceId'> {
  /** The agent keeps it, so that it can be opened again. */
  readonly isConfirmed: boolean;
  /** The state in which the user's model connection was trusted with it. */
  readonly modelBindingRevision?: string;
}

const MAX_BUFFERED_EVENTS = 1_000;
const HISTORY_MS = 30_000;
const INTERRUPT_MS = 5_000;
const MAX_TITLE_LENGTH = 80;

export type Conversation = Awaited<ReturnType<typeof startConversation>>;

export async function startConversation(start: ConversationStart) {
  const { sessionId, runtime, descriptor, readiness, workspaceRoot, stored } = start;
  const runtimeId = descriptor.id;
  const label = descriptor.displayName;
  const instanceId = randomUUID();
  const actor = createAgentSessionActor({ onListenerFailure: start.onWarning });
  const privatePaths = new Map<string, string>();
  const journal: EventJournal = {
    actor,
    workspaceRoot,
    source: () => ({ sessionId, runtimeId, providerSessionId: session?.providerSessionId ?? null }),
    privatePaths: () => privatePaths,
  };
  const createdAt = stored?.createdAt ?? new Date().toISOString();
  let buffered: AgentReportedEvent[] | null = [];
  let session: AgentProviderSession | null = null;
  const untitled = `${label} session`;
  let title = stored?.title ?? untitled;
  let updatedAt = createdAt;
  let choices: Choices = { effort: null, mode: null, ...start.choices };
  let inspection: AgentRuntimeInspection | null = null;
  let historyCoverage: AgentSessionMetadata['historyCoverage'];
  let isConfirmed = stored !== undefined;
  let interruptTimer: NodeJS.Timeout | undefined;
  let closing: Promise<void> | null = null;

  const words = createWholeWords(receive);
  const adapter = assertAgentRuntimePort(
    runtime.createAdapter({
      readiness,
      workspaceRoot,
      ...(start.modelConnections && { modelConnections: start.modelConnections }),
      onEvent: words.hear,
      onExit: ({ expected, diagnostics, error }) => {
        if (expected || closing || !session) return;
        start.onRuntimeFailure();
        retire(
          `${label} exited. Files already changed on disk were not reverted.`,
          diagnostics || error || '',
        );
      },
      onSessionPersisted: ({ providerSessionId }) => {
        if (providerSessionId !== session?.providerSessionId) return;
        isConfirmed = true;
        start.onChanged(record());
      },
    }),
    runtimeId,
  );
  const historyPort = resolveAgentSessionHistoryPort(adapter);
  const sourceScopeId = historyPort?.sourceScopeId ?? 'default';
  actor.dispatch({ type: 'adapter.attached' });
  const feed = createAgentDisplayFeed({
    actor,
    snapshot,
    metadata: (commit) => ({
      ...metadata(commit.control),
      lastSequence: commit.sequence,
      updatedAt: commit.emittedAt ?? updatedAt,
    }),
    onFailure: (error) =>
      start.onWarning(`Unable to deliver Agent session frame: ${redactSecretText(error)}`),
  });

  try {
    await begin();
  } catch (error) {
    await adapter.dispose().catch(() => {});
    throw error;
  }

  async function begin(): Promise<void> {
    if (stored?.sourceScopeId) assertHistorySourceScope(sourceScopeId, stored.sourceScopeId);
    const threadId = stored?.providerSessionId ?? null;
    const kind = threadId === null ? 'create' : 'resume';
    const first = await adapter.bootstrapSession?.({ kind, threadId, ...choices });
    inspection = assertAgentRuntimeInspection(
      adapter,
      first?.inspection ?? (await adapter.inspect()),
      runtimeId,
    );
    const isReadOnly = threadId !== null && inspection.capabilities?.readOnly === true;
    if (!isReadOnly) requireAccount(inspection, label);
    choices = settleChoices(choices, inspection);
    if (!isReadOnly) requireAvailableChoices(choices, inspection.models);
    session =
      first?.providerSession ??
      (await (threadId === null
        ? adapter.createSession(choices)
        : adapter.resumeSession({ threadId, ...choices })));
    if (threadId !== null && session.providerSessionId !== threadId) {
      throw new Error('Agent resumed a different native conversation.');
    }
    if (!stored && session.title) ({ title } = session);
    if (threadId !== null) await hydrate();

    const early = buffered ?? [];
    buffered = null;
    if (early.length > MAX_BUFFERED_EVENTS)
      throw new Error('Native Agent startup replay exceeded its limit.');
    early.forEach(receive);
    if (actor.display().sessionState !== 'active') {
      actor.appendEvent(journal.source(), {
        type: threadId === null ? 'session.started' : 'session.resumed',
        payload: { title },
      });
    }
    start.onChanged(record());
  }

  /** What the agent remembers is the one source of what was said before. */
  async function hydrate(): Promise<void> {
    const signal = AbortSignal.timeout(HISTORY_MS);
    const late = new Promise<never>((_, reject) => {
      signal.addEventListener('abort', () => reject(new Error('Opening native history timed out.')), {
        once: true,
      });
    });
    try {
      const read = await Promise.race([historyPort?.hydrate?.({ signal }), late]);
      if (!read)
        return void actor.dispatch({ type: 'history.loaded', coverage: 'unknown', reason: 'unsupported' });
      const { events, coverage, reason } = assertAgentHistoryRead(read, session?.providerSessionId ?? '');
      const history = events.map((event) => restorePrompt(event, workspaceRoot));
      const lastWords = stored?.lastWords;
      actor.appendHistory(journal.source(), lastWords ? addLastWords(history, lastWords) : history);
      historyCoverage = coverage;
      actor.dispatch({ type: 'history.loaded', coverage, reason });
    } catch (error) {
      const { code = 'HISTORY_READ_FAILED' } = fieldsOf(error) as { code?: string };
      const message = error instanceof Error ? error.message : String(error);
      throw Object.assign(new Error(message, { cause: error }), {
        code,
        stage: 'history-read',
        retryable: true,
      });
    }
  }

  function receive(event: AgentReportedEvent): void {
    if (buffered) return void buffered.push(event);
    if (closing || actor.control().connection.status === 'exited') return;
    const { providerSessionId } = event;
    if (providerSessionId && session && providerSessionId !== session.providerSessionId) {
      return retire('The native Agent changed conversation identity unexpectedly.', 'Identity mismatch.');
    }
    if (event.type === 'session.updated') {
      const told = fieldsOf(event.payload)['title'];
      if (typeof told === 'string' && told.trim() !== '') title = told.trim().slice(0, 200);
    }
    const wasActive = actor.control().execution.activeTurnId;
    acceptAdapterEvent(journal, event);
    updatedAt = new Date().toISOString();
    if (wasActive !== null && actor.control().execution.activeTurnId === null) endTurn();
  }

  function endTurn(): void {
    clearTimeout(interruptTimer);
    finishReferences();
    start.onChanged(record());
  }

  function finishReferences(): void {
    if (privatePaths.size > 0) start.onReferencesDone([...privatePaths.keys()]);
    privatePaths.clear();
  }

  /** The agent is no longer to be spoken to; the conversation stays to be read, and can be resumed. */
  function retire(message: string, diagnostic: string): void {
    if (closing || actor.control().connection.status === 'exited') return;
    words.release();
    const { adapterGeneration, execution } = actor.control();
    cancelRequests(journal, 'provider-exited');
    actor.appendEvent(journal.source(), {
      type: 'provider.error',
      turnId: execution.activeTurnId,
      payload: { message, diagnostic: redactSecretText(diagnostic), recoverable: true },
    });
    actor.dispatch({ type: 'adapter.exited', adapterGeneration, reason: 'provider-exited' });
    endTurn();
    adapter.dispose().catch((error: unknown) => {
      start.onWarning(`Unable to release exited Agent adapter: ${redactSecretText(error)}`);
    });
  }

  /** An agent that does not stop when it is asked to is stopped. */
  function expectInterrupt(turnId: string): void {
    clearTimeout(interruptTimer);
    interruptTimer = setTimeout(() => {
      if (actor.control().execution.activeTurnId !== turnId || closing) return;
      void adapter.forceTerminate?.(`${label} did not confirm the interrupt in time.`)?.catch(() => {});
      retire(
        `${label} was stopped because it did not confirm the interrupt. Refresh to resume the saved session.`,
        'Interrupt confirmation timed out.',
      );
    }, INTERRUPT_MS).unref();
  }

  function metadata(control: AgentSessionControl = actor.control()): AgentSessionMetadata {
    const { connection, execution } = control;
    const ended =
      execution.status === 'outcome-unknown' ? 'outcome-unknown' : (execution.nativeOutcome ?? 'idle');
    const isGone = connection.status === 'exited';
    return {
      instanceId,
      id: sessionId,
      runtimeId,
      runtime: descriptor,
      provider: runtimeId,
      providerSessionId: session?.providerSessionId ?? null,
      sourceScopeId,
      ...(historyCoverage && { historyCoverage }),
      workspaceRoot,
      title,
      createdAt,
      updatedAt,
      terminalState: isGone ? 'provider-exited' : execution.activeTurnId ? 'running' : ended,
      selectedModel: choices.model,
      selectedEffort: choices.effort,
      selectedMode: choices.mode,
      activeTurnId: execution.activeTurnId,
      lastSequence: actor.sequence(),
    };
  }

  function record(): ConversationRecord {
    const { activeTurnId: _, instanceId: __, ...kept } = metadata();
    const modelBindingRevision = session?.modelBindingRevision ?? stored?.modelBindingRevision;
    return { ...kept, isConfirmed, ...(modelBindingRevision !== undefined && { modelBindingRevision }) };
  }

  function snapshot(): AgentSessionSnapshot {
    const { cursor, control, display, timeline } = actor.snapshot();
    const { events, partial, firstAvailableSequence, lastSequence } = timeline;
    return {
      session: metadata(control),
      display,
      cursor,
      control: projectAgentControlView(control),
      runtime: inspection?.runtime ?? descriptor,
      account: inspection?.account ?? null,
      providers: inspection?.providers ?? [],
      models: inspection?.models ?? [],
      modes: inspection?.modes ?? [],
      commands: inspection?.commands ?? [],
      capabilities: inspection?.capabilities ?? null,
      // The display says all that pages need; the events would double what is sent.
      events: events.slice(-1),
      partial: partial || events.length > 1,
      firstAvailableSequence,
      lastSequence,
    };
  }

  async function close(): Promise<void> {
    closing ??= (async () => {
      clearTimeout(interruptTimer);
      cancelRequests(journal, 'session-closed');
      start.onChanged(record());
      actor.appendEvent(journal.source(), { type: 'session.closed', payload: {} });
      feed.close();
      finishReferences();
      await adapter.dispose();
    })();
    await closing;
  }

  return {
    sessionId,
    instanceId,
    label,
    actor,
    adapter,
    feed,
    journal,
    privatePaths,
    snapshot,
    capabilities: () => inspection?.capabilities ?? null,
    choices: () => choices,
    /** What the next turn runs with stays chosen. */
    choose(next: AgentSessionChoices): Choices {
      const wanted = {
        model: next.model ?? choices.model,
        effort: next.effort ?? null,
        mode: next.mode ?? choices.mode,
      };
      const keepsEffort = wanted.model === choices.model && wanted.effort === null;
      choices = settleChoices(
        { ...wanted, effort: keepsEffort ? choices.effort : wanted.effort },
        inspection!,
      );
      requireAvailableChoices(choices, inspection?.models ?? []);
      return choices;
    },
    requireConnected(): void {
      if (actor.control().connection.status !== 'exited' && !closing) return;
      throw new Error(`${label} is disconnected. Refresh to resume the saved session.`);
    },
    /** Until the agent has a better name for it. */
    nameAfter(prompt: string): void {
      const [firstLine = ''] = prompt.trim().split('\n');
      if (title === untitled && firstLine !== '') title = firstLine.slice(0, MAX_TITLE_LENGTH);
    },
    expectInterrupt,
    retire,
    close,
  };
}

function requireAccount({ account }: AgentRuntimeInspection, label: string): void {
  if (!account || account.account || !(account.requiresOpenaiAuth || account.requiresRuntimeSetup)) return;
  const code = account.requiresOpenaiAuth ? 'AUTHENTICATION_REQUIRED' : 'RUNTIME_SETUP_REQUIRED';
  const message = account.error ?? `${label} requires authentication or model setup.`;
  throw Object.assign(new Error(message), { code });
}
