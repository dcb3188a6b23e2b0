import type { MembersOf } from '#shared/bridge-member.ts';
import type { itemExecutionBridge } from '#shared/item-hosts/item-execution-bridge.ts';
import type {
  ItemCloseResult,
  ItemExecutionRequest,
  ItemExecutionSummary,
} from '#shared/item-hosts/item-execution.ts';
import type { ProjectSessionContext } from '#shared/projects/project-session-contract.ts';
import { waitAtMost } from '#shared/wait-at-most.ts';

const ANSWER_MS = 5_000;
const UNCONFIRMED =
  'Termination acceptance is unconfirmed. Retry the same operation or open Execution Manager.';

/** What runs for a tab that knows nothing of it, since it could not be drawn after a reload. */
export async function findItemExecution(
  desktop: Pick<MembersOf<typeof itemExecutionBridge>, 'listItemExecutions'>,
  projectContext: ProjectSessionContext,
  itemId: string,
): Promise<ItemExecutionSummary | undefined> {
  const executions = await desktop.listItemExecutions({ projectContext });
  return executions.find((each) => each.itemId === itemId && each.desiredLifecycle === 'active');
}

/** Ends what runs in a tab. What is not gone at once, the main process sees to. */
export async function endItemExecution(
  desktop: Pick<MembersOf<typeof itemExecutionBridge>, 'terminateItemExecution'>,
  request: Omit<ItemExecutionRequest, 'operationId'>,
): Promise<ItemCloseResult> {
  const operationId = `terminate-${request.creationId}`; // asked again, it is the same wish
  const asked = desktop.terminateItemExecution({ ...request, operationId });
  const receipt = await waitAtMost(asked, ANSWER_MS, UNCONFIRMED);
  const { itemId, creationId, desiredLifecycle, cleanup } = receipt;
  if (desiredLifecycle !== 'terminated' || itemId !== request.itemId || creationId !== request.creationId) {
    throw new Error('The termination receipt does not match this execution.');
  }
  return cleanup === 'confirmed' ? { kind: 'released' } : { kind: 'handed-off', receipt };
}

/** Of a tab that could not be drawn, since nobody else would end it. */
export async function endUnseenExecution(
  desktop: Pick<MembersOf<typeof itemExecutionBridge>, 'listItemExecutions' | 'terminateItemExecution'>,
  projectContext: ProjectSessionContext,
  itemId: string,
): Promise<void> {
  const execution = await findItemExecution(desktop, projectContext, itemId);
  if (execution) await endItemExecution(desktop, execution);
}
