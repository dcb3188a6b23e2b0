import { fieldsOf, type Fields } from '#shared/fields.ts';
import type { AgentReportedEvent } from '../../domain/session-actor.ts';
import { readProviderMessage } from '../../domain/transcript/content-readers.ts';
import { recordsOf, textOf } from '../../protocols/agent-records.ts';
import { codexChanges, tellCodexItem } from './codex-items.ts';

/* Turns what Codex reports of a thread into the events of a conversation. */

export function createCodexEvents(threadId: string) {
  let isRetrying = false;
  /** Codex tells why a turn has failed both when it happens and at the end. */
  let lastFailure = '';

  function tell(method: string, params: Fields): AgentReportedEvent[] {
    const item = fieldsOf(params['item']);
    const turn = fieldsOf(params['turn']);
    const turnId = textOf(params['turnId'] || turn['id']) || null;
    const itemId = textOf(params['itemId']) || null;
    const event = (type: AgentReportedEvent['type'], payload: object) => ({
      type,
      providerSessionId: threadId || null, // some warnings come before there is a thread
      turnId,
      itemId,
      payload: { ...payload },
    });
    const delta = textOf(params['delta'], Infinity);
    switch (method) {
      case 'turn/started':
        lastFailure = '';
        return [event('turn.started', { status: 'running' })];
      case 'turn/completed':
        return endTurn(turn, event);
      case 'item/started':
      case 'item/completed': {
        // What was said during a turn shows already.
        if (item['type'] === 'userMessage' && !item['clientId']) return [];
        const phase = method === 'item/started' ? 'started' : 'completed';
        const told = tellCodexItem(item, phase, { threadId, turnId });
        if (!isRetrying) return told;
        isRetrying = false;
        return [event('provider.connection.updated', { state: 'connected' }), ...told];
      }
      case 'item/agentMessage/delta':
        return [event('assistant.delta', { delta })];
      case 'item/reasoning/summaryTextDelta':
      case 'item/reasoning/summaryPartAdded': {
        const boundary = method.endsWith('Added') ? { boundary: true } : { updateMode: 'append' };
        const { summaryIndex = 0 } = params;
        return [event('reasoning.summary.delta', { delta, summaryIndex, ...boundary })];
      }
      case 'item/commandExecution/outputDelta':
        return [event('command.output.delta', { delta })];
      case 'item/fileChange/patchUpdated':
        return [event('file.change.updated', { changes: codexChanges(params['changes']) })];
      case 'item/mcpToolCall/progress':
        return [event('tool.progress', { message: textOf(params['message']) })];
      case 'item/plan/delta':
        return [event('plan.updated', { text: delta, streaming: true, updateMode: 'append' })];
      case 'turn/plan/updated':
        return [
          event('plan.updated', { explanation: params['explanation'], steps: stepsOf(params['plan']) }),
        ];
      case 'thread/tokenUsage/updated':
        return [event('usage.updated', usageOf(fieldsOf(params['tokenUsage'])))];
      case 'thread/name/updated':
        return [event('session.updated', { title: textOf(params['threadName'], 200) })];
      case 'error':
        return [tellFailure(params, event)];
      case 'warning':
        // Of a turn: it stands there until the turn is over.
        return [
          event('provider.connection.updated', { state: 'fallback', message: textOf(params['message']) }),
        ];
      case 'configWarning': {
        const { message, summary, details } = params;
        const said = [message ?? summary, details].map((text) => textOf(text)).filter((text) => text !== '');
        return [event('provider.warning', { message: said.join(' ') || 'Codex warning' })];
      }
      default:
        return [];
    }
  }

  type MakeEvent = (type: AgentReportedEvent['type'], payload: object) => AgentReportedEvent;

  function tellFailure({ error, willRetry }: Fields, event: MakeEvent): AgentReportedEvent {
    isRetrying = willRetry === true;
    if (isRetrying) {
      const message = readProviderMessage(error) || 'Codex is reconnecting.';
      return event('provider.connection.updated', { state: 'reconnecting', message });
    }
    lastFailure = readProviderMessage(error) || 'Codex reported an error.';
    return event('provider.error', { message: lastFailure, recoverable: true });
  }

  function endTurn({ status, error }: Fields, event: MakeEvent): AgentReportedEvent[] {
    if (status === 'interrupted') return [event('turn.interrupted', { status })];
    if (status !== 'failed') return [event('turn.completed', { status: 'completed' })];
    const message = readProviderMessage(error) || lastFailure || 'Codex reported an error.';
    return [
      ...(message === lastFailure ? [] : [event('provider.error', { message, recoverable: true })]),
      event('turn.failed', { status, message }),
    ];
  }

  return tell;
}

function stepsOf(plan: unknown): object[] {
  return recordsOf(plan)
    .slice(0, 100)
    .map(({ step, status }) => ({
      step: textOf(step),
      status: status === 'inProgress' ? 'in_progress' : textOf(status) || 'pending',
    }));
}

function usageOf({ total, modelContextWindow }: Fields): object {
  const { inputTokens, outputTokens, cachedInputTokens, totalTokens } = fieldsOf(total);
  return {
    inputTokens,
    outputTokens,
    cachedTokens: cachedInputTokens,
    totalTokens,
    contextWindow: modelContextWindow,
  };
}
