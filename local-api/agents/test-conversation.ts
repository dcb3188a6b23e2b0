import { onTestFinished, vi } from 'vitest';
import type { AgentApprovalDecision } from '#shared/agents/contract/constants.ts';
import type { AgentActivity, AgentDisplay } from '#shared/agents/contract/display.ts';
import type { AgentRuntimeDefinition, AgentRuntimeFinding } from './runtimes/runtime-manifest.ts';
import { createLiveDisplay } from './transcript/live-display.ts';
import { closeRequests } from './transcript/requests.ts';

/* For tests: an agent, and a conversation that shows what it reports. */

const PATIENCE = { timeout: 20_000 };

/** What was said, from top to bottom. */
export function textsOf({ parts }: AgentDisplay): readonly string[] {
  return parts.flatMap((part) => ('text' in part ? [part.text] : []));
}

export function activitiesOf({ parts }: AgentDisplay): readonly AgentActivity[] {
  return parts.filter((part) => 'output' in part);
}

export function foundProgram(
  executablePath: string,
  environment: Readonly<Record<string, string | undefined>>,
  argsPrefix: readonly string[] = [],
): AgentRuntimeFinding {
  return {
    provider: 'test',
    status: 'ready',
    code: 'READY',
    version: '1.0.0',
    minimumVersion: null,
    message: '',
    executablePath,
    argsPrefix,
    environment: { PATH: process.env['PATH'], ...environment },
  };
}

export function connectAgent(
  { createAdapter }: Pick<AgentRuntimeDefinition, 'createAdapter'>,
  readiness: AgentRuntimeFinding,
  workspaceRoot: string,
) {
  const display = createLiveDisplay();
  const stored = Promise.withResolvers<string>();
  const adapter = createAdapter({
    workspaceRoot,
    readiness,
    onEvent: display.apply,
    onExit: () => {},
    onSessionPersisted: ({ providerSessionId }) => stored.resolve(providerSessionId),
  });
  onTestFinished(() => adapter.dispose());

  async function asked(kind: 'approvals' | 'questions' = 'approvals') {
    await vi.waitUntil(() => display.get()[kind].length === 1, PATIENCE);
    return display.get()[kind][0]!;
  }

  return {
    adapter,
    display,
    /** Which conversation the agent has stored. */
    stored: stored.promise,
    texts: () => textsOf(display.get()),
    activities: () => activitiesOf(display.get()),
    say: (prompt: string, model: string | null = null) =>
      adapter.startTurn({ prompt, clientUserMessageId: crypto.randomUUID(), references: [], model }),
    async ended(outcome = 'completed') {
      await vi.waitUntil(() => {
        const { runningTurnId, turn } = display.get();
        return runningTurnId === null && turn?.outcome === outcome;
      }, PATIENCE);
    },
    asked,
    /** Answers what the agent asks, and tells what that was. */
    async decide(decision: AgentApprovalDecision) {
      const approval = (await asked()) as AgentDisplay['approvals'][number];
      const { requestId, turnId } = approval;
      await adapter.resolveApproval!({ requestId, turnId, decision });
      display.change((shown) => closeRequests(shown, (request) => request.requestId === requestId));
      return approval;
    },
    /** Shows what the agent remembers. */
    async recall() {
      const read = await adapter.getSessionHistoryPort!().hydrate!({ signal: AbortSignal.timeout(20_000) });
      display.applyHistory(read?.events ?? [], read?.isPartial ?? false);
      return textsOf(display.get());
    },
  };
}
