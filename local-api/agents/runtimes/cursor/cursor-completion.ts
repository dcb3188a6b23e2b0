/*
 * Finds the text of a cancelled HTTP/2 stream in ACP updates and turns it into a recovery record.
 * While updates arrive, observe gathers the assistant's text by message and searches tool results;
 * complete then gives the verdict from what was gathered. A failure found in a tool result wins
 * over the text of the last message. The state lives as long as the inspector and is not reset by
 * complete.
 */
import type { AgentTurnRecovery } from '#shared/agents/contract/display.ts';
import { fieldsOf, type Fields } from '#shared/fields.ts';
import type { AcpCompletionInspector } from '../../protocols/acp/acp-adapter.ts';
import { contentText } from '../../protocols/acp/acp-turn.ts';
import { textOf } from '../../protocols/agent-records.ts';

/*
 * When its server cancels a stream, Cursor writes so as if that were an answer, and ends its turn as a good one. Only a
 * text that says nothing else counts.
 */

const HTTP2_CANCEL_PATTERN =
  /^(?:Error:\s*)?(?:RetriableError:\s*)?\[canceled\]\s+http\/2 stream closed with error code CANCEL \(0x8\)$/iu;
const MAX_ASSISTANT_TEXT = 8 * 1024;
const MAX_SCAN_NODES = 256;
const MAX_ENTRIES = 64;
const FOLLOWED = new Set([
  'error',
  'output',
  'result',
  'rawOutput',
  'content',
  'text',
  'providerOptions',
  'cursor',
  'highLevelToolCallResult',
]);

export function createCursorCompletionInspector(): AcpCompletionInspector {
  const answers = new Map<string, string>();
  let failure: AgentTurnRecovery | null = null;
  let hasUsedTools = false;

  return {
    observe(update) {
      if (update['sessionUpdate'] === 'agent_message_chunk') {
        // Chunks without an id share one entry, so their pieces are still joined before the whole
        // is tested.
        const id = textOf(update['messageId']) || 'cursor-assistant';
        const text = (answers.get(id) ?? '') + contentText(update['content']);
        answers.set(id, text.slice(0, MAX_ASSISTANT_TEXT));
      } else if (textOf(update['sessionUpdate']).startsWith('tool_call')) {
        hasUsedTools = true;
        const { rawOutput, content, kind, title } = update;
        // A later tool update without the text leaves an earlier failure standing.
        if (!hasKnownFailure(rawOutput) && !hasKnownFailure(content)) return;
        const isChild = textOf(kind).toLowerCase() === 'task' || /\b(?:agent|task)\b/iu.test(textOf(title));
        failure = describeFailure(isChild ? 'child-task' : 'tool', 'possible');
      }
    },
    complete() {
      // A Map keeps a key where it was first inserted, so this is the message that began last,
      // even when an older one received a later chunk.
      const last = [...answers.values()].at(-1) ?? '';
      if (failure || !HTTP2_CANCEL_PATTERN.test(last.trim())) return failure;
      return describeFailure('upstream-request', hasUsedTools ? 'possible' : 'none');
    },
  };
}

function describeFailure(
  failureScope: AgentTurnRecovery['failureScope'],
  sideEffects: AgentTurnRecovery['sideEffects'],
): AgentTurnRecovery {
  return {
    failureScope,
    code: 'CURSOR_HTTP2_STREAM_CANCEL',
    retryable: true,
    transportHealth: 'healthy',
    sideEffects,
    diagnostic: 'Cursor upstream HTTP/2 stream ended with CANCEL (0x8).',
  };
}

function hasKnownFailure(output: unknown): boolean {
  const queue = [output];
  // The queue grows while it is walked, level by level. The bound is worked out anew on each pass
  // and stops at 256 values, so even a structure that contains itself comes to an end.
  for (let index = 0; index < Math.min(queue.length, MAX_SCAN_NODES); index += 1) {
    const value = queue[index];
    if (typeof value === 'string' && HTTP2_CANCEL_PATTERN.test(value.trim())) return true;
    if (Array.isArray(value)) queue.push(...value.slice(0, MAX_ENTRIES));
    else queue.push(...followedValues(fieldsOf(value)));
  }
  return false;
}

function followedValues(record: Fields): readonly unknown[] {
  // The limit applies before the filter: a followed key beyond the first 64 entries is not looked
  // at.
  const entries = Object.entries(record).slice(0, MAX_ENTRIES);
  return entries.filter(([key]) => FOLLOWED.has(key)).map(([, value]) => value);
}
