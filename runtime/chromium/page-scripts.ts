import { readFileSync } from 'node:fs';
import path from 'node:path';
import type { BridgeSetup, PageSetup } from '../page-setup.ts';
import type { PageAbility } from '../port.ts';
import type { Transport } from '../transport-address.ts';

/** The isolated world in which a page's bridge script runs, and the functions the browser gives to it alone. */
export const BRIDGE_WORLD = 'marrovek';
/** Called once by each document that has a bridge, with the ticket of its socket. */
export const BRIDGE_BINDING = '__marrovekTicket';
/** Called by every frame that would open a window or another program, with the address. Nothing opens. */
export const NEW_WINDOW_BINDING = '__marrovekNewWindow';
/** Called now and then by every frame that handles keys or the pointer. */
export const INPUT_BINDING = '__marrovekInput';
/** Called by a window's page that has lost the right to act for its user, together with the frames in it. */
export const RIGHTS_ENDED_BINDING = '__marrovekRightsEnded';

/** A function of the bridge world: the files that it keeps under a number. */
export const FILES_OF_BATCH = '__marrovekFiles';
/** Another one: whether its user has just pressed something. Each press counts once. */
export const SPEND_PRESS = '__marrovekSpendPress';

export interface PageScripts {
  /** Runs first, in the page's own world. */
  readonly pageWorld: string;
  /** Runs second, in the world of the bridge. Both run in every frame and decide there what the frame gets. */
  readonly bridgeWorld: string;
  /** For the page's workers, which the browser attaches before they run. */
  readonly worker: string;
}
export interface PageScriptOptions {
  /** The application's folder, where the built scripts are. */
  applicationFolder: string;
  /** Null for pages without a bridge and for frames that show somebody else's content. */
  bridge: { file: string; arguments: readonly string[]; runsIn: 'page' | 'view over a page' } | null;
  /** That of the page's session; null in frames that show somebody else's content. */
  transport: Transport | null;
  allow: readonly PageAbility[];
}

export function createPageScripts({ bridge, ...options }: PageScriptOptions): PageScripts {
  const { applicationFolder, transport, allow } = options;
  const scriptText = (name: string) =>
    readFileSync(path.join(applicationFolder, 'out/page', `${name}.js`), 'utf8');
  const setup: PageSetup = {
    transport,
    developerTools: allow.includes('developer-tools'),
    webgl: allow.includes('webgl'),
    mac: process.platform === 'darwin',
  };
  const bridgeSetup: BridgeSetup = {
    ...setup,
    depth: bridge?.runsIn === 'view over a page' ? 1 : 0,
    arguments: bridge?.arguments ?? [],
    names: {
      ticket: BRIDGE_BINDING,
      newWindow: NEW_WINDOW_BINDING,
      input: INPUT_BINDING,
      rightsEnded: RIGHTS_ENDED_BINDING,
      files: FILES_OF_BATCH,
      spendPress: SPEND_PRESS,
    },
  };
  const script = bridge === null ? 'null' : `(defineBridge) => {\n${readFileSync(bridge.file, 'utf8')}\n}`;
  const pageScript = (name: string) =>
    `((marrovekSetup) => {\n${scriptText(name)}\n})(${JSON.stringify(setup)});`;
  return {
    pageWorld: pageScript('page-world'),
    bridgeWorld: `((marrovekSetup, marrovekBridge) => {\n${scriptText('bridge-world')}\n})(${JSON.stringify(bridgeSetup)}, ${script});`,
    worker: pageScript('worker'),
  };
}
