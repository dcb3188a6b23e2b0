/*
 * Runs one agent conversation inside its own process and exposes it as methods that the main
 * process calls. The start method opens the conversation and keeps it with its turns in one shared
 * variable; snapshot, command, compact, fork and the display feed fail until that is set.
 * Discovering and deleting stored conversations work without it, through a short-lived adapter
 * that nobody listens to. In the other direction, reports go to the main process without waiting,
 * whereas requests for models wait for an answer.
 */
import type {
  AgentHostCalls,
  AgentHostReports,
  AgentModelCalls,
  FoundConversations,
} from '#local-api/agents/conversation/agent-host-calls.ts';
import {
  startConversation,
  type Conversation,
  type ConversationStart,
} from '#local-api/agents/conversation/conversation.ts';
import { feedPage } from '#local-api/agents/conversation/display-feed.ts';
import { createAgentTurns, type AgentTurns } from '#local-api/agents/conversation/turns.ts';
import { findAgentRuntime } from '#local-api/agents/runtimes/agent-runtimes.ts';
import type { AgentAdapter, ForkPlace } from '#local-api/agents/runtimes/agent-adapter.ts';
import { assertHistorySourceScope } from '#local-api/agents/runtimes/history-source.ts';
import type { AgentRuntime } from '#local-api/agents/runtimes/agent-runtime.ts';
import { observeStartedPrograms } from '#local-api/programs/start-program.ts';
import type { Port, Wire } from '#runtime/port.ts';
import { codedError } from '#shared/coded-error.ts';
import type { AgentPart } from '#shared/agents/contract/display.ts';
import type { AgentSessionSnapshot } from '#shared/agents/contract/session-snapshot.ts';
import type { ModelConnectionPort } from '#shared/agents/models/model-lease.ts';
import { fieldsOf } from '#shared/fields.ts';
import type { ItemHost, ItemHostService } from '../item-hosts/item-host-runtime.ts';

/** The keyring may ask its user, and a large model on this machine is loaded first. */
const MODEL_MS = 80_000;

