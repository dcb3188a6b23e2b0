import type { DesktopRuntime } from '#runtime/port.ts';
import { createTurns, type InTurn } from '#shared/turns.ts';
import type { DesktopLocaleService } from '../localization/desktop-locale-service.ts';
import type { Projects } from '../projects/projects.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';
import { registerItemLifecycleIpc } from './item-lifecycle-ipc.ts';
import { createItemLifecycleManager, type ItemLifecycleManager } from './item-lifecycle-manager.ts';
import { createItemLifecycleSupervisor, type ItemLifecycleSupervisor } from './item-lifecycle-supervisor.ts';
import { createItemHostBudget, type ItemHostBudget } from './resource-budget.ts';

interface ItemHostsSetup {
  readonly runtime: DesktopRuntime;
  readonly ipc: TrustedIpcMain;
  readonly projects: Pick<Projects, 'sessions'>;
  readonly locale: Pick<DesktopLocaleService, 't'>;
}

/** What all features share that run something in processes of their own: agents and terminals. */
export interface ItemHosts {
  readonly budget: ItemHostBudget;
  /** Starts a few at a time: many at once would each take as long as all of them together. */
  readonly startInTurn: InTurn;
  readonly lifecycle: ItemLifecycleSupervisor;
  /** Lets the user end what a window runs. */
  readonly manage: ItemLifecycleManager;
}

const CONCURRENT_STARTS = 4;

export function startItemHosts({ runtime, ipc, projects, locale }: ItemHostsSetup): ItemHosts {
  const lifecycle = createItemLifecycleSupervisor();
  const manage = createItemLifecycleManager({ lifecycle, dialogs: runtime.dialogs, t: locale.t });
  registerItemLifecycleIpc({ ipc, lifecycle, sessions: projects.sessions, manage });
  return Object.freeze({
    budget: createItemHostBudget(runtime.usage),
    startInTurn: createTurns(CONCURRENT_STARTS),
    lifecycle,
    manage,
  });
}
