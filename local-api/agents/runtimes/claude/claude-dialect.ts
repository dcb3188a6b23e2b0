/*
 * Translates between a connection's questions and answers and the control records of Claude Code,
 * in both directions. The dialect object wraps outgoing questions and recognises their answers;
 * the two functions build the answers to what Claude Code asks.
 */
import { fieldsOf } from '#shared/fields.ts';
import type { AgentDialect } from '../../transports/agent-connection.ts';
import { textOf } from '../../protocols/agent-records.ts';

/** Claude Code's own records: both sides may ask, in "control requests", and everything else is said without an answer. */
export const claudeDialect: AgentDialect = {
  name: 'Claude Code',
  // The subtype comes after the spread, so a field of that name in the params cannot replace it.
  request: (id, subtype, params) => ({
    type: 'control_request',
    request_id: String(id),
    request: { ...fieldsOf(params), subtype },
  }),
  // Null means that the record answers nothing. Any subtype but success counts as an error.
  readAnswer(record) {
    if (record['type'] !== 'control_response') return null;
    const { request_id: id, subtype, response, error } = fieldsOf(record['response']);
    if (subtype === 'success') return { id, value: response };
    return { id, error: { message: textOf(error) || 'Unknown Claude Code error' } };
  },
};

export function claudeAnswer(requestId: unknown, response: object): object {
  return { type: 'control_response', response: { subtype: 'success', request_id: requestId, response } };
}

export function claudeRefusal(requestId: unknown, error: string): object {
  return { type: 'control_response', response: { subtype: 'error', request_id: requestId, error } };
}
