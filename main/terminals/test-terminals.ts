import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { createJoinedPorts } from '#runtime/joined-ports.ts';
import { createHosts } from '#runtime/node/hosts.ts';
import type { Wire } from '#runtime/port.ts';
import { createHostRpc } from '#shared/item-hosts/host-rpc.ts';
import type { SessionRuntimeFailure } from '#shared/item-hosts/item-execution-bridge.ts';
import type { TerminalFrame } from '#shared/terminals/terminal-frames.ts';
import { createHostStarts } from '../item-hosts/host-starts.ts';
import { createItemLifecycleSupervisor } from '../item-hosts/item-lifecycle-supervisor.ts';
import { createItemHostBudget } from '../item-hosts/resource-budget.ts';
import type { ProjectOperation } from '../projects/sessions/project-operation-registry.ts';
import { createTerminalProcessService, type RunningTerminal } from './terminal-process-service.ts';

/** Terminals with real processes and shells, in an empty project. They end with the test. */
export function startTestTerminals() {
  const rootPath = makeTestFolder();
  vi.stubEnv('HOME', rootPath); // start-up files would take their time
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

/** A page that shows the terminal. While it sleeps, it acknowledges nothing. */
export function watch({ host, session }: RunningTerminal) {
  const [ofHost, port] = createJoinedPorts();
  const connection = randomUUID();
  let text = '';
  let asleep = false;
  let lastFrame = 0;
  const rpc = createHostRpc({ generation: connection, send: (call) => port.post(call as unknown as Wire) });
  const acknowledge = () => port.post({ type: 'terminal-ack', connection, sequence: lastFrame });

  port.on('message', (message) => {
    const frame = message as unknown as TerminalFrame;
    if (frame.type !== 'terminal-frame') {
      void rpc.receive(message);
      return;
    }
    lastFrame = frame.sequence;
    for (const entry of frame.entries) {
      if ('reset' in entry) text = '';
      if ('data' in entry) text += entry.data;
    }
    if (!asleep) acknowledge();
  });
  port.start();
  host.attachPort(ofHost, { connection });

  return {
    type: (data: string) => rpc.call('input', [{ ...session, data }]),
    text: () => text,
    shows: (part: string) => vi.waitUntil(() => text.includes(part)),
    sleep: () => void (asleep = true),
    wake() {
      asleep = false;
      acknowledge();
    },
  };
}
