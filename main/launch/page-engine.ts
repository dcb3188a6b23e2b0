import path from 'node:path';
import type { DesktopRuntime } from '#runtime/port.ts';
import { configureDesktopTextRasterization } from '../platform/text-rasterization.ts';
import { offersFeature } from './release-features.ts';

const DEVELOPMENT_SWITCH = 'remote-debugging-port=9222';

/** The files of a pack, and the document that it shows. */
const VIEWER_PACK_SCHEMES = [
  { name: 'marrovek-plugin', crossOrigin: false, streaming: true },
  { name: 'marrovek-resource', crossOrigin: true, streaming: true },
];

/** Starts the browser with all that must be settled before its first page. Windows may be opened at once. */
export function startPageEngine(
  runtime: Pick<DesktopRuntime, 'facts' | 'pageAddress' | 'start'>,
  developmentServer?: string,
): void {
  const { hostname } = new URL(runtime.pageAddress('index.html'));
  const switches = [
    configureDesktopTextRasterization().switch,
    // Apps have hosts below that of the windows. Only this gives each a process of its own, without the windows' secrets.
    `isolate-origins=http://[*.]${hostname}`,
    developmentServer ? DEVELOPMENT_SWITCH : null,
  ].filter((name) => name !== null);
  void runtime.start({
    pageFolder: path.join(runtime.facts.folders.application, 'dist'),
    developmentServer,
    schemes: [
      { name: 'marrovek-local', crossOrigin: true, streaming: true },
      { name: 'marrovek-asset', crossOrigin: true, streaming: false },
      ...(offersFeature('externalViewerPacks', runtime.facts) ? VIEWER_PACK_SCHEMES : []),
    ],
    switches: switches.map((name) => `--${name}`),
  });
}
