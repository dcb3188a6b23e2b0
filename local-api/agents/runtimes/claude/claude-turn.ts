import { randomUUID } from 'node:crypto';
import { isOpaqueId } from '#shared/agents/contract/validation.ts';
import { fieldsOf, type Fields } from '#shared/fields.ts';
import type { AgentReportedEvent } from '../../domain/session-actor.ts';
import { readSteps, recordsOf, textOf } from '../../protocols/agent-records.ts';
import {
  commandOutput,
  isRefused,
  isTodoList,
  resultText,
  toolPayload,
  type ClaudeTool,
} from './claude-tools.ts';

/*
 * Turns what Claude Code reports of one turn into the events of a conversation. What the model thinks stays with it: only
 * that it thinks is told.
 */

const MAX_OUTPUT = 32_768;

export type ClaudeTurn = ReturnType<typeof createClaudeTurn>;

/** `tools` are those under way: a helper in the background goes on with its own when the turn is over. */
export function createClaudeTurn(
  turnId: string,
  providerSessionId: string,
  tools: Map<string, ClaudeTool> = new Map(),
) {
  /** How many blocks of a message are complete: each comes in a message of its own. */
  const completed = new Map<string, number>();
  let messageId = '';
  let isThinking = false;
  let isRetrying = false;
  let isInterrupted = false;
  let failure: string | null = null;

  function event(
    type: AgentReportedEvent['type'],
    payload: object,
    itemId: string | null = null,
  ): AgentReportedEvent {
    return { type, providerSessionId, turnId, itemId, payload: { ...payload } };
  }

  const blockId = (message: string, index: unknown) => `claude:${message || turnId}:block:${String(index)}`;
  const toolId = (id: unknown) => (isOpaqueId(id) ? id : `claude:tool:${randomUUID()}`);

  function receive(record: Fields): AgentReportedEvent[] {
    // Helpers of the agent work under one of its tools: what they do is told, what they say is for the agent.
    const isHelper = textOf(record['parent_tool_use_id']) !== '';
    switch (record['type']) {
      case 'stream_event':
        return isHelper ? [] : stream(fieldsOf(record['event']));
      case 'assistant':
        return completeBlocks(record, isHelper);
      case 'user':
        return recordsOf(fieldsOf(record['message'])['content'])
          .filter(({ type }) => type === 'tool_result')
          .flatMap((result) => endTool(result, record['tool_use_result']));
      case 'system':
        if (record['subtype'] === 'compact_boundary') return [compaction()];
        return record['subtype'] === 'api_retry' ? [retry(record)] : [];
      case 'result':
        return end(record);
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
  }: Fields): AgentReportedEvent[] {
    const { type: kind, text: delta } = fieldsOf(given);
    switch (type) {
      case 'message_start': {
        messageId = textOf(fieldsOf(message)['id'], 160);
        if (!isRetrying) return [];
        isRetrying = false;
        return [event('provider.connection.updated', { state: 'connected' })];
      }
      case 'content_block_start':
        return fieldsOf(block)['type'] === 'tool_use' ? startTool(fieldsOf(block)) : [];
      case 'content_block_delta':
        if (kind === 'thinking_delta') return think();
        if (kind !== 'text_delta' || typeof delta !== 'string' || delta === '') return [];
        return [event('assistant.delta', { delta }, blockId(messageId, index))];
      default:
        return [];
    }
  }

  function completeBlocks({ message, error }: Fields, isHelper: boolean): AgentReportedEvent[] {
    const { id, content } = fieldsOf(message);
    const blocks = recordsOf(content);
    if (textOf(error) !== '') {
      failure = resultText(content) || textOf(error);
      return [];
    }
    const name = textOf(id, 160);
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

  function think(): AgentReportedEvent[] {
    if (isThinking) return [];
    isThinking = true;
    return [event('reasoning.summary.delta', { delta: '', boundary: true }, `claude:reasoning:${turnId}`)];
  }

  /** Told twice: when the model begins to write its input, and with the whole of it. */
  function startTool({ id: given, name, input }: Fields): AgentReportedEvent[] {
    const id = toolId(given);
    const old = tools.get(id);
    const whole = fieldsOf(input);
    const tool = {
      name: textOf(name) || old?.name || 'Tool',
      input: Object.keys(whole).length > 0 ? whole : (old?.input ?? {}),
    };
    tools.set(id, tool);
    if (isTodoList(tool)) {
      const steps = readSteps(tool.input['todos']);
      return steps.length > 0 ? [event('plan.updated', { steps })] : [];
    }
    return [event(old ? 'tool.progress' : 'tool.started', toolPayload(tool, 'running'), id)];
  }

  function endTool(
    { tool_use_id: given, content, is_error }: Fields,
    outcome: unknown,
  ): AgentReportedEvent[] {
    const id = toolId(given);
    const tool = tools.get(id) ?? { name: 'Tool', input: {} };
    tools.delete(id);
    if (isTodoList(tool) && is_error !== true) return [];
    const wasRefused = isRefused(outcome);
    const status = wasRefused ? 'cancelled' : is_error === true ? 'failed' : 'completed';
    // What the model reads of a refusal is meant for it alone.
    const result = wasRefused ? '' : resultText(content);
    const output = commandOutput(fieldsOf(outcome), result).slice(-MAX_OUTPUT);
    const payload = toolPayload(tool, status, outcome);
    const isCommand = payload.kind === 'command';
    // That a file was changed shows in its changes.
    const isSaid = !isCommand && !wasRefused && (payload.kind !== 'file-change' || status === 'failed');
    return [
      ...(isCommand && output !== ''
        ? [event('command.output.delta', { delta: output, updateMode: 'replace' }, id)]
        : []),
      event('tool.completed', { ...payload, ...(isSaid && { result: output }) }, id),
      ...(payload.changes && status === 'completed'
        ? [event('file.change.updated', { status, changes: payload.changes }, id)]
        : []),
    ];
  }

  function retry({ attempt, error, max_retries: maxAttempts, retry_delay_ms: retryDelayMs }: Fields) {
    isRetrying = true;
    const reason = textOf(error).replaceAll('_', ' ');
    const message = `Claude Code is retrying the provider request${reason && `: ${reason}`}.`;
    return event('provider.connection.updated', {
      state: 'reconnecting',
      message,
      attempt,
      maxAttempts,
      retryDelayMs,
    });
  }

  function compaction(): AgentReportedEvent {
    const payload = { tool: 'compaction', label: 'Compacted context', status: 'completed' };
    return event('provider.activity', payload, `claude:compaction:${randomUUID()}`);
  }

  function end(record: Fields): AgentReportedEvent[] {
    const { usage, total_cost_usd: cost, is_error, subtype, errors, result } = record;
    if (is_error === true || subtype !== 'success') {
      const said = Array.isArray(errors) ? errors.map((error) => textOf(error)).join('\n') : '';
      failure ??= said || textOf(result) || 'Claude Code turn failed.';
    } else {
      failure = null; // a later request has succeeded
    }
    const used = usagePayload(fieldsOf(usage), cost);
    // A command of Claude Code itself asks no model.
    return [...(used.totalTokens > 0 ? [event('usage.updated', used)] : []), ...settle()];
  }

  function settle(): AgentReportedEvent[] {
    if (isInterrupted) return [event('turn.interrupted', { status: 'interrupted' })];
    if (failure === null) return [event('turn.completed', { status: 'completed' })];
    return [
      event('provider.error', { message: failure, recoverable: true }),
      event('turn.failed', { status: 'failed', message: failure }),
    ];
  }

  return {
    turnId,
    event,
    receive,
    /** However it ends now, the user has stopped it. */
    interrupt: () => {
      isInterrupted = true;
    },
    /** Its end, when Claude Code does not tell it. */
    settle,
  };
}

function usagePayload(usage: Fields, cost: unknown) {
  const inputTokens = amountOf(usage['input_tokens']);
  const outputTokens = amountOf(usage['output_tokens']);
  return {
    inputTokens,
    outputTokens,
    cachedTokens: amountOf(usage['cache_read_input_tokens']) + amountOf(usage['cache_creation_input_tokens']),
    totalTokens: inputTokens + outputTokens,
    cost: amountOf(cost),
  };
}

function amountOf(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : 0;
}
