import { fieldsOf, type Fields } from '#shared/fields.ts';
import type { AgentEvent } from '../../agent-events/agent-event.ts';
import { recordsOf, textOf } from '../../protocols/agent-records.ts';
import type { AgentConnection } from '../../transports/agent-connection.ts';

const WITHOUT_TOOLS: readonly unknown[] = ['failed', 'needs-auth'];

/** Claude Code works on without a tool server that has not started, and tells nobody. `init` is how it begins a turn. */
export function createServerCheck(
  request: AgentConnection['request'],
  onEvent: (event: AgentEvent) => void,
): (init: Fields) => Promise<void> {
  const told = new Set<string>();
  return async ({ mcp_servers: servers }) => {
    const missing = recordsOf(servers)
      .filter(({ status }) => WITHOUT_TOOLS.includes(status))
      .map(({ name }) => textOf(name))
      .filter((name) => name !== '' && !told.has(name));
    if (missing.length === 0) return;
    for (const name of missing) told.add(name);
    // Older versions cannot say why.
    const { mcpServers } = fieldsOf(await request('mcp_status').catch(() => ({})));
    for (const message of missing) {
      const { error, status } = recordsOf(mcpServers).find(({ name }) => name === message) ?? {};
      const detail = textOf(error) || textOf(status);
      onEvent({ type: 'notice', payload: { kind: 'warning', problem: 'server', message, detail } });
    }
  };
}
