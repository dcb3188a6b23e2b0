import { randomUUID } from 'node:crypto';
import { isOpaqueId } from '#shared/agents/contract/validation.ts';
import { fieldsOf, isFields, type Fields } from '#shared/fields.ts';
import type { AgentReportedEvent } from '../../domain/session-actor.ts';
import { joinTurns } from '../../runtimes/history-port.ts';
import { recordsOf, showAttachments, textOf } from '../agent-records.ts';
import { contentText } from './pi-dialect.ts';
import { canonicalTool, pathOf, resultText, toolPayload, type PiTool } from './pi-tools.ts';

/*
 * Turns what Pi reports of one turn into the events of a conversation. What a model thinks stays with it: only that it
 * thinks is told.
 */

const MAX_OUTPUT = 32_768;

interface TurnOptions {
  readonly turnId: string | null;
  readonly providerSessionId: string | null;
  readonly namespace: string;
  /** The agent's name in messages. */
  readonly label: string;
}

export type PiTurn = ReturnType<typeof createPiTurn>;

export function createPiTurn({ turnId, providerSessionId, namespace, label }: TurnOptions) {
  const tools = new Map<string, PiTool>();
  /** Pi's names for its calls may hold any sign; ours may not. */
  const toolIds = new Map<string, string>();
  const thoughts = new Set<string>();
  let message = 0;
  let compactions = 0;
  let failure: string | null = null;
  let isInterrupted = false;
  let isSettled = false;

  function event(
    type: AgentReportedEvent['type'],
    payload: object,
    itemId: string | null = null,
  ): AgentReportedEvent {
    return { type, providerSessionId, turnId, itemId, payload: { ...payload } };
  }

  const itemOf = (kind: string, index: unknown) =>
    `${namespace}:${kind}:${turnId ?? 'turn'}:${message}:${Number.isSafeInteger(index) ? String(index) : 0}`;

  function toolIdOf(id: unknown): string {
    const name = textOf(id) || `unnamed:${tools.size + 1}`;
    const known = toolIds.get(name);
    if (known) return known;
    const made = isOpaqueId(name) ? name : `${namespace}:tool:${randomUUID()}`;
    toolIds.set(name, made);
    return made;
  }

  function receive(record: Fields): AgentReportedEvent[] {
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
          event('provider.connection.updated', {
            state: 'reconnecting',
            message: `${label} is retrying the model request.`,
            attempt: countOf(record['attempt']),
            maxAttempts: countOf(record['maxAttempts']),
          }),
        ];
      case 'auto_retry_end':
        if (record['success'] === true) return [event('provider.connection.updated', { state: 'connected' })];
        if (isInterrupted) return [];
        failure = textOf(record['finalError']) || `${label} exhausted its automatic retries.`;
        return [event('provider.error', { message: failure, recoverable: true })];
      case 'compaction_start':
        compactions += 1;
        return [compaction('running')];
      case 'compaction_end':
        failure = textOf(record['errorMessage']) || failure;
        return [
          compaction(record['aborted'] ? 'cancelled' : record['errorMessage'] ? 'failed' : 'completed'),
        ];
      case 'extension_error': {
        const text = textOf(record['error']) || `A ${label} extension failed.`;
        return [event('provider.warning', { message: text, recoverable: true })];
      }
      case 'agent_end':
        noteFailure(fieldsOf(recordsOf(record['messages']).findLast(({ role }) => role === 'assistant')));
        return [];
      case 'agent_settled':
        return settle();
      default:
        return [];
    }
  }

  function compaction(status: string): AgentReportedEvent {
    const id = `${namespace}:compaction:${turnId ?? 'idle'}:${compactions}`;
    return event('provider.activity', { tool: 'compaction', label: 'Compacting context', status }, id);
  }

  function updateMessage({ type, contentIndex, delta }: Fields): AgentReportedEvent[] {
    if (type === 'text_delta' && typeof delta === 'string' && delta !== '') {
      return [event('assistant.delta', { delta }, itemOf('assistant', contentIndex))];
    }
    return type === 'thinking_start' || type === 'thinking_delta' ? think(contentIndex) : [];
  }

  function think(index: unknown): AgentReportedEvent[] {
    const item = itemOf('reasoning', index);
    if (thoughts.has(item)) return [];
    thoughts.add(item);
    return [event('reasoning.summary.delta', { delta: '', boundary: true }, item)];
  }

  function endMessage(given: Fields): AgentReportedEvent[] {
    if (given['role'] !== 'assistant') return [];
    noteFailure(given);
    const { content, usage } = given;
    const blocks = (Array.isArray(content) ? content : []).flatMap((block: unknown, index) => {
      const { type, text, id, name, arguments: args } = fieldsOf(block);
      if (type === 'thinking') return think(index);
      if (type === 'toolCall') return startTool({ toolCallId: id, toolName: name, args });
      const isText = type === 'text' && typeof text === 'string' && text !== '';
      return isText ? [event('assistant.completed', { text }, itemOf('assistant', index))] : [];
    });
    return isFields(usage) ? [...blocks, event('usage.updated', usagePayload(usage))] : blocks;
  }

  /** Pi tries again what has failed: the last answer counts. */
  function noteFailure({ role, errorMessage, stopReason }: Fields): void {
    if (role !== 'assistant') return;
    const reason = textOf(stopReason).toLowerCase();
    const hasFailed = Boolean(errorMessage) || reason === 'error' || reason === 'aborted';
    failure = hasFailed ? textOf(errorMessage) || `${label} stopped with ${reason}.` : null;
  }

  function knownTool({ toolName, args }: Fields, id: string): PiTool {
    const old = tools.get(id);
    const given = fieldsOf(args);
    return {
      name: textOf(toolName) || old?.name || 'tool',
      args: Object.keys(given).length > 0 ? given : (old?.args ?? {}),
      output: old?.output ?? '',
    };
  }

  function startTool(record: Fields): AgentReportedEvent[] {
    const id = toolIdOf(record['toolCallId']);
    const type = tools.has(id) ? 'tool.progress' : 'tool.started';
    const tool = knownTool(record, id);
    tools.set(id, tool);
    return [event(type, toolPayload(tool, 'running'), id)];
  }

  function updateTool(record: Fields): AgentReportedEvent[] {
    const id = toolIdOf(record['toolCallId']);
    const tool = knownTool(record, id);
    const output = resultText(record['partialResult']);
    tools.set(id, { ...tool, output });
    if (canonicalTool(tool.name) !== 'bash') {
      return [event('tool.progress', { ...toolPayload(tool, 'running'), outputPreview: endOf(output) }, id)];
    }
    if (output === tool.output) return [];
    // Pi shows the end of a long output: what does not continue the old one takes its place.
    const isContinued = output.startsWith(tool.output);
    const delta = isContinued ? output.slice(tool.output.length) : output;
    const update = { delta: endOf(delta), updateMode: isContinued ? 'append' : 'replace' };
    return [event('command.output.delta', update, id)];
  }

  function endTool(record: Fields): AgentReportedEvent[] {
    const id = toolIdOf(record['toolCallId']);
    const tool = knownTool(record, id);
    tools.delete(id);
    const status = record['isError'] ? 'failed' : 'completed';
    const payload = toolPayload(tool, status, record['result']);
    const output = endOf(resultText(record['result']));
    const isCommand = payload.kind === 'command';
    const durationMs = record['durationMs'];
    const done = {
      ...payload,
      outputPreview: output,
      ...(typeof durationMs === 'number' && { durationMs }),
    };
    return [
      ...(isCommand && output !== ''
        ? [event('command.output.delta', { delta: output, updateMode: 'replace' }, id)]
        : []),
      event('tool.completed', done, id),
      ...(payload.changes && pathOf(tool.args) !== ''
        ? [event('file.change.updated', { status, changes: payload.changes }, id)]
        : []),
    ];
  }

  function settle(): AgentReportedEvent[] {
    isSettled = true;
    if (isInterrupted) return [event('turn.interrupted', { status: 'interrupted' })];
    if (failure === null) return [event('turn.completed', { status: 'completed' })];
    return [
      event('provider.error', { message: failure, recoverable: true }),
      event('turn.failed', { status: 'failed', message: failure }),
    ];
  }

  return {
    turnId,
    toolIdOf,
    receive,
    /** However it ends now, the user has stopped it. */
    interrupt: () => {
      isInterrupted = true;
    },
    settle,
    event,
  };
}

