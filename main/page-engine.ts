import path from 'node:path';
import type { DesktopRuntime } from '#runtime/port.ts';

// Text in a moving surface is never drawn in subpixels; this way it does not change its weight as it stops.
const SWITCHES = process.platform === 'win32' ? ['--disable-lcd-text'] : [];

const DEVELOPMENT_SWITCHES = ['--remote-debugging-port=9222'];

/** Starts the browser with all that must be settled before its first page. */
export function startPageEngine(
  runtime: Pick<DesktopRuntime, 'facts' | 'start'>,
  developmentServer?: string,
): Promise<void> {
  const ready = runtime.start({
    pageFolder: path.join(runtime.facts.folders.application, 'dist'),
    developmentServer,
    schemes: [
      { name: 'marrovek-local', crossOrigin: true, streaming: true },
      { name: 'marrovek-asset', crossOrigin: true, streaming: false },
    ],
    switches: developmentServer ? [...SWITCHES, ...DEVELOPMENT_SWITCHES] : SWITCHES,
  });
  ready.catch(() => {}); // awaited later, after services that may fail first
  return ready;
}
