/*
 * Follows one turn of Pi record by record and returns the events that each one causes. Message and
 * compaction counters give streamed and final reports of the same thing the same id, while a map
 * of running tools fills in what later records leave out. Failures and silence are only remembered
 * along the way, and settling decides from them how the turn ends. A kept conversation is split
 * into turns and replayed through the same code, so history and live turns are told alike.
 */
import type { Failure } from '#shared/coded-error.ts';
import type { AgentActivity } from '#shared/agents/contract/display.ts';
import { fieldsOf, listOf, type Fields } from '#shared/fields.ts';
import { eventsOfTurn, type AgentEvent, type ToldPrompt } from '../../agent-events/agent-event.ts';
import {
  attemptOf,
  createCallIds,
  recordsOf,
  showAttachments,
  textOf,
  THINKING,
  usageOf,
} from '../agent-records.ts';
import { contentText } from './pi-dialect.ts';
import { describeTool, resultText, type PiTool } from './pi-tools.ts';

/*
 * Turns what Pi reports of one turn into the events of a conversation. What a model thinks stays with it: only that it
 * thinks is told.
 */

interface TurnOptions {
  /**
   * Null when there is no turn; ids then hold a fixed word in its place.
   */
  readonly turnId: string | null;
  readonly namespace: string;
  /** The agent's name in messages. */
  readonly label: string;
  /** Of the model, in tokens. */
  readonly contextWindow?: unknown;
}

export type PiTurn = ReturnType<typeof createPiTurn>;

