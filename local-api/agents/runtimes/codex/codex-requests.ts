/*
 * Carries the questions of Codex to the user and the answers back. Notifications must be passed to
 * `note` before the question comes, since they alone hold the files of a change. `ask` then
 * answers at once what is already allowed, or keeps the request open and tells an event with an id
 * of its own. Whatever settles a request takes it out of the open ones first, so none is answered
 * twice. The end of a turn, a cancellation and a withdrawal by Codex each empty that store in
 * their own way.
 */
import { randomUUID } from 'node:crypto';
import { AGENT_APPROVAL_DECISIONS, type AgentApprovalDecision } from '#shared/agents/contract/constants.ts';
import type { AgentQuestionPrompt } from '#shared/agents/contract/display.ts';
import { isOpaqueId } from '#shared/agents/contract/validation.ts';
import { fieldsOf, type Fields } from '#shared/fields.ts';
import { eventsOfTurn, type AgentApprovalRequest, type AgentEvent } from '../../agent-events/agent-event.ts';
import { recordsOf, textOf } from '../../protocols/agent-records.ts';
import { createAllowedCalls, createOpenRequests, type AgentCall } from '../../protocols/open-requests.ts';
import { tellCodexItem } from './codex-items.ts';
import { commandInShell } from './shell-command.ts';

/* What Codex asks during a turn, also for its helpers, which have threads of their own. It waits for each answer. */

interface OpenRequest {
  /**
   * The id that Codex gave, under which it expects the reply. The page gets another one, as this
   * may be a number or hold characters that an id there must not have.
   */
  readonly nativeId: unknown;
  readonly method: string;
  /**
   * Kept whole, because the reply may need them, and so does asking again in a later turn.
   */
  readonly params: Fields;
  /**
   * The turn in which it was shown, so that later events about it land in the same place.
   */
  readonly turnId: string;
  /** Shown only for this question: of what helpers do, nothing else is. */
  readonly helpersChange: Fields | null;
}

const COMMAND = 'item/commandExecution/requestApproval';
const FILE_CHANGE = 'item/fileChange/requestApproval';
const PERMISSIONS = 'item/permissions/requestApproval';
const QUESTION = 'item/tool/requestUserInput';
/** Of Codex before it uses a tool of a server. What the servers themselves ask is refused. */
const SERVER_REQUEST = 'mcpServer/elicitation/request';
const ACCEPTED = { action: 'accept', content: {}, _meta: null };

/** What people here can answer. */
export function isCodexQuestion(method: string, params: Fields): boolean {
  // The method alone does not decide: requests of servers use the same one, and only the mark in
  // `_meta` tells them apart.
  if (method === SERVER_REQUEST) return isToolCall(params);
  return [COMMAND, FILE_CHANGE, PERMISSIONS, QUESTION].includes(method);
}

function isToolCall({ _meta }: Fields): boolean {
  return fieldsOf(_meta)['codex_approval_kind'] === 'mcp_tool_call';
}

