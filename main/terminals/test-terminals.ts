/*
 * Runs the terminal service on real host processes without windows or an application, and plays
 * the part of the page. A terminal is opened by creating it, looking it up again with the ids of
 * its session and attaching a watch to its host. The watch gathers the output as text,
 * acknowledges frames and sends keys over the same port. Tests can attach a second watch to a
 * terminal that runs.
 */
import { randomUUID } from 'node:crypto';
import { createJoinedPorts } from '#runtime/joined-ports.ts';
import { createHosts } from '#runtime/node/hosts.ts';
import type { Wire } from '#runtime/port.ts';
import { createHostRpc } from '#shared/item-hosts/host-rpc.ts';
import type { SessionRuntimeFailure } from '#shared/item-hosts/item-execution-bridge.ts';
import type { TerminalAgentLaunch } from '#shared/terminals/terminal-agent-launch.ts';
import type { TerminalFrame } from '#shared/terminals/terminal-frames.ts';
import { createTurns } from '#shared/turns.ts';
import { createItemLifecycleSupervisor } from '../item-hosts/item-lifecycle-supervisor.ts';
import { createItemHostBudget } from '../item-hosts/resource-budget.ts';
import type { ProjectOperation } from '../projects/sessions/project-operation-registry.ts';
import { createTerminalProcessService, type RunningTerminal } from './terminal-process-service.ts';

/** Terminals with real processes and shells, for tests and measurements. The folder is project and home in one. */
export function startTestTerminals(rootPath: string, module = 'utility/terminal.ts') {
  const hosts = createHosts();
  const failures: SessionRuntimeFailure[] = [];
  const lifecycle = createItemLifecycleSupervisor();
  // Fixed values make the result independent of the developer's own shell and language. With the
  // test folder as home, the start files in their real home are not read.
  const environment = { PATH: process.env['PATH']!, SHELL: '/bin/bash', LC_ALL: 'C.UTF-8', HOME: rootPath };
  // Four processes may start at a time, so of six terminals opened together two wait. The activity
  // is a stub that adds no variables to the shell.
  const service = createTerminalProcessService({
    runtime: { startHost: (options) => hosts.start({ ...options, environment }) },
    module,
    appVersion: '1.0.0',
    hosts: { budget: createItemHostBudget(() => []), startInTurn: createTurns(4), lifecycle },
    activity: { open: async () => ({}), close() {} },
    onFailure: (_ownerId, failure) => void failures.push(failure),
  });
  // Tests use this owner number to list and close terminals; any other number stands for another
  // window.
  const context = { ownerId: 1, projectId: 'project', generation: 'one', rootPath };
  // The project counts as open throughout, since assertCurrent does nothing.
  const operation = { assertCurrent() {}, context } as unknown as ProjectOperation;

  async function open(agent: TerminalAgentLaunch | null = null) {
    const ids = { id: randomUUID(), creationId: randomUUID() };
    const request = { ...ids, projectContext: context, rootPath, cols: 80, rows: 24 };
    const session = await service.create(request, operation, async () => agent, Promise.resolve());
    const terminal = service.require(1, rootPath, session);
    return { session, terminal, ...watch(terminal) };
  }

  return { service, lifecycle, failures, pids: hosts.pids, open };
}

/** A page that shows the terminal. While it sleeps, it acknowledges nothing. */
export function watch({ host, session }: RunningTerminal) {
  const [ofHost, port] = createJoinedPorts();
  const connection = randomUUID();
  const rpc = createHostRpc({ generation: connection, send: (call) => port.post(call as unknown as Wire) });
  // The raw output, control sequences included; nothing is drawn.
  let text = '';
  let asleep = false;
  let lastFrame = 0;
  // Holds a single waiter. A second shows on the same watch would replace the first, so await one
  // before the next.
  let tellChange = (): void => {};
  const acknowledge = () => port.post({ type: 'terminal-ack', connection, sequence: lastFrame });

  port.on('message', (message) => {
    const frame = message as unknown as TerminalFrame;
    // Answers to calls share the port with the frames and are told apart by their type.
    if (frame.type !== 'terminal-frame') {
      void rpc.receive(message);
      return;
    }
    lastFrame = frame.sequence;
    for (const entry of frame.entries) {
      // After a reset the output begins anew, so the old text is dropped before data of the same
      // entry is added.
      if ('reset' in entry) text = '';
      if ('data' in entry) text += entry.data;
    }
    // Comes after the text has been taken in, so an acknowledged frame is one that text() already
    // contains.
    if (!asleep) acknowledge();
    tellChange();
  });
  // Started only when the listener is in place, so that no message arrives unheard.
  port.start();
  host.attachPort(ofHost, { connection });

  async function shows(part: string): Promise<void> {
    // Looks through all text so far, so a part that came earlier, or is split over two frames, is
    // found too. It has no time limit of its own; that of the test applies.
    while (!text.includes(part)) await new Promise<void>((resolve) => (tellChange = resolve));
  }

  return {
    type: (data: string) => rpc.call('input', [{ ...session, data }]),
    text: () => text,
    shows,
    sleep: () => void (asleep = true),
    // One acknowledgement with the last number answers for everything that came during the sleep.
    wake() {
      asleep = false;
      acknowledge();
    },
  };
}
