/*
 * Shapes requests as JSON-RPC 2.0 and tells answers from what the agent says by itself, for the
 * connection to match by id.
 */
import { fieldsOf } from '#shared/fields.ts';
import type { AgentDialect } from './agent-connection.ts';

export const METHOD_NOT_FOUND = -32_601;

/** JSON-RPC, which several agents speak. `name` stands in messages. */
export function jsonRpcDialect(name: string): AgentDialect {
  return {
    name,
    request: (id, method, params) => ({ jsonrpc: '2.0', id, method, params }),
    readAnswer(record) {
      // A request from the agent has an id as well: {"id":1,"method":"ask"} must not settle our
      // own request 1.
      if ('method' in record || !('id' in record)) return null;
      const { id, result, error } = record;
      if (error === undefined) return { id, value: result };
      const { message, code, data } = fieldsOf(error);
      const said = typeof message === 'string' ? message : 'The agent refused.';
      return { id, error: { message: said, code, data } };
    },
  };
}