export function createCodexRequests(
  threadId: () => string,
  reply: (id: unknown, result: object) => void,
  onEvent: (event: AgentEvent) => void,
) {
  const open = createOpenRequests<OpenRequest>('Codex');
  /** Codex itself would allow every call of an MCP tool. */
  const allowed = createAllowedCalls();
  /** What would be written, and where: Codex tells that before it asks, and not in its question. */
  const fileChanges = new Map<string, Fields>();

  // Remembers file changes from their start until they are completed.
  function note(method: string, params: Fields): void {
    const item = fieldsOf(params['item']);
    if (method === 'item/started' && item['type'] === 'fileChange') {
      fileChanges.set(changeKey(params, item['id']), item);
    } else if (method === 'item/fileChange/patchUpdated') {
      const { itemId, changes } = params;
      // A newer patch replaces the former one, so that the question shows what would be written
      // now.
      fileChanges.set(changeKey(params, itemId), { type: 'fileChange', changes });
    } else if (method === 'item/completed') {
      // Comes for items of every type. For those that are no file change, there is nothing to
      // delete.
      fileChanges.delete(changeKey(params, item['id']));
    }
  }

  function ask(nativeId: unknown, method: string, params: Fields, turnOf: () => string): void {
    const call = isToolCall(params) ? callOf(params) : null;
    // Before the turn is looked up and before any event, so an allowed call leaves no trace of a
    // question.
    if (call && allowed.has(call)) return reply(nativeId, ACCEPTED);
    const turnId = turnOf();
    const event = eventsOfTurn(turnId);
    // Without an item id or a noted change this finds nothing, and the question is shown without
    // paths.
    const change = fileChanges.get(changeKey(params, params['itemId']));
    const isOfHelper = change !== undefined && params['threadId'] !== threadId();
    // The id is new, as the helper's own may equal one of the main thread and would then overwrite
    // its row.
    const helpersChange = isOfHelper ? { ...change, id: randomUUID() } : null;
    // Told before the question, so that the row exists when the question refers to it.
    if (helpersChange) tellCodexItem(helpersChange, false, event).forEach(onEvent);
    // The id from Codex is used only if a page can handle it. Otherwise the question stands
    // without an item.
    const itemId = helpersChange?.id ?? (isOpaqueId(params['itemId']) ? params['itemId'] : null);
    // Opened before the event goes out, because an answer may follow at once.
    const requestId = open.add({ nativeId, method, params, turnId, helpersChange });
    if (method === QUESTION) {
      // Each question is described on its own, and they are all answered together.
      const questions = questionsOf(params).map(questionOf);
      return onEvent(event('question.requested', { requestId, questions }, itemId));
    }
    // The call of a tool shows its input and offers what `allowed` permits for it. Everything else
    // is described by its method and parameters.
    const approval = call
      ? ({
          kind: 'tool',
          title: textOf(params['message'], 300) || `Use a tool of ${textOf(params['serverName'], 160)}`,
          input: call.input,
          availableDecisions: allowed.decisions(call),
        } as const)
      : {
          ...approvalOf(method, params),
          path: change ? pathsOf(change['changes']) : null,
        };
    return onEvent(event('approval.requested', { requestId, ...approval }, itemId));
  }

  // Expects a request that was already taken out of the open ones.
  function decide(request: OpenRequest, decision: AgentApprovalDecision): void {
    const { nativeId, method, params, turnId, helpersChange } = request;
    const isAccepted = decision === 'accept' || decision === 'acceptForSession';
    if (helpersChange) {
      // The row ends with the answer, since nothing else of the helper is shown that could end it.
      // A refusal appears there as cancelled.
      const ended = { ...helpersChange, status: isAccepted ? 'completed' : 'declined' };
      tellCodexItem(ended, true, eventsOfTurn(turnId)).forEach(onEvent);
    }
    const isForSession = decision === 'acceptForSession';
    switch (method) {
      case QUESTION:
        // Questions have no form for a refusal, so they are answered with no answers.
        return reply(nativeId, { answers: {} });
      case PERMISSIONS: {
        // Grants exactly what was asked for, or nothing. Any decision but the one for the session
        // holds for the turn.
        const permissions = isAccepted ? params['permissions'] : {};
        return reply(nativeId, { permissions, scope: isForSession ? 'session' : 'turn' });
      }
      case SERVER_REQUEST:
        // Remembered here, as the reply is the same for once and for the session. Later calls are
        // compared with it in `ask`.
        if (isForSession) allowed.add(callOf(params));
        // What was not accepted goes back by its name, `decline` or `cancel`.
        return reply(nativeId, isAccepted ? ACCEPTED : { action: decision });
      default:
        // For commands and file changes Codex takes the decision as it is.
        return reply(nativeId, { decision });
    }
  }

  return {
    note,
    ask,
    // Taking it out comes first and throws if the id is no longer open.
    decide: (requestId: string, decision: AgentApprovalDecision) => decide(open.take(requestId), decision),
    answer(requestId: string, rows: readonly (readonly string[])[] | null): void {
      const request = open.take(requestId);
      const { nativeId, params } = request;
      // No rows means that the user did not want to answer.
      if (!rows) return decide(request, 'decline');
      // Row and question belong together by their position. A missing row becomes an empty answer,
      // and a second question without an id is named `question-2`.
      const answers = questionsOf(params).map(({ id }, index) => [
        textOf(id) || `question-${index + 1}`,
        { answers: rows[index] ?? [] },
      ]);
      return reply(nativeId, { answers: Object.fromEntries(answers) });
    },
    cancelAll(): void {
      // Each one gets a reply, since Codex would otherwise go on waiting.
      for (const request of open.takeAll()) decide(request, 'cancel');
    },
    isWaiting: () => !open.isEmpty(),
    /** A turn has ended, and with it what was shown of its questions. Helpers in the background still wait for theirs. */
    askAgain(turnOf: () => string): void {
      // All are taken out before the first is asked again, so the new ones are not gone through a
      // second time.
      for (const { nativeId, method, params } of open.takeAll()) {
        // Those of the main thread are dropped without a reply, as their turn is over. The others
        // get a new id and the new turn.
        if (params['threadId'] !== threadId()) ask(nativeId, method, params, turnOf);
      }
    },
    /** Codex no longer waits for the answer. */
    withdraw(nativeId: unknown): void {
      const requestId = open.find((request) => request.nativeId === nativeId);
      if (requestId === null) return;
      // No reply goes out. The event only tells the page that this question can no longer be
      // answered.
      const { turnId } = open.take(requestId);
      onEvent(eventsOfTurn(turnId)('request.closed', { requestId }));
    },
  };
}

