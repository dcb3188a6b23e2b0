/*
 * Leads the user through message boxes: a paged list of a window's executions, then a box for the
 * chosen one, then the list again until 'done'. The list is read anew from the supervisor each
 * round, so it shows what earlier choices have led to.
 */
import type { Dialogs } from '#runtime/port.ts';
import type { NativeTranslator } from '../localization/native-catalog-loader.ts';
import type { Execution, ItemLifecycleSupervisor } from './item-lifecycle-supervisor.ts';

/** Completes when the window's user has finished. */
export type ItemLifecycleManager = (ownerId: number) => Promise<void>;

interface ManagerSetup {
  readonly lifecycle: ItemLifecycleSupervisor;
  readonly dialogs: Pick<Dialogs, 'ask'>;
  readonly t: NativeTranslator;
}

/** Buttons for executions in one message box. */
const PAGE_SIZE = 6;

/**
 * Boxes of the system, in which the user sees what the window still runs and ends it. They work when the page does not.
 */
export function createItemLifecycleManager({ lifecycle, dialogs, t }: ManagerSetup): ItemLifecycleManager {
  // One flow per window: a second call while boxes are open gets the same promise. `finally`
  // removes the entry after a failure too, so the next call can start afresh.
  const open = new Map<number, Promise<void>>();

  function manage(ownerId: number): Promise<void> {
    const current = open.get(ownerId);
    if (current) return current;
    const flow = showAll(ownerId).finally(() => open.delete(ownerId));
    open.set(ownerId, flow);
    return flow;
  }

  async function showAll(ownerId: number): Promise<void> {
    let page = 0;
    let isOpen = true;
    while (isOpen) {
      const all = lifecycle.list(ownerId).filter(({ summary }) => summary.cleanup !== 'confirmed');
      // Wraps round after the last page and also catches a list that has shrunk. With 7
      // executions, page 2 would start at 12, so page 0 is shown.
      if (page * PAGE_SIZE >= all.length) page = 0;
      const shown = all.slice(page * PAGE_SIZE, (page + 1) * PAGE_SIZE);
      const next = all.length > PAGE_SIZE ? [t('native.execution.next')] : [];
      const buttons = [...shown.map(labelOf), ...next, t('native.execution.done')];
      const title = t('native.execution.title');
      const choice = await dialogs.ask({
        kind: 'info',
        title,
        message: title,
        detail: t(all.length > 0 ? 'native.execution.inventory' : 'native.execution.empty'),
        buttons,
        default: buttons.length - 1,
        cancel: buttons.length - 1,
      });
      // Buttons stand in the order executions, 'next', 'done'. With 7 executions the first box has
      // 0 to 5 for executions, 6 for 'next' and 7 for 'done'.
      const execution = shown[choice];
      if (execution) isOpen = await showOne(execution);
      else if (choice === buttons.length - 1) isOpen = false;
      else page += 1;
    }
  }

  /** False when the user has finished. */
  async function showOne(execution: Execution): Promise<boolean> {
    const { cleanup, desiredLifecycle, operationId, executionId } = execution.summary;
    const hasEnded = desiredLifecycle === 'terminated';
    // `confirmed` needs no text, because `showAll` leaves such executions out.
    const states = {
      pending: t('native.execution.state.pending'),
      running: t('native.execution.state.running'),
      unconfirmed: t('native.execution.state.unconfirmed'),
      confirmed: '',
    };
    const choice = await dialogs.ask({
      kind: 'warning',
      title: t('native.execution.title'),
      message: labelOf(execution),
      detail: `${states[cleanup]}\n${t('native.execution.consequence')}`,
      buttons: [
        t(hasEnded ? 'native.execution.retry' : 'native.execution.terminate'),
        t('native.execution.refresh'),
        t('native.execution.done'),
      ],
      default: 2,
      cancel: 2,
    });
    // An execution already told to end keeps its operation id, so a retry continues that
    // operation; otherwise the id is derived from the execution.
    if (choice === 0) lifecycle.terminate(execution, operationId ?? `terminate-${executionId}`, hasEnded);
    // Ending and refreshing both lead back to the list.
    return choice !== 2;
  }

  return manage;
}

/**
 * Cuts long ids to 12 characters, so two labels can be equal; the choice goes by position and is
 * not affected.
 */
function labelOf({ kind, itemId }: Execution): string {
  return `${kind} · ${itemId.slice(0, 12)}`;
}
