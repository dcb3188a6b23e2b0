/*
 * Translates one notification at a time into a list of events, which is empty for a method it does
 * not know. Two variables link one notification to the next: whether a retry is under way, and the
 * last failure told. Notifications must therefore be passed in the order they arrive, and each
 * conversation needs a translator of its own.
 */
import { fieldsOf, type Fields } from '#shared/fields.ts';
import { eventsOfTurn, type AgentEvent, type TellEvent } from '../../agent-events/agent-event.ts';
import { readMessage } from '../../agent-events/read-message.ts';
import { attemptOf, PLAN, planOf, textOf, usageOf } from '../../protocols/agent-records.ts';
import { codexChanges, tellCodexItem, thoughtId } from './codex-items.ts';

/* Turns what Codex reports of a thread into the events of a conversation. */

export function createCodexEvents() {
  // Set by an error that Codex will try again, and cleared by the next item or by an error that is
  // final.
  let isRetrying = false;
  /** Codex tells why a turn has failed both when it happens and at the end. */
  let lastFailure = '';

  // Reads the fields that several cases share before it chooses one. The start and end of a turn
  // carry the id inside turn, others in turnId; without either, the events belong to no turn.
  function tell(method: string, params: Fields): AgentEvent[] {
    const item = fieldsOf(params['item']);
    const turn = fieldsOf(params['turn']);
    const itemId = textOf(params['itemId']) || null;
    // Taken without a limit, because a delta is a piece of a longer text and a cut would leave a
    // gap in it.
    const output = textOf(params['delta'], Infinity);
    const event = eventsOfTurn(textOf(params['turnId'] || turn['id']) || null);
    switch (method) {
      case 'turn/started':
        // A failure of an earlier turn must not be taken for one of this turn.
        lastFailure = '';
        return [event('turn.started', {})];
      case 'turn/completed':
        return endTurn(turn, event);
      case 'item/started':
      case 'item/completed': {
        // What was said during a turn shows already.
        if (item['type'] === 'userMessage' && !item['clientId']) return [];
        const told = tellCodexItem(item, method === 'item/completed', event);
        // The first item after a retry shows that Codex is through again, so the connection is
        // reported once, ahead of what the item tells.
        if (!isRetrying) return told;
        isRetrying = false;
        return [event('connection.updated', { state: 'connected' }), ...told];
      }
      case 'item/agentMessage/delta':
        return [event('assistant.delta', { text: output }, itemId)];
      case 'item/reasoning/summaryTextDelta':
        // One item can have several summaries; the index goes into the id so that their texts can
        // be told apart.
        return [
          event('activity.output', { kind: 'reasoning', output }, thoughtId(itemId, params['summaryIndex'])),
        ];
      case 'item/commandExecution/outputDelta':
        return [event('activity.output', { kind: 'command', output }, itemId)];
      case 'item/plan/delta':
        return [event('activity.output', { kind: 'plan', output }, itemId)];
      case 'item/mcpToolCall/progress': {
        const message = textOf(params['message']);
        return [event('activity.updated', { kind: 'tool', status: 'running', output: message }, itemId)];
      }
      case 'item/fileChange/patchUpdated': {
        const changes = codexChanges(params['changes']);
        // Without changes no event goes out, and what the activity shows already stays.
        if (changes.length === 0) return [];
        return [event('activity.updated', { kind: 'file-change', status: 'running', changes }, itemId)];
      }
      case 'turn/plan/updated': {
        const { plan, explanation } = params;
        // The plan goes under one fixed id instead of that of an item, so each update reaches the
        // same activity.
        return [event('activity.updated', { ...planOf(plan), output: textOf(explanation) }, PLAN)];
      }
      case 'thread/tokenUsage/updated': {
        const { total, last, modelContextWindow } = fieldsOf(params['tokenUsage']);
        const { inputTokens, outputTokens, totalTokens, cachedInputTokens } = fieldsOf(total);
        // The fill of the context comes from the last count, as the total keeps growing beyond the
        // window: with 300000 in total, 40000 last and a window of 200000, it is 40000 of 200000.
        const context = { contextWindow: modelContextWindow, tokens: fieldsOf(last)['totalTokens'] };
        const counted = { inputTokens, outputTokens, totalTokens, cachedTokens: cachedInputTokens };
        return [event('usage.updated', usageOf({ ...counted, ...context }))];
      }
      case 'thread/name/updated':
        return [event('session.updated', { title: textOf(params['threadName'], 200) })];
      case 'error':
        return [tellFailure(params, event)];
      case 'warning':
        // Of a turn: it stands there until the turn is over.
        return [event('connection.updated', { state: 'fallback', message: textOf(params['message']) })];
      case 'configWarning': {
        const { message, summary, details } = params;
        const path = textOf(params['path']);
        // Empty parts are dropped before joining: a summary "Bad key" with the path /a/config.toml
        // and no details gives "Bad key (/a/config.toml)".
        const texts = [textOf(message ?? summary), textOf(details), path && `(${path})`];
        const said = texts.filter((text) => text !== '');
        return [event('notice', { kind: 'warning', message: said.join(' ') || 'Codex warning' })];
      }
      default:
        return [];
    }
  }

  // An error that will be tried again changes only the state of the connection. Any other is told
  // as a notice and remembered, so that endTurn can recognize it.
  function tellFailure({ error, willRetry, attempt, maxAttempts }: Fields, event: TellEvent): AgentEvent {
    isRetrying = willRetry === true;
    if (isRetrying) {
      const message = readMessage(error);
      const count = attemptOf(attempt, maxAttempts);
      return event('connection.updated', { state: 'reconnecting', message, ...count });
    }
    lastFailure = readMessage(error) || 'Codex reported an error.';
    return event('notice', { kind: 'error', message: lastFailure });
  }

  // Any status besides interrupted and failed counts as completed.
  function endTurn({ status, error }: Fields, event: TellEvent): AgentEvent[] {
    if (status === 'interrupted') return [event('turn.interrupted', {})];
    if (status !== 'failed') return [event('turn.completed', {})];
    // If the end gives no reason, the failure told before stands in, and then equals itself, so no
    // second notice goes out. A reason that differs from it, or a failure not told yet, gets a
    // notice ahead of turn.failed.
    const message = readMessage(error) || lastFailure || 'Codex reported an error.';
    return [
      ...(message === lastFailure ? [] : [event('notice', { kind: 'error', message })]),
      event('turn.failed', {}),
    ];
  }

  return tell;
}
