import type { PageSetup } from '../page-setup.ts';
import { toTransportAddress } from '../transport-address.ts';
import { guardBrowserKeys, guardContextMenu, guardDrops, guardNewWindows } from './parts/browser-guard.ts';
import { nameCommandsInLatin } from './parts/latin-keys.ts';
import { limitConsole } from './parts/limit-console.ts';
import { teachFrames, teachRequests } from './parts/own-schemes.ts';
import { reportPdfViewer } from './parts/pdf-viewer.ts';
import { withholdWebgl } from './parts/webgl.ts';
import { awaitBridgeWorld, joinWorlds } from './parts/worlds.ts';

declare const marrovekSetup: PageSetup;

// Runs first in every frame of a page, among the page's own scripts; it must hold nothing that they may not use.
const { transport } = marrovekSetup;

awaitBridgeWorld((target) => {
  const bridge = joinWorlds(target, 'page', (name, api) => {
    Object.defineProperty(window, name, { value: freezeDeep(api), enumerable: true });
  });
  guardNewWindows((address) => bridge.give('new-window', address));
});
nameCommandsInLatin();
guardBrowserKeys(marrovekSetup);
guardContextMenu();
guardDrops();
reportPdfViewer();
if (window !== parent) limitConsole();
if (!marrovekSetup.webgl) withholdWebgl();
withholdPeers();

if (transport !== null) {
  teachRequests(transport);
  teachFrames(transport);
  // For fonts, module imports, cross-origin pictures and frames made from markup.
  Object.defineProperty(window, 'marrovekLoadableAddress', {
    value: (address: string) => toTransportAddress(transport, address) ?? address,
  });
}

/**
 * A web page over a document must not reach this machine or its network. The rules for requests do not hold for these
 * connections, which go to any port; no page of the application needs them.
 */
function withholdPeers(): void {
  for (const name of ['RTCPeerConnection', 'webkitRTCPeerConnection']) Reflect.deleteProperty(window, name);
}

function freezeDeep(value: unknown): unknown {
  if (typeof value !== 'object' || value === null || ArrayBuffer.isView(value)) return value;
  for (const member of Object.values(value)) freezeDeep(member);
  return Object.freeze(value);
}
