import type { Refusable } from '#runtime/port.ts';

interface CloseDependencies {
  isAnyWindowOpen(): boolean;
  /** Ends what runs outside the windows: agents, terminals, database readers. */
  closeResources(): Promise<void>;
  onFailure(error: unknown): Promise<void>;
  quit(): void;
}

/**
 * Holds a quit until everything outside the windows has ended, and then quits again. While windows are open the
 * quit goes on: closing them comes first, and the last one asks for the quit that is held here.
 */
export function createApplicationCloseCoordinator(dependencies: CloseDependencies) {
  let drained = false;
  let draining = false;

  function beforeQuit(event: Refusable): void {
    if (drained || dependencies.isAnyWindowOpen()) return;
    event.refuse();
    if (draining) return;
    draining = true;
    void drain().finally(() => void (draining = false));
  }

  async function drain(): Promise<void> {
    try {
      await dependencies.closeResources();
    } catch (error) {
      console.error('Unable to stop application resources:', error);
      await dependencies.onFailure(error);
      return;
    }
    drained = true;
    dependencies.quit();
  }

  return Object.freeze({ beforeQuit });
}
