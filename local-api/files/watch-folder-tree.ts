import { watch } from 'node:fs';
import path from 'node:path';
import { readStatus } from './quick-reads.ts';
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
  async function receive(kind: 'rename' | 'change', name: string | null): Promise<void> {
    if (name === null) {
      listener.lost();
      return;
    }
    const changedPath = name.replaceAll('\\', '/');
    if (isIgnored(changedPath)) return;
    // Whether it was a folder is not told: what has gone may have been one.
    const isFile = kind === 'change' || (await readStatus(path.join(rootPath, name)))?.isFile();
    listener.changed({ kind, path: changedPath, wholeFolder: !isFile });
  }

  const controller = new AbortController();
  async function begin(): Promise<void> {
    const options = { recursive: true, persistent: false, signal: controller.signal };
    watch(rootPath, options, (kind, name) => void receive(kind, name)).on('error', listener.failed);
  }
  return Object.freeze({ ready: begin(), checkRoot: async () => {}, close: () => controller.abort() });
}
