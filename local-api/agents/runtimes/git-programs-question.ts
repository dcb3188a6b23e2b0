import { randomUUID } from 'node:crypto';
import type { AgentApprovalDecision } from '#shared/agents/contract/constants.ts';
import { describeError } from '#shared/describe-error.ts';
import { eventsOfTurn, type AgentEvent } from '../agent-events/agent-event.ts';
import { listFolderPrograms } from '../../git/folder-programs.ts';
import { AgentDeliveryUnknownError } from '../transports/agent-connection.ts';

/**
 * Some agents ask Git about a project without a question, and Git runs the programs that the project's own configuration
 * names. So the user is asked first. They are never turned off: one that encrypts files would be missing when the agent
 * commits.
 */
export function createGitProgramsQuestion(
  workspaceRoot: string,
  purpose: 'comparing' | 'looking',
  onEvent: (event: AgentEvent) => void,
) {
  let allowed: readonly string[] = [];
  let open: { readonly requestId: string; readonly settle: (isAllowed: boolean) => void } | null = null;

  function settle(isAllowed: boolean): boolean {
    const isOpen = open !== null;
    open?.settle(isAllowed);
    open = null;
    return isOpen;
  }

  async function ask(commands: readonly string[], turnId: string): Promise<boolean> {
    const answer = Promise.withResolvers<boolean>();
    const requestId = randomUUID();
    open = { requestId, settle: answer.resolve };
    const command = commands.join('\n');
    const availableDecisions = ['accept', 'decline', 'cancel'] as const;
    const approval = { requestId, kind: 'git-programs', title: '', command, availableDecisions } as const;
    onEvent(eventsOfTurn(turnId)('approval.requested', approval));
    const isAllowed = await answer.promise;
    if (isAllowed) allowed = [...allowed, ...commands];
    return isAllowed;
  }

  return {
    /** Those that nobody has allowed yet. */
    async find(): Promise<readonly string[]> {
      const commands = await listFolderPrograms(workspaceRoot, purpose);
      return commands.filter((command) => !allowed.includes(command));
    },
    /** The turn has begun. Its prompt is sent when the user allows them; `forget` is called when it never will be. */
    async sendWhenAllowed(
      commands: readonly string[],
      turnId: string,
      send: () => Promise<unknown>,
      forget: () => void,
    ): Promise<void> {
      const event = eventsOfTurn(turnId);
      if (!(await ask(commands, turnId))) {
        forget();
        return onEvent(event('turn.interrupted', { isUnheard: true }));
      }
      try {
        await send();
      } catch (error) {
        // When the agent is gone, whoever listens to its exit settles the turn.
        if (error instanceof AgentDeliveryUnknownError) return;
        forget();
        onEvent(event('notice', { kind: 'error', message: describeError(error) }));
        onEvent(event('turn.failed', { isUnheard: true }));
      }
    },
    /** Whether it was this that was asked. */
    decide: (requestId: string, decision: AgentApprovalDecision) =>
      open?.requestId === requestId && settle(decision === 'accept'),
    cancel: () => settle(false),
  };
}
