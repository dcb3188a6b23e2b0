/*
 * Fetches pages of an agent's own conversation list, or has it delete one conversation, through a
 * host process started for that single call. Both paths find the program first, then let look
 * start the host, ask it and close it, whatever the outcome. The pages of one walk share a scan in
 * a map, kept by owner, agent and root path: it remembers the cursors already handed out and how
 * to end the page being read.
 */
import { randomUUID } from 'node:crypto';
import type { FoundConversations } from '#local-api/agents/conversation/agent-host-calls.ts';
import { codedError } from '#shared/coded-error.ts';
import type { RunningItemsOptions } from '../../item-hosts/running-items.ts';
import { createUtilityHost, type UtilityHost } from '../../item-hosts/utility-host.ts';
import type { ProjectOperation } from '../../projects/sessions/project-operation-registry.ts';
import { callAgentHost } from './call-agent-host.ts';
import type { KnownPrograms } from './known-programs.ts';
import type { StoredConversation } from './stored-conversation.ts';

interface StoresOptions extends Pick<RunningItemsOptions<never, never>, 'runtime' | 'module' | 'hosts'> {
  readonly appVersion: string;
  readonly programs: KnownPrograms;
}

/** One walk through the list of an agent. */
interface Scan {
  readonly cursors: Set<string>;
  /** Of the page that is read. */
  end: () => void;
}

const DISCOVER_MS = 15_000;
const DELETE_MS = 30_000;

/** What the agents themselves keep of conversations. Each look takes a process of its own, which is gone after it. */
export function createAgentStores({ appVersion, runtime, module, hosts, programs }: StoresOptions) {
  const initialize = { appVersion };
  const scans = new Map<string, Scan>();

  async function look<Answer>(
    { context, signal, assertCurrent }: ProjectOperation,
    ask: (host: UtilityHost) => Promise<Answer>,
    onStarted: (end: () => void) => void = () => {},
  ): Promise<Answer> {
    assertCurrent(); // the search for the program may have taken long
    const { ownerId, projectId } = context;
    const identity = { key: randomUUID(), ownerId, projectId, kind: 'agent' } as const;
    const host = await hosts.startInTurn(async () => {
      const { budget } = hosts;
      const unheard = () => {};
      const listeners = { onEvent: unheard, onExit: unheard };
      const started = createUtilityHost({ runtime, module, identity, budget, initialize, ...listeners });
      await started.ready;
      return started;
    });
    // May run more than once for one host: on abort, when a new walk replaces the scan, and in the
    // finally block. A failed close is swallowed, so it neither hides the answer nor becomes an
    // unhandled rejection.
    const end = () => void host.close().catch(() => {});
    signal.addEventListener('abort', end);
    onStarted(end);
    try {
      // Starting took time, so the operation is checked once more, inside the try so that a throw
      // still closes the host.
      assertCurrent();
      // Without this await the finally block would close the host before it has answered.
      return await ask(host);
    } finally {
      signal.removeEventListener('abort', end);
      end();
    }
  }

  /** Whoever looks anew no longer waits for an earlier look. */
  function scanFor(key: string, cursor: string | null): Scan {
    const known = scans.get(key);
    // A later page continues its scan; a cursor without one starts an empty scan.
    if (cursor !== null && known) return known;
    known?.end();
    const scan: Scan = { cursors: new Set(), end: () => {} };
    scans.set(key, scan);
    return scan;
  }

  return Object.freeze({
    /** One page of the list. */
    async discover(
      runtimeId: string,
      cursor: string | null,
      operation: ProjectOperation,
    ): Promise<FoundConversations> {
      const { ownerId, rootPath } = operation.context;
      const key = `${ownerId}/${runtimeId}/${rootPath}`;
      const scan = scanFor(key, cursor);
      const program = await programs.find(runtimeId);
      const request = { runtimeId, cursor, program, workspaceRoot: rootPath };
      const page = await look(
        operation,
        (host) => callAgentHost(host, 'discover', [request], DISCOVER_MS),
        (end) => {
          // A newer walk may have replaced this scan while the program was sought or the host
          // started. It could then only call the empty end, so this host is closed here.
          if (scans.get(key) === scan) scan.end = end;
          else end();
        },
      );
      const { nextCursor } = page;
      if (nextCursor === null && scans.get(key) === scan) scans.delete(key);
      // After the pages a and b, a page that leads to a again is caught by the set. The comparison
      // with cursor catches a page that leads to itself when its scan is new and the set still
      // empty.
      if (nextCursor !== null && (nextCursor === cursor || scan.cursors.has(nextCursor))) {
        throw codedError('HISTORY_CURSOR_LOOP', 'Native history cursor did not advance. Refresh history.');
      }
      if (nextCursor !== null) scan.cursors.add(nextCursor);
      return page;
    },
    /** Has the agent delete its own copy. */
    async deleteCopy(conversation: StoredConversation, operation: ProjectOperation): Promise<void> {
      const { runtimeId, providerSessionId, sourceScopeId, workspaceRoot } = conversation;
      const program = await programs.find(runtimeId);
      // Without a scope this is false, and spreading false adds no field to the request.
      const scope = sourceScopeId !== undefined && { sourceScopeId };
      const request = { runtimeId, providerSessionId, ...scope, program, workspaceRoot };
      await look(operation, (host) => callAgentHost(host, 'deleteStored', [request], DELETE_MS));
    },
  });
}
