import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { onTestFinished, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { createJoinedPorts } from '#runtime/joined-ports.ts';
import { createHosts } from '#runtime/node/hosts.ts';
import type { SessionRuntimeFailure } from '#shared/item-hosts/item-execution-bridge.ts';
import type { TerminalFrame } from '#shared/terminals/terminal-frames.ts';
import { createHostStarts } from '../item-hosts/host-starts.ts';
import { createItemLifecycleSupervisor } from '../item-hosts/item-lifecycle-supervisor.ts';
import { createItemHostBudget } from '../item-hosts/resource-budget.ts';
import type { ProjectOperation } from '../projects/sessions/project-operation-registry.ts';
import { createTerminalProcessService, type RunningTerminal } from './terminal-process-service.ts';

function setUp() {
  const rootPath = makeTestFolder();
  const hosts = createHosts();
  const failures: SessionRuntimeFailure[] = [];
  const lifecycle = createItemLifecycleSupervisor();
  const service = createTerminalProcessService({
    runtime: { startHost: hosts.start },
    module: path.resolve('utility/terminal.ts'),
    appVersion: '1.0.0',
    hosts: { budget: createItemHostBudget(() => []), starts: createHostStarts(), lifecycle },
    onFailure: (_ownerId, failure) => void failures.push(failure),
  });
  onTestFinished(() => service.closeAll());
  const context = { ownerId: 1, projectId: 'project', generation: 'one', rootPath };
  const operation = { assertCurrent() {}, context } as unknown as ProjectOperation;

  async function open(id = randomUUID()) {
    const request = { id, creationId: randomUUID(), projectContext: context, rootPath, cols: 80, rows: 24 };
    const session = await service.create(request, operation, null);
    const terminal = service.require(1, rootPath, session);
    return { session, terminal, ...watch(terminal) };
  }

  return { service, lifecycle, failures, hosts, rootPath, open, operation };
}

/** A page that shows the terminal. */
function watch({ host, session }: RunningTerminal) {
  const [ofHost, port] = createJoinedPorts();
  const connection = randomUUID();
  let text = '';
  port.on('message', (message) => {
    const frame = message as unknown as TerminalFrame;
    if (frame.type !== 'terminal-frame') return;
    for (const entry of frame.entries) text += 'data' in entry ? entry.data : '';
    port.post({ type: 'terminal-ack', connection, sequence: frame.sequence });
  });
  port.start();
  host.attachPort(ofHost, { connection });
  let id = 0;
  const type = (data: string) => {
    id += 1;
    const request = { id: session.id, instanceId: session.instanceId, data };
    const call = {
      version: 1,
      generation: connection,
      type: 'request',
      id,
      method: 'input',
      args: [request],
    };
    port.post(call);
  };
  return { type, shows: (part: string) => vi.waitUntil(() => text.includes(part)), text: () => text };
}

test('a shell runs in its project, its output reaches the page, and keys go back', async () => {
  const { open, rootPath } = setUp();
  const { type, shows } = await open();
  type('echo "in $PWD" $((6*7))\r');
  await shows(`in ${rootPath} 42`);
});