/** The one conversation of this process. The main process says what is done in it, and a page follows it. */
export function createAgentHostService(host: ItemHost, appVersion: string): ItemHostService {
  let started: { readonly conversation: Conversation; readonly turns: AgentTurns } | null = null;
  // Registered before any method can be called, so programs started by a later call are reported
  // as well.
  observeStartedPrograms(host.nativeProcesses.report);

  // The way in for whatever needs a running conversation; the coded error lets the caller tell
  // this case from others.
  function require() {
    if (started) return started;
    throw codedError('SESSION_STALE', 'This conversation has not begun.');
  }

  /** The conversation goes on when the main process cannot listen; what it missed comes with the next report. */
  function report<Name extends keyof AgentHostReports>(name: Name, ...args: AgentHostReports[Name]): void {
    host
      .callMain(name, args)
      .catch((error: unknown) => console.warn(`The report “${name}” was lost:`, error));
  }

  // Unlike a report, a failure here reaches the caller. The cast checks nothing at run time, so
  // the Answer type must agree with what the main process returns.
  async function askForModels<Name extends keyof AgentModelCalls, Answer>(
    name: Name,
    ...args: AgentModelCalls[Name]
  ): Promise<Answer> {
    return (await host.callMain(name, args, { timeoutMs: MODEL_MS })) as Answer;
  }
  const modelConnections: ModelConnectionPort = {
    read: () => askForModels('readModels'),
    acquire: (route) => askForModels('acquireModel', route),
    validate: (leaseId, route) => askForModels('validateModel', leaseId, route),
    release: (leaseId) => askForModels('releaseModel', leaseId),
  };

  async function start(request: AgentHostCalls['start'][0]): Promise<AgentSessionSnapshot> {
    if (started) throw codedError('SESSION_EXISTS', 'This process already has a conversation.');
    // The request is spread first, so the fields set below win over any of the same name in it.
    const conversation = await startConversation({
      ...request,
      appVersion,
      runtime: findRuntime(request.runtimeId),
      modelConnections,
      onChanged: (record) => report('keepRecord', record),
      onReferencesDone: (paths) => report('finishReferences', paths),
      onReferencesRefused: (paths) => report('releaseReferences', paths),
      onWarning: (message) => console.warn(message),
    });
    started = { conversation, turns: createAgentTurns(conversation) };
    // The conversation is already stored at this point, so closeAll can still reach it if this
    // throws.
    host.assertOpen();
    return conversation.snapshot();
  }

  /** For a look at what the agent keeps: no conversation is opened. */
  function lookInto(
    runtime: AgentRuntime,
    place: Pick<ConversationStart, 'program' | 'workspaceRoot'>,
  ): AgentAdapter {
    // An adapter requires listeners, but events from a mere look concern no conversation.
    const unheard = () => {};
    const listeners = { onEvent: unheard, onExit: unheard, onStored: unheard };
    return runtime.createAdapter({ ...place, appVersion, modelConnections, ...listeners });
  }

  async function discover(request: AgentHostCalls['discover'][0]): Promise<FoundConversations> {
    const { runtimeId, cursor, ...place } = request;
    const runtime = findRuntime(runtimeId);
    // Listing is optional for an adapter. Without it page is undefined, and the spread below
    // leaves the empty list and the null cursor in place.
    const page = await lookInto(runtime, place).listConversations?.(cursor);
    const sourceScopeId = runtime.historySource(place.program.environment);
    // The scope comes last, so nothing in the page can replace it. The caller has to hand it back
    // to deleteStored.
    return { sessions: [], nextCursor: null, ...page, sourceScopeId };
  }

  async function deleteStored(request: AgentHostCalls['deleteStored'][0]): Promise<void> {
    const { runtimeId, providerSessionId, sourceScopeId, ...place } = request;
    const runtime = findRuntime(runtimeId);
    // Must come before the deletion: the same session id could mean something else if the
    // environment now points to another history.
    assertHistorySourceScope(runtime.historySource(place.program.environment), sourceScopeId);
    const agent = lookInto(runtime, place);
    if (!agent.deleteConversation) throw new Error(`${runtime.displayName} deletes no conversations.`);
    await agent.deleteConversation(providerSessionId);
  }

  const methods: { readonly [Name in keyof AgentHostCalls]: (...args: AgentHostCalls[Name]) => unknown } = {
    start,
    discover,
    deleteStored,
    snapshot: () => require().conversation.snapshot(),
    command: (request) => require().turns.dispatch(request),
    compact: () => require().turns.compact(),
    // Null copies the whole conversation, which must not have a running turn. With a turn id the
    // copy ends before that turn, so one that is running does not matter.
    fork(beforeTurnId) {
      const { conversation } = require();
      conversation.requireConnected();
      const { adapter, display } = conversation;
      const { runningTurnId, parts } = display.get();
      const isOver = runningTurnId === null || beforeTurnId !== null;
      if (!isOver) throw new Error('Stop the active turn before copying this conversation.');
      const { fork, forkBeforePrompt } = conversation.capabilities;
      // Both are needed: the method on the adapter and the capability for this kind of copy, since
      // an agent may copy whole conversations but not parts.
      if (adapter.forkSession && (beforeTurnId === null ? fork : forkBeforePrompt)) {
        return adapter.forkSession(beforeTurnId === null ? null : placeBefore(beforeTurnId, parts));
      }
      throw new Error(`${conversation.label} does not copy conversations.`);
    },
  };

  return Object.freeze({
    methods,
    // Throws when no conversation has begun. The page answers with how much it has shown, which is
    // passed on to the feed, and closing the port stops the feed.
    attachDisplay(port: Port) {
      const page = feedPage(require().conversation, (news) => port.post(news as unknown as Wire));
      port.on('message', (message) => page.noteShown(Number(fieldsOf(message)['shown'])));
      port.on('closed', page.stop);
    },
    // Does nothing when no conversation was started.
    closeAll: async () => started?.conversation.close(),
  });
}

/**
 * Finds the turn after which a copy ends. With turns t1, t2 and t3, a copy before t3 has t2 as its
 * last turn. Before t1, or before an unknown id, the index falls below zero, nothing is found, and
 * it throws.
 */
function placeBefore(nextTurnId: string, parts: readonly AgentPart[]): ForkPlace {
  // Many parts can share a turn and some have none. The set keeps the order of first appearance,
  // so the parts have to be in the order of the conversation.
  const turnIds = [...new Set(parts.map(({ turnId }) => turnId))].filter((turnId) => turnId !== null);
  const lastTurnId = turnIds[turnIds.indexOf(nextTurnId) - 1];
  if (lastTurnId === undefined) throw new Error('Nothing is known of what was said before.');
  return { lastTurnId, nextTurnId };
}

function findRuntime(id: string): AgentRuntime {
  const runtime = findAgentRuntime(id);
  if (runtime) return runtime;
  throw codedError('RUNTIME_UNKNOWN', `There is no agent “${id}”.`);
}
