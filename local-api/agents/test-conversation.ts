/*
 * Connects a runtime's adapter to a live display, so that tests can drive an agent and read what a
 * page would show. Events flow from the adapter into the display, and the helpers wait on that
 * display rather than on the adapter. The adapter is disposed of when the test finishes. Other
 * helpers find an installed program or describe one by its path.
 */
import { existsSync } from 'node:fs';
import path from 'node:path';
import { onTestFinished, vi } from 'vitest';
import type { AgentApprovalDecision } from '#shared/agents/contract/constants.ts';
import type { AgentActivity, AgentDisplay } from '#shared/agents/contract/display.ts';
import type { AgentAdapterOptions, AgentChoices } from './runtimes/agent-adapter.ts';
import type { AgentProgram, AgentRuntime } from './runtimes/agent-runtime.ts';
import { createLiveDisplay } from './transcript/live-display.ts';
import { closeRequests } from './transcript/requests.ts';

/* For tests: an agent, and a conversation that shows what it reports. */

/** What was said, from top to bottom. */
export function textsOf({ parts }: AgentDisplay): readonly string[] {
  return parts.flatMap((part) => ('text' in part ? [part.text] : []));
}

export function activitiesOf({ parts }: AgentDisplay): readonly AgentActivity[] {
  // Parts are told apart by their fields, not by their kind: whatever has an output counts as an
  // activity, notices included.
  return parts.filter((part) => 'output' in part);
}

/** Where this computer has such an agent; null where it has none. */
export function findProgram(name: string): string | null {
  // Folders are tried in the order of PATH, so the first hit wins, as in a shell. Only existence
  // is checked, not whether the file may be run.
  const folders = (process.env['PATH'] ?? '').split(path.delimiter);
  return folders.map((folder) => path.join(folder, name)).find((file) => existsSync(file)) ?? null;
}

export function foundProgram(
  executablePath: string,
  environment: Readonly<Record<string, string | undefined>>,
  argsPrefix: readonly string[] = [],
): AgentProgram {
  // The given environment is spread last, so a test can replace PATH; otherwise the program gets
  // that of the test process.
  return {
    executablePath,
    argsPrefix,
    environment: { PATH: process.env['PATH'], ...environment },
    version: '1.0.0',
  };
}

export function connectAgent(
  { createAdapter }: Pick<AgentRuntime, 'createAdapter'>,
  program: AgentProgram,
  workspaceRoot: string,
  modelConnections = {} as AgentAdapterOptions['modelConnections'],
) {
  const display = createLiveDisplay();
  // A promise settles once, so the first report of a stored conversation counts and later ones
  // change nothing.
  const stored = Promise.withResolvers<void>();
  const adapter = createAdapter({
    appVersion: '1.2.3',
    program,
    workspaceRoot,
    modelConnections,
    onEvent: display.apply,
    onExit: () => {},
    onStored: stored.resolve,
  });
  onTestFinished(() => adapter.dispose());

  // Waits for exactly one open request. With two open at once the wait runs into its timeout and
  // the test fails.
  async function asked(kind: 'approvals' | 'questions' = 'approvals') {
    await vi.waitUntil(() => display.get()[kind].length === 1);
    return display.get()[kind][0]!;
  }

  return {
    adapter,
    display,
    /** A new conversation, or the one that the agent calls so. */
    open: (storedId: string | null = null, choices: AgentChoices = { model: null }) =>
      adapter.open(storedId, choices),
    stored: stored.promise,
    texts: () => textsOf(display.get()),
    activities: () => activitiesOf(display.get()),
    say: (prompt: string, model: string | null = null) =>
      adapter.startTurn({ prompt, clientUserMessageId: crypto.randomUUID(), references: [], model }),
    // Both must hold: no turn is running, and the last one ended as expected. A turn that fails
    // when "completed" is awaited shows up as a timeout.
    async ended(outcome = 'completed') {
      await vi.waitUntil(() => {
        const { runningTurnId, turn } = display.get();
        return runningTurnId === null && turn?.outcome === outcome;
      });
    },
    asked,
    /** Answers what the agent asks, and tells what that was. */
    async decide(decision: AgentApprovalDecision) {
      const approval = (await asked()) as AgentDisplay['approvals'][number];
      const { requestId } = approval;
      // The agent is answered first, and then the request is closed in the display by hand. If it
      // stayed open, a second request would make two, and the next wait for exactly one could not
      // end.
      await adapter.resolveApproval(requestId, decision);
      display.change((shown) => closeRequests(shown, (request) => request.requestId === requestId));
      return approval;
    },
    /** Shows what the agent remembers. */
    async recall() {
      // An agent without a history to read gives no events and no gap, so the display is still
      // updated.
      const read = await adapter.readHistory();
      display.applyHistory(read?.events ?? [], read?.gap ?? null);
      return textsOf(display.get());
    },
  };
}
