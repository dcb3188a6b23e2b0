import { watch } from 'node:fs';
import { watchEachFolder, type FolderTreeListener, type FolderTreeWatch } from './watch-each-folder.ts';

/** Watches a folder with all that lies below it. What is ignored is not told, and costs no watch where it can be helped. */
export function watchFolderTree(
  rootPath: string,
  isIgnored: (changedPath: string) => boolean,
  listener: FolderTreeListener,
): FolderTreeWatch {
  const watchTree = process.platform === 'linux' ? watchEachFolder : watchWithSystem;
  return watchTree(rootPath, isIgnored, listener);
}

/** macOS and Windows watch whole trees themselves. */
function watchWithSystem(
  rootPath: string,
  isIgnored: (changedPath: string) => boolean,
  listener: FolderTreeListener,
): FolderTreeWatch {
  function receive(kind: 'rename' | 'change', name: string | null): void {
    const changedPath = name?.replaceAll('\\', '/');
    if (changedPath === undefined) listener.lost();
    else if (!isIgnored(changedPath)) listener.changed({ kind, path: changedPath });
  }

  const controller = new AbortController();
  async function begin(): Promise<void> {
    const options = { recursive: true, persistent: false, signal: controller.signal };
    watch(rootPath, options, receive).on('error', listener.failed);
  }
  return Object.freeze({ ready: begin(), checkRoot: async () => {}, close: () => controller.abort() });
}
