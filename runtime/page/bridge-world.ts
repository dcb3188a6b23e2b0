import type { BridgeSetup } from '../page-setup.ts';
import type { BridgeKit } from '../port.ts';
import { RUNTIME_CHANNELS } from '../socket-messages.ts';
import { holdClaimedKeys } from './parts/claimed-keys.ts';
import { openDocumentSocket } from './parts/document-socket.ts';
import {
  endRightsOfFrames,
  hideHandovers,
  spendPress,
  takeKeyboardWhenPressed,
} from './parts/frame-rights.ts';
import { learnNativePaths } from './parts/native-paths.ts';
import { nameCommandsInLatin } from './parts/latin-keys.ts';
import { reportInput } from './parts/report-input.ts';
import { giveOthersTheirTurn } from './parts/turns-between-keys.ts';
import { joinWorlds, meetPageWorld } from './parts/worlds.ts';

type BridgeScript = (defineBridge: (build: (kit: BridgeKit) => void) => void) => void;
declare const marrovekSetup: BridgeSetup;
declare const marrovekBridge: BridgeScript | null;

// Runs in every frame, after the page world's script and before any script of the page, which cannot reach it.
const { names } = marrovekSetup;
const page = joinWorlds(meetPageWorld(), 'bridge', (name, value) => {
  // Frames show what others have made: like the browser itself, they open nothing that no user has asked for.
  const isAsked = () => window === parent || spendPress();
  if (name === 'new-window' && isAsked()) tellBrowser(names.newWindow, String(value));
});
hideHandovers();
Object.defineProperty(window, names.spendPress, { value: spendPress });
reportInput(() => tellBrowser(names.input, ''));
giveOthersTheirTurn();
if (window === parent) endRightsOfFrames(() => tellBrowser(names.rightsEnded, ''));
else takeKeyboardWhenPressed();
if (marrovekBridge !== null && location.protocol === 'http:' && depthOf(window) === marrovekSetup.depth) {
  startBridge(marrovekBridge);
}

function startBridge(script: BridgeScript): void {
  const ticket = crypto.randomUUID();
  tellBrowser(names.ticket, ticket);
  const socket = openDocumentSocket(ticket);
  const pathOf = learnNativePaths(socket, (filesOf) =>
    Object.defineProperty(window, names.files, { value: filesOf }),
  );
  nameCommandsInLatin();
  holdClaimedKeys(socket);
  // The browser asks before it closes the page; the runtime answers, and has everything saved first.
  addEventListener('beforeunload', (event) => event.preventDefault());

  const kit: BridgeKit = Object.freeze({
    arguments: marrovekSetup.arguments,
    ...socket,
    publish: page.give,
    pathOf,
  });
  try {
    script((build) => build(kit));
  } catch (error) {
    const { message, stack = '' } = error instanceof Error ? error : new Error(String(error));
    socket.send(RUNTIME_CHANNELS.bridgeFailed, { message, stack });
  }
}

function tellBrowser(binding: string, text: string): void {
  (Reflect.get(window, binding) as (text: string) => void)(text);
}

function depthOf(frame: Window): number {
  return frame === frame.parent ? 0 : depthOf(frame.parent) + 1;
}
