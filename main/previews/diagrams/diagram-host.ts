/*
 * Loads a hidden page in a session of its own and has it draw diagrams by messages. render waits
 * for the page to load, sends the request and takes the reply with the same id. All renders share
 * the promise exited, which a crash or the destruction of the page rejects, so none waits for a
 * dead page. A host that has been stopped can't draw again.
 */
import { randomUUID } from 'node:crypto';
import type { DesktopRuntime, RequestKind } from '#runtime/port.ts';
import {
  parseDiagramResult,
  type DiagramRequest,
  type DiagramResult,
} from '#shared/previews/diagram-records.ts';
import { mermaidHostBridge } from '#shared/previews/mermaid-host-bridge.ts';
import { waitAtMost } from '#shared/wait-at-most.ts';
import { tellPage } from '../../page-bridge.ts';

/** A hidden page that draws one diagram at a time. */
export interface DiagramHost {
  /** Fails when the page can't answer any more. */
  render(request: DiagramRequest): Promise<DiagramResult>;
  /** Ends its process, whatever it is doing. */
  stop(): Promise<void>;
}

const EXIT_MS = 2000;
const NEEDED: ReadonlySet<RequestKind> = new Set(['main-document', 'script', 'style', 'font']);

/** Whatever a diagram makes of the page, it has no more than the page's own files. */
export function createDiagramHost(
  runtime: DesktopRuntime,
  { address, bridge }: { readonly address: string; readonly bridge: string },
): DiagramHost {
  const name = `mermaid-${randomUUID()}`;
  const session = runtime.session(name);
  // Keeps the closing slash: an address that ends in pages/a.html gives a folder that ends in
  // pages/, so files under pages2/ don't match.
  const folder = new URL('.', address).href;
  // Set before the view opens, so that its very first request already falls under these rules.
  session.rule({
    permission: () => false,
    download: () => false,
    request: (ask) => NEEDED.has(ask.kind) && ask.address.startsWith(folder),
  });
  const { page } = runtime.openView({ session: name, bridge });
  const exited = Promise.withResolvers<never>();
  exited.promise.catch(() => {}); // often nobody waits for it
  // Listened for from the start, because the page may be destroyed before anyone calls stop, which
  // would then wait for an event that has passed.
  const destroyed = new Promise<void>((resolve) => {
    page.on('destroyed', resolve);
  });
  const fail = () => exited.reject(new Error('Diagram renderer exited.'));
  page.on('crashed', fail);
  page.on('destroyed', fail);
  page.on('navigate', (event) => event.refuse());
  const loading = page.load(address);
  loading.catch(() => {}); // the first diagram tells

  async function render(request: DiagramRequest): Promise<DiagramResult> {
    // Later renders pass here at once. If loading failed, each render fails with that same error.
    await Promise.race([loading, exited.promise]);
    const answer = Promise.withResolvers<DiagramResult>();
    const off = runtime.requests.on(mermaidHostBridge.complete.channel, (event, payload) => {
      // A frame inside the page can't answer in its place, and a reply with another id is left
      // alone.
      const isOwn = event.page === page && event.frame === page.mainFrame;
      if (!isOwn || (payload as { id?: unknown } | null)?.id !== request.id) return;
      const result = parseDiagramResult(payload);
      if (result) answer.resolve(result);
      else answer.reject(new Error('Invalid diagram renderer result.'));
    });
    // Sent only after the listener is in place, so the reply can't be missed. The listener goes
    // again however the race ends.
    tellPage(page, mermaidHostBridge.onRender, request);
    return Promise.race([answer.promise, exited.promise]).finally(off);
  }

  async function stop(): Promise<void> {
    page.kill();
    page.close();
    // The session ends only after the page is gone; if that takes longer than EXIT_MS, stop fails
    // instead.
    await waitAtMost(destroyed, EXIT_MS, 'Diagram renderer exit was not confirmed.');
    session.end();
  }

  return Object.freeze({ render, stop });
}
