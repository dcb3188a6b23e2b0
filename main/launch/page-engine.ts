import path from 'node:path';
import type { DesktopRuntime } from '#runtime/port.ts';
import { configureDesktopTextRasterization } from '../platform/text-rasterization.ts';

const DEVELOPMENT_SWITCH = 'remote-debugging-port=9222';

/** Starts the browser with all that must be settled before its first page. */
export function startPageEngine(
  runtime: Pick<DesktopRuntime, 'facts' | 'start'>,
  developmentServer?: string,
): Promise<void> {
  const switches = [
    configureDesktopTextRasterization().switch,
    developmentServer ? DEVELOPMENT_SWITCH : null,
  ].filter((name) => name !== null);
  const ready = runtime.start({
    pageFolder: path.join(runtime.facts.folders.application, 'dist'),
    developmentServer,
    schemes: [
      { name: 'marrovek-local', crossOrigin: true, streaming: true },
      { name: 'marrovek-asset', crossOrigin: true, streaming: false },
    ],
    switches: switches.map((name) => `--${name}`),
  });
  ready.catch(() => {}); // awaited later, after services that may fail first
  return ready;
}
