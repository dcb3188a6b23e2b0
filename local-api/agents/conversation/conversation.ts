import { randomUUID } from 'node:crypto';
import type { AgentRuntimeDescriptor, AgentRuntimeInspection } from '#shared/agents/contract/runtime.ts';
import type { AgentSessionMetadata, AgentSessionSnapshot } from '#shared/agents/contract/session-snapshot.ts';
import type { ModelConnectionPort } from '#shared/agents/models/model-lease.ts';
import { fieldsOf } from '#shared/fields.ts';
import type { AgentEvent } from '../agent-events/agent-event.ts';
import { redactSecretText } from '../agent-events/redaction.ts';
import { createLiveDisplay } from '../transcript/live-display.ts';
import { loseAgent } from '../transcript/turns.ts';
import { assertHistorySourceScope, resolveAgentSessionHistoryPort } from '../runtimes/history-port.ts';
import type { AgentRuntimeDefinition, AgentRuntimeFinding } from '../runtimes/runtime-manifest.ts';
import {
  assertAgentRuntimeInspection,
  assertAgentRuntimePort,
  type AgentProviderSession,
  type AgentSessionChoices,
} from '../runtimes/runtime-port.ts';
import { showAdapterEvent } from './adapter-events.ts';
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
export interface ConversationRecord {
  readonly id: string;
  /** Of the agent. */
  readonly provider: string;
  readonly providerSessionId: string;
  readonly sourceScopeId: string;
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
}

const MAX_BUFFERED_EVENTS = 1_000;
const HISTORY_MS = 30_000;
const INTERRUPT_MS = 5_000;
const MAX_TITLE_LENGTH = 80;

export type Conversation = Awaited<ReturnType<typeof startConversation>>;

export async function startConversation(start: ConversationStart) {
  const { sessionId, runtime, descriptor, readiness, workspaceRoot, stored } = start;
  const label = descriptor.displayName;
  const instanceId = randomUUID();
  const display = createLiveDisplay();
  /** Paths of the user's machine that the agent got for an attachment, and the name that people know. */
  const privatePaths = new Map<string, string>();
  const createdAt = stored?.createdAt ?? new Date().toISOString();
  let buffered: AgentEvent[] | null = [];
  let session: AgentProviderSession | null = null;
  const untitled = `${label} session`;
  let title = stored?.title ?? untitled;
  let updatedAt = createdAt;
  let choices: Choices = { effort: null, mode: null, ...start.choices };
  let inspection: AgentRuntimeInspection | null = null;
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
    descriptor.id,
  );
  const historyPort = resolveAgentSessionHistoryPort(adapter);
  const sourceScopeId = historyPort?.sourceScopeId ?? 'default';
  const feed = createAgentDisplayFeed({
    display,
    snapshot,
    metadata,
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
      descriptor.id,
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
      if (!read) return;
      const history = read.events.map((event) => restorePrompt(event, workspaceRoot));
      const lastWords = stored?.lastWords;
      display.applyHistory(lastWords ? addLastWords(history, lastWords) : history, read.isPartial);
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

  function receive(event: AgentEvent): void {
    if (buffered) return void buffered.push(event);
    if (isOver()) return;
    const { providerSessionId } = event;
    if (providerSessionId && session && providerSessionId !== session.providerSessionId) {
      return retire('The native Agent changed conversation identity unexpectedly.', 'Identity mismatch.');
    }
    if (event.type === 'session.updated') title = event.payload.title.trim() || title;
    const { runningTurnId } = display.get();
    showAdapterEvent(display, event, { workspaceRoot, privatePaths });
    updatedAt = new Date().toISOString();
    if (runningTurnId !== null && display.get().runningTurnId === null) endTurn();
  }

  function isOver(): boolean {
    return closing !== null || display.get().hasExited;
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
    if (isOver()) return;
    words.release();
    const detail = redactSecretText(diagnostic) || message;
    display.apply({ type: 'notice', payload: { kind: 'error', message, detail } });
    display.change(loseAgent);
    endTurn();
    adapter.dispose().catch((error: unknown) => {
      start.onWarning(`Unable to release exited Agent adapter: ${redactSecretText(error)}`);
    });
  }

  /** An agent that does not stop when it is asked to is stopped. */
  function expectInterrupt(turnId: string): void {
    clearTimeout(interruptTimer);
    interruptTimer = setTimeout(() => {
      if (display.get().runningTurnId !== turnId || closing) return;
      void adapter.forceTerminate?.(`${label} did not confirm the interrupt in time.`)?.catch(() => {});
      retire(
        `${label} was stopped because it did not confirm the interrupt. Refresh to resume the saved session.`,
        'Interrupt confirmation timed out.',
      );
    }, INTERRUPT_MS).unref();
  }

  function metadata(): AgentSessionMetadata {
    const { model: selectedModel, effort: selectedEffort, mode: selectedMode } = choices;
    return { id: sessionId, instanceId, title, selectedModel, selectedEffort, selectedMode };
  }

  function record(): ConversationRecord {
    const { instanceId: _, ...kept } = metadata();
    const modelBindingRevision = session?.modelBindingRevision ?? stored?.modelBindingRevision;
    return {
      ...kept,
      provider: descriptor.id,
      providerSessionId: session?.providerSessionId ?? '',
      sourceScopeId,
      workspaceRoot,
      createdAt,
      updatedAt,
      isConfirmed,
      ...(modelBindingRevision !== undefined && { modelBindingRevision }),
    };
  }

  function snapshot(): AgentSessionSnapshot {
    return {
      revision: display.revision(),
      session: metadata(),
      display: display.get(),
      runtime: inspection?.runtime ?? descriptor,
      providers: inspection?.providers ?? [],
      models: inspection?.models ?? [],
      modes: inspection?.modes ?? [],
      commands: inspection?.commands ?? [],
      capabilities: inspection?.capabilities ?? null,
    };
  }

  async function close(): Promise<void> {
    closing ??= (async () => {
      clearTimeout(interruptTimer);
      start.onChanged(record());
      display.change(loseAgent);
      feed.close();
      finishReferences();
      await adapter.dispose();
    })();
    await closing;
  }

  return {
    instanceId,
    label,
    display,
    adapter,
    feed,
    privatePaths,
    snapshot,
    capabilities: () => inspection?.capabilities ?? null,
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
      if (!isOver()) return;
      throw new Error(`${label} is disconnected. Refresh to resume the saved session.`);
    },
    /** Until the agent has a better name for it. */
    nameAfter(prompt: string): void {
      const [firstLine = ''] = prompt.trim().split('\n');
      if (title === untitled && firstLine !== '') title = firstLine.slice(0, MAX_TITLE_LENGTH);
    },
    expectInterrupt,
    close,
  };
}

function requireAccount({ account }: AgentRuntimeInspection, label: string): void {
  if (!account || account.account || !(account.requiresOpenaiAuth || account.requiresRuntimeSetup)) return;
  const code = account.requiresOpenaiAuth ? 'AUTHENTICATION_REQUIRED' : 'RUNTIME_SETUP_REQUIRED';
  const message = account.error ?? `${label} requires authentication or model setup.`;
  throw Object.assign(new Error(message), { code });
}
