/*
 * Keeps the state of one turn and translates each record given to receive into zero or more
 * events. Streamed pieces come first and whole messages later; both compute the same item ids, so
 * the later event can complete the earlier one. Tools are kept by id from their start to their
 * result, in a map that the caller may share between turns. A result record reports usage and then
 * the outcome through settle, which the caller can also use when no result comes.
 */
import { randomUUID } from 'node:crypto';
import type { AgentUsage } from '#shared/agents/contract/display.ts';
import { isOpaqueId } from '#shared/agents/contract/validation.ts';
import { fieldsOf, type Fields } from '#shared/fields.ts';
import { eventsOfTurn, type AgentEvent } from '../../agent-events/agent-event.ts';
import {
  attemptOf,
  PLAN,
  planOf,
  recordsOf,
  textOf,
  THINKING,
  usageOf,
} from '../../protocols/agent-records.ts';
import {
  commandOutput,
  describeTool,
  isRefused,
  isTodoList,
  resultText,
  type ClaudeTool,
} from './claude-tools.ts';

/*
 * Turns what Claude Code reports of one turn into the events of a conversation. What the model thinks stays with it: only
 * that it thinks is told.
 */

export type ClaudeTurn = ReturnType<typeof createClaudeTurn>;

/** `tools` are those under way: a helper in the background goes on with its own when the turn is over. */
export function createClaudeTurn(turnId: string, tools = new Map<string, ClaudeTool>()) {
  const event = eventsOfTurn(turnId);
  /** How many blocks of a message are complete: each comes in a message of its own. */
  const completed = new Map<string, number>();
  // Set by message_start, since the deltas that follow carry only the index of their block.
  let messageId = '';
  let isThinking = false;
  let isRetrying = false;
  let isInterrupted = false;
  // Held back until the turn ends, because a request that failed may still be followed by one that
  // succeeds.
  let failure: string | null = null;
  let usage: AgentUsage = {};

  // Block 1 of message "m1" in turn "t" is "claude:m1:block:1"; without a message id it is
  // "claude:t:block:1".
  const blockId = (message: string, index: unknown) => `claude:${message || turnId}:block:${String(index)}`;
  // A random id keeps an unusable one out of the events, but a result can then no longer be
  // matched to its start.
  const toolId = (id: unknown) => (isOpaqueId(id) ? id : `claude:tool:${randomUUID()}`);

  function receive(record: Fields): AgentEvent[] {
    // Helpers of the agent work under one of its tools: what they do is told, what they say is for the agent.
    const isHelper = textOf(record['parent_tool_use_id']) !== '';
    switch (record['type']) {
      case 'stream_event':
        return isHelper ? [] : stream(fieldsOf(record['event']));
      case 'assistant':
        return completeBlocks(record, isHelper);
      // Results for helpers pass as well, since the tools that helpers start are also told and
      // must end.
      case 'user':
        return recordsOf(fieldsOf(record['message'])['content'])
          .filter(({ type }) => type === 'tool_result')
          .flatMap((result) => endTool(result, record['tool_use_result']));
      case 'system':
        return tellOfItself(record);
      case 'result':
        return end(record);
      default:
        return [];
    }
  }

  function tellOfItself(record: Fields): AgentEvent[] {
    switch (record['subtype']) {
      case 'compact_boundary':
        return [compaction()];
      case 'api_retry':
        return [retry(record)];
      case 'local_command_output': {
        const { uuid, content: text } = record;
        // Wrapped as an assistant message of one text block, with the uuid as message id, so that
        // it is shown like any other reply.
        return completeBlocks({ message: { id: uuid, content: [{ type: 'text', text }] } }, false);
      }
      case 'status': {
        const { permissionMode: mode } = record;
        // Only two modes are told apart: every mode but "plan" counts as "agent".
        return mode ? [event('session.updated', { mode: mode === 'plan' ? 'plan' : 'agent' })] : [];
      }
      default:
        return [];
    }
  }

  function stream({
    type,
    message,
    index,
    delta: given,
    content_block: block,
    usage: used,
  }: Fields): AgentEvent[] {
    const { type: kind, text } = fieldsOf(given);
    switch (type) {
      case 'message_start': {
        messageId = textOf(fieldsOf(message)['id'], 160);
        // The connection is only reported as restored when a retry was told before it.
        if (!isRetrying) return [];
        isRetrying = false;
        return [event('connection.updated', { state: 'connected' })];
      }
      case 'message_delta':
        return used ? tellRequestUsage(used) : [];
      case 'content_block_start':
        return fieldsOf(block)['type'] === 'tool_use' ? startTool(fieldsOf(block)) : [];
      case 'content_block_delta':
        if (kind === 'thinking_delta') return think();
        if (kind !== 'text_delta' || typeof text !== 'string' || text === '') return [];
        return [event('assistant.delta', { text }, blockId(messageId, index))];
      default:
        return [];
    }
  }

  function completeBlocks({ message, error }: Fields, isHelper: boolean): AgentEvent[] {
    const { id, content } = fieldsOf(message);
    const blocks = recordsOf(content);
    if (textOf(error) !== '') {
      // Kept for settle instead of being shown as a reply, so that it appears once, as the notice
      // of a failed turn.
      failure = resultText(content) || textOf(error);
      return [];
    }
    const name = textOf(id, 160);
    // Continues the numbering over messages with the same id. Two messages "m1" with one block
    // each yield blocks 0 and 1, the indexes that the stream used. Blocks that are not shown count
    // too, or the text after a thinking block would get the wrong id.
    const first = completed.get(name) ?? 0;
    completed.set(name, first + blocks.length);
    return blocks.flatMap((block, index) => {
      const { type, text } = block;
      if (type === 'tool_use') return startTool(block);
      if (isHelper) return [];
      if (type === 'thinking') return think();
      const isText = type === 'text' && typeof text === 'string' && text !== '';
      return isText ? [event('assistant.completed', { text }, blockId(name, first + index))] : [];
    });
  }

  function think(): AgentEvent[] {
    // The flag is not reset, so thinking is told at most once in a turn.
    if (isThinking) return [];
    isThinking = true;
    return [event('activity.updated', THINKING, `claude:reasoning:${turnId}`)];
  }

  /** Told twice: when the model begins to write its input, and with the whole of it. */
  function startTool({ id: given, name, input }: Fields): AgentEvent[] {
    const id = toolId(given);
    const old = tools.get(id);
    const whole = fieldsOf(input);
    // The second telling replaces the first under the same id. An empty input or a missing name
    // does not wipe out what is already known.
    const tool = {
      name: textOf(name) || old?.name || 'Tool',
      input: Object.keys(whole).length > 0 ? whole : (old?.input ?? {}),
    };
    tools.set(id, tool);
    if (isTodoList(tool)) {
      const plan = planOf(tool.input['todos']);
      // The list updates the one plan item instead of adding an entry per call, and a list without
      // steps tells nothing.
      return plan.steps.length > 0 ? [event('activity.updated', plan, PLAN)] : [];
    }
    return [event('activity.updated', describeTool(tool, 'running'), id)];
  }

  function endTool({ tool_use_id: given, content, is_error }: Fields, outcome: unknown): AgentEvent[] {
    const id = toolId(given);
    // A result whose start was not seen is still told, under a general name.
    const tool = tools.get(id) ?? { name: 'Tool', input: {} };
    tools.delete(id);
    if (isTodoList(tool) && is_error !== true) return [];
    const wasRefused = isRefused(outcome);
    const status = wasRefused ? 'cancelled' : is_error === true ? 'failed' : 'completed';
    // What the model reads of a refusal is meant for it alone.
    const output = commandOutput(fieldsOf(outcome), wasRefused ? '' : resultText(content));
    return [event('activity.updated', describeTool(tool, status, output, outcome), id)];
  }

  function retry({ error, attempt, max_retries: limit }: Fields): AgentEvent {
    isRetrying = true;
    // An error "rate_limit" reads as "rate limit".
    const message = textOf(error).replaceAll('_', ' ');
    return event('connection.updated', { state: 'reconnecting', message, ...attemptOf(attempt, limit) });
  }

  /** Of a request to the model, or of the whole turn. What goes in is counted without what the model knew already. */
  function tellUsage(given: unknown, more: AgentUsage): AgentEvent[] {
    const { input_tokens: input, output_tokens: output, ...others } = fieldsOf(given);
    const cached =
      Number(others['cache_read_input_tokens'] ?? 0) + Number(others['cache_creation_input_tokens'] ?? 0);
    // Number.isFinite does not convert, so a missing count or one given as text yields no event
    // and leaves the former usage in place.
    if (!Number.isFinite(input) || !Number.isFinite(output)) return [];
    const totalTokens = Number(input) + Number(output);
    usage = usageOf({ inputTokens: input, outputTokens: output, totalTokens, cachedTokens: cached, ...more });
    return [event('usage.updated', usage)];
  }

  function tellRequestUsage(given: unknown): AgentEvent[] {
    // With 10 input, 5000 cache read and 200 output tokens, tokens is 5210, while totalTokens is
    // 210 and cachedTokens 5000.
    const counted = Object.entries(fieldsOf(given)).filter(([name]) => name.endsWith('_tokens'));
    const tokens = counted.reduce((sum, [, count]) => sum + (Number(count) || 0), 0);
    return tellUsage(given, { tokens });
  }

  function tellTurnUsage({ usage: given, total_cost_usd: cost, modelUsage }: Fields): AgentEvent[] {
    const windows = Object.values(fieldsOf(modelUsage)).map(
      (model) => Number(fieldsOf(model)['contextWindow']) || 0,
    );
    // The largest window counts when several models took part. The leading 0 keeps an empty list
    // from giving -Infinity.
    const contextWindow = Math.max(0, ...windows);
    // Taken over from the last request told, as tellUsage replaces the whole usage and would
    // otherwise drop it.
    const { tokens } = usage;
    return tellUsage(given, {
      ...(typeof cost === 'number' && { cost }),
      ...(contextWindow > 0 && { contextWindow }),
      ...(tokens !== undefined && { tokens }),
    });
  }

  function compaction(): AgentEvent {
    const activity = {
      kind: 'tool',
      tool: 'compaction',
      label: 'Compacted context',
      status: 'completed',
    } as const;
    // A fresh id gives each compaction an entry of its own, even within one turn.
    return event('activity.updated', activity, `claude:compaction:${randomUUID()}`);
  }

  function end(record: Fields): AgentEvent[] {
    const { is_error, subtype, errors, result } = record;
    if (is_error === true || subtype !== 'success') {
      const said = Array.isArray(errors) ? errors.map((error) => textOf(error)).join('\n') : '';
      // An error kept from a message wins over what the result says. An empty list of errors falls
      // through to the result text, then to the fixed sentence.
      failure ??= said || textOf(result) || 'Claude Code turn failed.';
    } else {
      failure = null; // a later request has succeeded
    }
    return [...tellTurnUsage(record), ...settle()];
  }

  function settle(): AgentEvent[] {
    // Checked first, so a stopped turn is told neither as failed nor as completed. Nothing here
    // records that the turn has ended: a second call would tell the end again.
    if (isInterrupted) return [event('turn.interrupted', {})];
    if (failure === null) return [event('turn.completed', {})];
    return [event('notice', { kind: 'error', message: failure }), event('turn.failed', {})];
  }

  return {
    turnId,
    event,
    receive,
    /** However it ends now, the user has stopped it. */
    interrupt: () => {
      // Only sets the flag; the event follows from settle. When a request is denied with an
      // interrupt, this is called before the answer is sent, so the result that follows already
      // finds it set.
      isInterrupted = true;
    },
    /** Its end, when Claude Code does not tell it. */
    settle,
  };
}