function usagePayload({ input, output, cacheRead, cacheWrite, totalTokens, cost }: Fields): object {
  return {
    inputTokens: amountOf(input),
    outputTokens: amountOf(output),
    cachedTokens: amountOf(cacheRead) + amountOf(cacheWrite),
    totalTokens: amountOf(totalTokens),
    cost: isFields(cost) ? amountOf(cost['total']) : amountOf(cost),
  };
}

function endOf(text: string): string {
  return text.slice(-MAX_OUTPUT);
}

function amountOf(value: unknown): number {
  const amount = Number(value ?? 0);
  return Number.isFinite(amount) && amount >= 0 ? amount : 0;
}

function countOf(value: unknown): number | null {
  return Number.isSafeInteger(value) && (value as number) > 0 ? (value as number) : null;
}

/** A conversation that Pi has kept, turn by turn. The newest turns are the ones that stay. */
export function normalizePiHistory(
  messages: readonly Fields[],
  options: Omit<TurnOptions, 'turnId'>,
): { readonly events: readonly AgentReportedEvent[]; readonly isCut: boolean } {
  const turns: Fields[][] = [];
  for (const message of messages) {
    if (message['role'] === 'user' || turns.length === 0) turns.push([]);
    turns.at(-1)?.push(message);
  }
  const told = turns.map((turn, index) =>
    tellTurn(turn, { ...options, turnId: `${options.namespace}:history:${index + 1}` }),
  );
  return joinTurns(told);
}

function tellTurn(messages: readonly Fields[], options: TurnOptions): AgentReportedEvent[] {
  const turn = createPiTurn(options);
  const restored = (events: readonly AgentReportedEvent[], at: unknown) =>
    events.map((event) => ({
      ...event,
      payload: { ...event.payload, restored: true },
      ...(typeof at === 'number' && Number.isFinite(at) && { emittedAt: new Date(at).toISOString() }),
    }));
  const [first] = messages;
  const sent = first?.['role'] === 'user' ? readPrompt(first['content']) : {};
  const started = restored(
    [turn.event('turn.started', { status: 'running', ...sent })],
    first?.['timestamp'],
  );
  const said = messages.flatMap((message) => {
    const { role, toolCallId, toolName, isError, timestamp } = message;
    turn.receive({ type: 'message_start', message });
    if (role !== 'toolResult') return restored(turn.receive({ type: 'message_end', message }), timestamp);
    const end = { type: 'tool_execution_end', toolCallId, toolName, isError, result: message };
    return restored(turn.receive(end), timestamp);
  });
  const last = messages.at(-1)?.['timestamp'];
  return [...started, ...said, ...restored(turn.settle(), last)];
}

function readPrompt(content: unknown): object {
  const pictures = recordsOf(content).filter(({ type }) => type === 'image');
  const referenceDisplays = showAttachments(
    pictures.map(({ mimeType }) => ({ mime: textOf(mimeType, 160) })),
  );
  return { prompt: contentText(content), ...(referenceDisplays.length > 0 && { referenceDisplays }) };
}
