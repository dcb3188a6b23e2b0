/*
 * Passes the diagram requests of the pages to one render queue, with the id of the page as owner.
 * A page is watched from its first request on, and its diagrams are dropped when it crashes, is
 * destroyed or moves to another document.
 */
import path from 'node:path';
import type { DesktopRuntime, Page } from '#runtime/port.ts';
import { diagramBridge } from '#shared/previews/preview-bridge.ts';
import { answerRequests } from '../../page-bridge.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';
import { createDiagramHost } from './diagram-host.ts';
import { createDiagramRenderQueue } from './render-queue.ts';

/** Draws diagrams in a hidden page of their own, which has nothing of the application but its font and its code. */
export function startDiagrams({
  runtime,
  ipc,
}: {
  readonly runtime: DesktopRuntime;
  readonly ipc: TrustedIpcMain;
}): void {
  const page = {
    address: runtime.pageAddress('mermaid-renderer.html'),
    bridge: path.join(runtime.facts.folders.application, 'out/bridge/mermaid-host.js'),
  };
  // The queue calls createHost when a diagram is due and no host is there, so no hidden page
  // exists before the first one.
  const queue = createDiagramRenderQueue({ createHost: () => createDiagramHost(runtime, page) });
  // Keeps a page from getting new listeners with each request, without holding it in memory.
  const owners = new WeakSet<Page>();

  function watch(owner: Page): void {
    if (owners.has(owner)) return;
    owners.add(owner);
    const release = () => void queue.releaseOwner(owner.id);
    owner.on('crashed', release);
    owner.on('destroyed', release);
    owner.on('navigating', ({ sameDocument }) => {
      // A move within the same document leaves the code that waits for the diagram running, so its
      // jobs stay.
      if (!sameDocument) release();
    });
  }

  answerRequests(ipc, diagramBridge, {
    mermaid: {
      async render(event, request) {
        watch(event.page);
        return queue.render(event.page.id, request);
      },
      cancel: async (event, id) => queue.cancel(event.page.id, id),
    },
  });
  runtime.on('quitting', () => void queue.dispose());
}