export function createPiTurn({ turnId, namespace, label, contextWindow }: TurnOptions) {
  const event = eventsOfTurn(turnId);
  const tools = new Map<string, PiTool>();
  const toolIdOf = createCallIds();
  const thoughts = new Set<string>();
  // Counts the assistant's messages. It must rise at the start of a message, before any id is made
  // from it, or two messages would share their items.
  let message = 0;
  let compactions = 0;
  let failure: Failure | null = null;
  let isInterrupted = false;
  let isSettled = false;
  /** The last message had neither a word nor a deed. */
  let wasSilent = false;

  // Block 0 of the second message in turn "t1" with namespace "pi" gives "pi:assistant:t1:2:0". A
  // streamed piece and the finished text meet in one item because both use the block's index; an
  // index that is no safe integer counts as 0.
  const itemOf = (kind: string, index: unknown) =>
    `${namespace}:${kind}:${turnId ?? 'turn'}:${message}:${Number.isSafeInteger(index) ? String(index) : 0}`;

  function receive(record: Fields): AgentEvent[] {
    // The end of a turn is final: records that come late add nothing to it.
    if (isSettled) return [];
    switch (record['type']) {
      case 'message_start':
        if (fieldsOf(record['message'])['role'] === 'assistant') message += 1;
        return [];
      case 'message_update':
        return updateMessage(fieldsOf(record['assistantMessageEvent']));
      case 'message_end':
        return endMessage(fieldsOf(record['message']));
      case 'tool_execution_start':
        return startTool(record);
      case 'tool_execution_update':
        return updateTool(record);
      case 'tool_execution_end':
        return endTool(record);
      case 'auto_retry_start':
        return [
          event('connection.updated', {
            state: 'reconnecting',
            message: textOf(record['errorMessage']),
            ...attemptOf(record['attempt'], record['maxAttempts']),
          }),
        ];
      case 'auto_retry_end':
        if (record['success'] === true) return [event('connection.updated', { state: 'connected' })];
        // Once the user has stopped the turn, giving up on retries is no error to tell.
        if (isInterrupted) return [];
        failure = { message: textOf(record['finalError']) || `${label} exhausted its automatic retries.` };
        return [event('notice', { kind: 'error', ...failure })];
      case 'compaction_start':
        compactions += 1;
        return [compaction('running')];
      case 'compaction_end':
        if (textOf(record['errorMessage'])) failure = { message: textOf(record['errorMessage']) };
        // An aborted compaction counts as cancelled even if it also brings an error message.
        return [
          compaction(record['aborted'] ? 'cancelled' : record['errorMessage'] ? 'failed' : 'completed'),
        ];
      case 'extension_error': {
        const text = textOf(record['error']) || `A ${label} extension failed.`;
        return [event('notice', { kind: 'warning', message: text })];
      }
      case 'agent_end':
        // The last assistant message decides. A list without one leaves the remembered failure as
        // it was.
        noteFailure(fieldsOf(recordsOf(record['messages']).findLast(({ role }) => role === 'assistant')));
        return [];
      case 'agent_settled':
        return settle();
      default:
        return [];
    }
  }

  function compaction(status: AgentActivity['status']): AgentEvent {
    // Start and end see the same count, so the end updates the item that the start has made.
    const id = `${namespace}:compaction:${turnId ?? 'idle'}:${compactions}`;
    return event(
      'activity.updated',
      { kind: 'tool', tool: 'compaction', label: 'Compacting context', status },
      id,
    );
  }

  function updateMessage({ type, contentIndex, delta: text }: Fields): AgentEvent[] {
    if (type === 'text_delta' && typeof text === 'string' && text !== '') {
      return [event('assistant.delta', { text }, itemOf('assistant', contentIndex))];
    }
    return type === 'thinking_start' || type === 'thinking_delta' ? think(contentIndex) : [];
  }

  // Told once for each block, whether its start, a delta or the finished message comes first.
  function think(index: unknown): AgentEvent[] {
    const item = itemOf('reasoning', index);
    if (thoughts.has(item)) return [];
    thoughts.add(item);
    return [event('activity.updated', THINKING, item)];
  }

  function endMessage(given: Fields): AgentEvent[] {
    if (given['role'] !== 'assistant') return [];
    noteFailure(given);
    const blocks = listOf(given['content']);
    // Blank text is no word, and a message without blocks is silent as well. Each assistant
    // message overwrites this, so only the last one matters when the turn settles.
    wasSilent = blocks.map(fieldsOf).every(({ type, text }) => type !== 'toolCall' && !textOf(text).trim());
    const said = blocks.flatMap((block, index) => {
      const { type, text, id, name, arguments: args } = fieldsOf(block);
      if (type === 'thinking') return think(index);
      // Announces the call before it runs. A later execution record with the same call id updates
      // the same item, and in a replay this is where the arguments come from, as the result is
      // passed on without them.
      if (type === 'toolCall') return startTool({ toolCallId: id, toolName: name, args });
      if (type !== 'text' || typeof text !== 'string' || text === '') return [];
      // Only the last block can have been cut by the length limit; those before it were finished.
      const truncated = given['stopReason'] === 'length' && index === blocks.length - 1;
      const answer = { text, ...(truncated && { truncated }) };
      return [event('assistant.completed', answer, itemOf('assistant', index))];
    });
    return given['usage'] ? [...said, tellUsage(fieldsOf(given['usage']))] : said;
  }

  function tellUsage({ input, output, cacheRead, cacheWrite, totalTokens, cost }: Fields): AgentEvent {
    const { total } = fieldsOf(cost);
    // Tokens read from and written to the cache are added up: 1,200 and 300 give 1,500. A missing
    // count is 0 here, and usageOf drops what is not above zero, so an unknown sum is not told as
    // 0.
    const usage = usageOf({
      inputTokens: input,
      outputTokens: output,
      totalTokens,
      cachedTokens: (Number(cacheRead) || 0) + (Number(cacheWrite) || 0),
      cost: total,
      contextWindow,
      tokens: totalTokens,
    });
    return event('usage.updated', usage);
  }

  /** Pi tries again what has failed: the last answer counts. */
  function noteFailure({ role, errorMessage, stopReason, content }: Fields): void {
    if (role !== 'assistant') return;
    const reason = textOf(stopReason).toLowerCase();
    // A model can think until it has no room left for an answer.
    const isSilent = reason === 'length' && recordsOf(content).every(({ type }) => type === 'thinking');
    const hasFailed = Boolean(errorMessage) || isSilent || reason === 'error' || reason === 'aborted';
    const words = textOf(errorMessage);
    // The code marks only a failure that Pi did not put into words; Pi's own message goes without
    // it.
    const code = isSilent && words === '' ? { code: 'MODEL_FULL' } : {};
    // An answer that did not fail sets this back to null, which is how a successful retry wipes
    // out the failure before it.
    failure = hasFailed ? { message: words || `${label} stopped with ${reason}.`, ...code } : null;
  }

  // Joins a record with what is already known of the call. Empty arguments do not replace earlier
  // ones, and the output stays until the caller sets a new one.
  function knownTool({ toolName, args }: Fields, id: string): PiTool {
    const old = tools.get(id);
    const given = fieldsOf(args);
    return {
      name: textOf(toolName) || old?.name || 'tool',
      args: Object.keys(given).length > 0 ? given : (old?.args ?? {}),
      output: old?.output ?? '',
    };
  }

  function startTool(record: Fields): AgentEvent[] {
    const id = toolIdOf(record['toolCallId']);
    const tool = knownTool(record, id);
    tools.set(id, tool);
    return [event('activity.updated', describeTool(tool, 'running'), id)];
  }

  function updateTool(record: Fields): AgentEvent[] {
    const id = toolIdOf(record['toolCallId']);
    const old = knownTool(record, id);
    // Each update brings the output so far, not just the new piece, so it replaces the stored one.
    const tool = { ...old, output: resultText(record['partialResult']) };
    tools.set(id, tool);
    const activity = describeTool(tool, 'running');
    if (activity.output === old.output || activity.output === '') return [];
    // Pi shows the end of a long output: what does not continue the old one takes its place.
    if (!tool.output.startsWith(old.output)) return [event('activity.updated', activity, id)];
    // Only what is new is sent: after "ab", an output of "abcd" adds "cd".
    return [
      event('activity.output', { kind: activity.kind, output: tool.output.slice(old.output.length) }, id),
    ];
  }

  function endTool(record: Fields): AgentEvent[] {
    const id = toolIdOf(record['toolCallId']);
    const tool = { ...knownTool(record, id), output: resultText(record['result']) };
    // The call is over, so its stored output can go. Its name keeps its id in toolIdOf.
    tools.delete(id);
    return [
      event(
        'activity.updated',
        describeTool(tool, record['isError'] ? 'failed' : 'completed', record['result']),
        id,
      ),
    ];
  }

  // An interruption outweighs a failure, and a failure outweighs silence. A silent turn still
  // completes, but with a warning, so that the user is not left with nothing.
  function settle(): AgentEvent[] {
    isSettled = true;
    if (isInterrupted) return [event('turn.interrupted', {})];
    if (failure === null && wasSilent) {
      const notice = { kind: 'warning', problem: 'silent', message: '' } as const;
      return [event('notice', notice), event('turn.completed', {})];
    }
    if (failure === null) return [event('turn.completed', {})];
    return [event('notice', { kind: 'error', ...failure }), event('turn.failed', {})];
  }

  return {
    turnId,
    toolIdOf,
    receive,
    /** However it ends now, the user has stopped it. */
    interrupt: () => {
      isInterrupted = true;
    },
    isInterrupted: () => isInterrupted,
    settle,
    event,
  };
}

