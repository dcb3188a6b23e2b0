import { fieldsOf } from '#shared/fields.ts';
import { recordsOf } from '../agent-records.ts';
import type { AgentDialect } from '../../transports/agent-connection.ts';

/** Pi's own records: commands with an id, one "response" to each, and everything else as events. */
export const piDialect: AgentDialect = {
  name: 'Pi RPC',
  request: (id, type, params) => ({ ...fieldsOf(params), id: String(id), type }),
  readAnswer(record) {
    if (record['type'] !== 'response') return null;
    const { id, success, data, error } = record;
    if (success === true) return { id, value: data };
    return { id, error: { message: typeof error === 'string' && error ? error : 'Unknown Pi RPC error' } };
  },
};

/** The words of a message or a result, which stand in parts. */
export function contentText(content: unknown): string {
  if (typeof content === 'string') return content;
  return recordsOf(content)
    .filter(({ type }) => type === 'text')
    .map(({ text }) => (typeof text === 'string' ? text : ''))
    .join('\n');
}
