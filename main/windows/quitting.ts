import type { DesktopRuntime } from '#runtime/port.ts';
import type { NativeTranslator } from '../localization/native-catalog-loader.ts';

/** A service that runs something beside the windows: agents, terminals, database readers. */
export interface QuitCompanion {
  /** Completes when nothing runs any more. When it fails, the application stays. */
  closeAll(): Promise<unknown>;
  /** Something stays open, and so does the application, which may already have closed this service. */
  stay?(): void;
  /** What a restart would interrupt now; null for nothing. */
  findRestartBlocker?(): RestartBlocker | null;
}

/** In the user's language. */
export interface RestartBlocker {
  readonly id: string;
  readonly label: string;
  readonly detail: string;
}

export interface Quitting {
  join(companion: QuitCompanion): void;
  /** A window stays open, and so does the application. */
  cancel(): void;
  listRestartBlockers(): readonly RestartBlocker[];
}

interface QuitDependencies {
  readonly runtime: Pick<DesktopRuntime, 'dialogs' | 'on' | 'quit' | 'windows'>;
  readonly t: NativeTranslator;
  showWindow(): Promise<unknown>;
}

/**
 * The end of the application:
 *
 *     quit asked ──> the windows save and close ──> all who have joined close ──> quit
 *                         │ one stays                  │ something does not end
 *                         └───> the application stays <┘ or a new window opens
 *
 * Whatever takes time refuses the quit and asks for it again when it is done.
 */
export function createQuitting({ runtime, t, showWindow }: QuitDependencies): Quitting {
  const companions: QuitCompanion[] = [];
  let isWanted = false;
  let state: 'running' | 'closing' | 'closed' = 'running';

  runtime.on('quit-asked', (event) => {
    isWanted = true;
    if (state === 'closed' || runtime.windows().length > 0) return;
    event.refuse();
    if (state === 'closing') return;
    state = 'closing';
    setImmediate(() => void closeCompanions());
  });
  runtime.on('last-window-closed', () => {
    // On macOS an application lives on without windows unless the user asked it to end.
    if (process.platform !== 'darwin' || isWanted) runtime.quit();
  });

  async function closeCompanions(): Promise<void> {
    try {
      for (const companion of companions) {
        if (runtime.windows().length > 0) break;
        await companion.closeAll();
      }
      if (runtime.windows().length > 0) {
        // Somebody has started the application again meanwhile, and works in that window.
        state = 'running';
        stay();
        return;
      }
      state = 'closed';
      runtime.quit();
    } catch (error) {
      console.error('Unable to stop application resources:', error);
      state = 'running';
      stay();
      await showWindow(); // an application without a window could not be reached any more
      await runtime.dialogs.ask({
        kind: 'warning',
        buttons: [t('native.appPreview.run.cancel')],
        default: 0,
        cancel: 0,
        message: t('native.projectClose.message'),
        detail: t('native.projectClose.quitDetail'),
      });
    }
  }

  function stay(): void {
    isWanted = false;
    for (const companion of companions) companion.stay?.();
  }

  return Object.freeze({
    join: (companion: QuitCompanion) => void companions.push(companion),
    cancel: stay,
    listRestartBlockers: () =>
      companions.map((companion) => companion.findRestartBlocker?.() ?? null).filter((one) => one !== null),
  });
}
