import type { PageSetup } from '../page-setup.ts';
import { toTransportAddress } from '../transport-address.ts';
import { guardBrowserKeys, guardContextMenu, guardDrops, guardNewWindows } from './parts/browser-guard.ts';
import { teachFrames, teachRequests } from './parts/own-schemes.ts';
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
guardBrowserKeys(marrovekSetup);
guardContextMenu();
guardDrops();
if (!marrovekSetup.webgl) withholdWebgl();

if (transport !== null) {
  teachRequests(transport);
  teachFrames(transport);
  // For fonts, module imports, cross-origin pictures and frames made from markup.
  Object.defineProperty(window, 'marrovekLoadableAddress', {
    value: (address: string) => toTransportAddress(transport, address) ?? address,
  });
}

function freezeDeep(value: unknown): unknown {
  if (typeof value !== 'object' || value === null || ArrayBuffer.isView(value)) return value;
  for (const member of Object.values(value)) freezeDeep(member);
  return Object.freeze(value);
}
