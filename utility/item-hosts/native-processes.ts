import type { HostNotice } from '#shared/item-hosts/host-messages.ts';

/** Tells the main process of a program that has started, which can then end it when this process no longer can. */
export interface NativeProcesses {
  /** To be called before anything can end the program. Returns what is to be called when it has ended. */
  report(pid: number): () => void;
}

export function createNativeProcesses(
  post: (notice: HostNotice) => void,
  generation: string,
): NativeProcesses {
  const running = new Set<number>();
  const grouped = process.platform !== 'win32';

  // When the main process has died, this one ends at once, and nobody else knows these programs.
  process.on('exit', () => {
    if (!grouped) return;
    for (const pid of running) {
      try {
        process.kill(-pid, 'SIGTERM');
      } catch {
        // It has just ended.
      }
    }
  });

  function report(pid: number): () => void {
    const tell = (action: 'spawn' | 'exit') =>
      post({ type: 'native-process', generation, action, pid, grouped });
    running.add(pid);
    tell('spawn');
    return () => {
      if (running.delete(pid)) tell('exit');
    };
  }

  return Object.freeze({ report });
}
