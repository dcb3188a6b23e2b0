import { randomUUID } from 'node:crypto';
import type { AgentApprovalDecision } from '#shared/agents/contract/constants.ts';
import { eventsOfTurn, type AgentEvent } from '../../agent-events/agent-event.ts';
import { listFolderPrograms } from '../../../git/folder-programs.ts';

/**
 * With each prompt Codex asks Git what has changed, and Git runs the filters that the project's own configuration names. So
 * the user is asked first. They are never turned off: one that encrypts files would be missing when Codex commits.
 */
export function createFilterQuestion(workspaceRoot: string, onEvent: (event: AgentEvent) => void) {
  let allowed: readonly string[] = [];
  let open: { readonly requestId: string; readonly settle: (isAllowed: boolean) => void } | null = null;

  function settle(isAllowed: boolean): boolean {
    const isOpen = open !== null;
    open?.settle(isAllowed);
    open = null;
    return isOpen;
  }

  return {
    /** Those that nobody has allowed yet. */
    async find(): Promise<readonly string[]> {
      const commands = await listFolderPrograms(workspaceRoot, 'comparing').catch(() => []); // without Git, nothing runs
      return commands.filter((command) => !allowed.includes(command));
    },
    async ask(commands: readonly string[], turnId: string): Promise<boolean> {
      const answer = Promise.withResolvers<boolean>();
      const requestId = randomUUID();
      open = { requestId, settle: answer.resolve };
      const command = commands.join('\n');
      const availableDecisions = ['accept', 'decline', 'cancel'] as const;
      const approval = { requestId, kind: 'filters', title: '', command, availableDecisions } as const;
      onEvent(eventsOfTurn(turnId)('approval.requested', approval));
      const isAllowed = await answer.promise;
      if (isAllowed) allowed = [...allowed, ...commands];
      return isAllowed;
    },
    /** Whether it was this that was asked. */
    decide: (requestId: string, decision: AgentApprovalDecision) =>
      open?.requestId === requestId && settle(decision === 'accept'),
    cancel: () => settle(false),
  };
}
