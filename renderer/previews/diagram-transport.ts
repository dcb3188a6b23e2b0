/*
 * Draws diagrams through the desktop bridge's mermaid service, when the bridge offers diagrams.
 * Each start hands back a result promise and a cancel function that share one fresh id, so
 * cancelling names just that drawing.
 */
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import { hasService } from '#shared/has-service.ts';
import { getRendererPerformanceTracker } from '#ui/core/performance/renderer-performance.ts';
import { diagrams } from '#ui/viewers/markdown/features/diagram/diagrams.ts';

/** Has the page's diagrams drawn by the application, where it can. */
export function connectDiagrams(desktop: DesktopBridge | undefined): void {
  if (!desktop || !hasService(desktop, 'diagrams')) return;
  const { mermaid } = desktop;
  diagrams.configure({
    start({ source, config }) {
      const id = crypto.randomUUID();
      return {
        result: mermaid.render({ id, source, config }).then((drawn) => {
          // Timings are recorded before the ok check, so a failed drawing still reports them.
          for (const [name, duration] of Object.entries(drawn.timings ?? {})) {
            getRendererPerformanceTracker().recordOperation(`mermaid_${name}`, duration);
          }
          if (!drawn.ok) throw new Error(drawn.error);
          return drawn.svg;
        }),
        cancel: async () => {
          await mermaid.cancel(id);
        },
      };
    },
  });
}
