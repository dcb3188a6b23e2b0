export interface ApplicationQuitIntent {
  markRequested(): void;
  cancel(): void;
  resumeAfterLastWindowClosed(): void;
}

/**
 * A window that saves before it closes refuses the close at first, and with it the quit that asked for it.
 * The intent remembers that the user wanted to quit, and goes on when the last window has gone.
 */
export function createApplicationQuitIntent(
  quit: () => void,
  platform: NodeJS.Platform = process.platform,
): ApplicationQuitIntent {
  let requested = false;
  return Object.freeze({
    markRequested: () => void (requested = true),
    cancel: () => void (requested = false),
    resumeAfterLastWindowClosed() {
      // On macOS an application lives on without windows unless the user asked it to end.
      if (platform !== 'darwin' || requested) quit();
    },
  });
}