/** What two helpers do may have one name. */
function changeKey({ threadId }: Fields, itemId: unknown): string {
  // As JSON the two parts stay apart, which a plain joining of both could not promise.
  return JSON.stringify([threadId, itemId]);
}

/** A file may also move while it changes. */
function pathsOf(changes: unknown): string {
  // Each path is followed by its new name, if there is one. A move from `a` to `b` gives two
  // lines.
  const paths = recordsOf(changes).flatMap(({ path, kind }) => [path, fieldsOf(kind)['move_path']]);
  return paths.filter(Boolean).map(String).join('\n');
}

function questionsOf({ questions }: Fields): readonly Fields[] {
  // Used both for asking and for answering, so that the positions agree even if more were sent.
  return recordsOf(questions).slice(0, 16);
}

/** Its message names the server and the tool. */
function callOf({ message, _meta }: Fields): AgentCall {
  // The message and the input together make up the call that is remembered, so a change in either
  // leads to a new question.
  return { tool: textOf(message), input: fieldsOf(fieldsOf(_meta)['tool_params']) };
}

/**
 * Methods that are missing here count as commands.
 */
const KINDS = { [FILE_CHANGE]: 'file-change', [PERMISSIONS]: 'permissions' } as const;

function approvalOf(method: string, params: Fields): Omit<AgentApprovalRequest, 'requestId'> {
  const { command, cwd, reason, grantRoot, commandActions } = params;
  // Either of them means that accepting would also change a lasting rule, which the question has
  // to say.
  const { proposedExecpolicyAmendment: rule, proposedNetworkPolicyAmendments: networkRules } = params;
  const { host, protocol } = fieldsOf(params['networkApprovalContext']);
  // A host makes it a question about the network, whatever the method is.
  const network = { host: textOf(host), protocol: textOf(protocol) };
  // A command brings its further wishes under one name, a request for permissions under the other.
  // Both end as lines below the reason.
  const wanted = permissionsOf(fieldsOf(params['additionalPermissions'] ?? params['permissions']));
  return {
    kind: network.host === '' ? (KINDS[method as keyof typeof KINDS] ?? 'command') : 'network',
    title: '',
    command: commandInShell(textOf(command, Infinity)) || null,
    cwd: method === COMMAND ? textOf(cwd) || null : null,
    reason: [textOf(reason), ...wanted].join('\n') || null,
    grantRoot: textOf(grantRoot) || null,
    ...((rule || recordsOf(networkRules).length > 0) && { policyChangeRequested: true as const }),
    commandActions: recordsOf(commandActions),
    networkApprovalContext: network.host === '' ? null : network,
    // Codex lists fewer, and honours all.
    availableDecisions: AGENT_APPROVAL_DECISIONS,
  };
}

/** What the agent may do besides, in a line each. */
function permissionsOf({ network, fileSystem }: Fields): readonly string[] {
  const { entries, read, write } = fieldsOf(fileSystem);
  // A place is a path, a pattern or a special value, and the last is shown as JSON.
  const places = recordsOf(entries).map(({ access, path }) => {
    const { path: place, pattern, value } = fieldsOf(path);
    return `${textOf(access)}: ${textOf(place) || textOf(pattern) || JSON.stringify(value)}`;
  });
  // Older versions know only these.
  const former = Object.entries({ read, write }).flatMap(([access, paths]) =>
    [paths ?? []].flat().map((place) => `${access}: ${textOf(place)}`),
  );
  // The same place may come in both forms, and the set keeps one line. `read: /etc` and `write:
  // /etc` stay two.
  return [...(fieldsOf(network)['enabled'] === true ? ['network'] : []), ...new Set([...places, ...former])];
}

/**
 * `index` serves only to name a question without a header: the first becomes `Question 1`.
 */
function questionOf(
  { header, question, options, isOther, isSecret }: Fields,
  index: number,
): AgentQuestionPrompt {
  // Free text is allowed unless Codex rules it out, and also then if there are no options, as
  // nothing could be answered otherwise.
  return {
    header: textOf(header, 160) || `Question ${index + 1}`,
    question: textOf(question, 2_000) || 'Input required',
    multiple: false,
    ...(isSecret === true && { masked: true }),
    custom: isOther !== false || recordsOf(options).length === 0,
    options: recordsOf(options)
      .slice(0, 64)
      .map(({ label, description }) => ({
        label: textOf(label, 300),
        description: textOf(description, 1_000),
      })),
  };
}
