/*
 * Wires usage data into the app: it builds the service from the facts of this build and computer,
 * feeds it with window focus, and answers the pages' requests. Changes of state flow back to the
 * windows through the bridge. Errors in noting activity end here as warnings, while those in a
 * user's own choice go back to the page that made it.
 */
import os from 'node:os';
import path from 'node:path';
import type { DesktopRuntime } from '#runtime/port.ts';
import { describeError } from '#shared/describe-error.ts';
import type { DesktopBuildInfo } from '#shared/desktop/desktop-build-identity.ts';
import { telemetryBridge } from '#shared/telemetry/telemetry-bridge.ts';
import { getDesktopTelemetryDisclosure } from '#shared/telemetry/telemetry-contract.ts';
import { answerRequests, tellWindows } from '../page-bridge.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';
import type { Windows } from '../windows/windows.ts';
import { normalizeDesktopOsMajor } from './telemetry-event.ts';
import { createTelemetryHttpTransport } from './telemetry-http-transport.ts';
import { createDesktopTelemetryService } from './telemetry-service.ts';
import { createTelemetryStores } from './telemetry-stores.ts';

interface TelemetrySetup {
  readonly runtime: DesktopRuntime;
  readonly ipc: TrustedIpcMain;
  readonly buildInfo: DesktopBuildInfo;
  readonly userDataPath: string;
  readonly windows: Pick<Windows, 'join'>;
  /** The server that takes usage data; null for a release without one: then pages know of none. */
  readonly address: string | null;
}

/** Counts installations whose users have allowed it. Reads nothing before a page asks or a window is used. */
export function startTelemetry(setup: TelemetrySetup): void {
  const { runtime, ipc, buildInfo, userDataPath, windows, address } = setup;
  // Leaves before anything is registered, so there is neither a focus listener nor an answer for
  // pages.
  if (address === null) return;
  const service = createDesktopTelemetryService({
    buildInfo,
    isPackaged: runtime.facts.packaged,
    system: {
      platform: process.platform,
      architecture: process.arch,
      osMajor: normalizeDesktopOsMajor(os.release()),
    },
    stores: createTelemetryStores(path.join(userDataPath, 'desktop-telemetry')),
    send: createTelemetryHttpTransport(address),
    onChange: (state) => tellWindows(runtime, telemetryBridge.onTelemetryStateChanged, state),
  });

  async function noteActivity(): Promise<void> {
    // The focus listener drops the promise, so a failure not caught here would be an unhandled
    // rejection. It also keeps a choice that was stored from being reported as failed because an
    // event could not be made.
    await service.noteForegroundActivity().catch((error: unknown) => {
      console.warn('Unable to record bounded desktop activity telemetry.', describeError(error));
    });
  }

  // Called on every focus; the service itself sees to it that a day is counted once.
  windows.join({ focused: () => void noteActivity() });
  answerRequests(ipc, telemetryBridge, {
    getTelemetryState: service.getSnapshot,
    getTelemetryDisclosure: getDesktopTelemetryDisclosure,
    async setTelemetryLevel(_, { level }) {
      await service.setLevel(level);
      // After a yes the first events are made at once instead of at the next focus. After a no
      // this does nothing, as telemetry is then disabled.
      await noteActivity();
      // Asked for anew, because the events just made have changed the queue count since setLevel()
      // answered.
      return service.getSnapshot();
    },
    resetTelemetryIdentity: service.resetIdentity,
  });
}