/** A conversation that Pi has kept, turn by turn. */
export function readPiTurns(
  messages: readonly Fields[],
  options: Omit<TurnOptions, 'turnId'>,
): readonly (readonly AgentEvent[])[] {
  const turns: Fields[][] = [];
  for (const message of messages) {
    // Each user message opens a turn. Messages before the first one get a turn of their own:
    // assistant, user, assistant makes two turns, the first without a prompt.
    if (message['role'] === 'user' || turns.length === 0) turns.push([]);
    turns.at(-1)?.push(message);
  }
  return turns.map((turn, index) =>
    tellTurn(turn, { ...options, turnId: `${options.namespace}:history:${index + 1}` }),
  );
}

/**
 * Feeds kept messages to a fresh turn as if they arrived live. Each is started before it is ended,
 * so that the message counter is right when ids are made, and settling comes last because it
 * closes the turn to further records.
 */
function tellTurn(messages: readonly Fields[], options: TurnOptions): AgentEvent[] {
  const turn = createPiTurn(options);
  const [first] = messages;
  const started = turn.event('turn.started', first?.['role'] === 'user' ? readPrompt(first['content']) : {});
  const said = messages.flatMap((message) => {
    const { role, toolCallId, toolName, isError, stopReason } = message;
    if (stopReason === 'aborted') turn.interrupt(); // by the user, or with its program
    turn.receive({ type: 'message_start', message });
    // User messages pass through here as well, but yield nothing: their words are already in the
    // event that starts the turn.
    if (role !== 'toolResult') return turn.receive({ type: 'message_end', message });
    return turn.receive({ type: 'tool_execution_end', toolCallId, toolName, isError, result: message });
  });
  return [started, ...said, ...turn.settle()];
}

/**
 * Pictures are told by their type alone, and the references are left out when there are none.
 */
function readPrompt(content: unknown): ToldPrompt {
  const pictures = recordsOf(content).filter(({ type }) => type === 'image');
  const references = showAttachments(pictures.map(({ mimeType }) => ({ mime: textOf(mimeType, 160) })));
  return { text: contentText(content), ...(references.length > 0 && { references }) };
}
