/*
 * Builds the service for the user's model connections and puts it within reach of the pages.
 * Changes flow out through tell to the windows; requests come in through the bridge, where
 * answer() parses them, runs the service method and turns a failure into a code. With a cloud
 * account the service comes from withManagedModels, otherwise it runs plain.
 */
import path from 'node:path';
import type { DesktopRuntime } from '#runtime/port.ts';
import { modelConnectionBridge, type ModelConnectionResult } from '#shared/agents/agent-bridge.ts';
import type { ModelConnectionSnapshot } from '#shared/agents/models/model-connections.ts';
import { knownErrorCode } from '#shared/agents/models/connection-error.ts';
import {
  parseRefreshRequest,
  parseSaveRequest,
  parseTarget,
  parseVerifyRequest,
} from '#shared/agents/models/connection-requests.ts';
import type { VerifyModel } from '#shared/agents/models/model-lease.ts';
import { describeError } from '#shared/describe-error.ts';
import type { CloudAuthService } from '../../cloud/account/cloud-auth-service.ts';
import { answerRequests, tellWindows } from '../../page-bridge.ts';
import type { Platform } from '../../platform/platform.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';
import type { Windows } from '../../windows/windows.ts';
import { createModelConnectionService, type ModelConnectionService } from './connection-service.ts';
import { createConnectionStore } from './connection-store.ts';
import { createModelCredentialStore } from './credential-store.ts';
import { discoverModelServers } from './drivers/model-drivers.ts';
import { withManagedModels } from './managed/with-managed-models.ts';

interface ModelConnectionsSetup {
  readonly runtime: DesktopRuntime;
  readonly ipc: TrustedIpcMain;
  readonly userDataPath: string;
  readonly windows: Pick<Windows, 'join' | 'quitting'>;
  readonly verifyModel: VerifyModel;
  readonly platform: Pick<Platform, 'executableDiscovery'>;
  /** Null where there is no cloud. */
  readonly account: CloudAuthService | null;
}

/** The user's own models, on this machine or elsewhere. */
export function startModelConnections(setup: ModelConnectionsSetup): ModelConnectionService {
  const { runtime, ipc, userDataPath, windows, platform, account } = setup;
  const folder = path.join(userDataPath, 'model-connections');
  const tell = (snapshot: ModelConnectionSnapshot) =>
    tellWindows(runtime, modelConnectionBridge.modelConnections.subscribe, snapshot);
  // Takes the listener as a parameter, so withManagedModels can be given both tell and this
  // factory and decide what listens to the user's own service.
  const createOwn = (onChanged: typeof tell) =>
    createModelConnectionService({
      store: createConnectionStore(path.join(folder, 'connections.json')),
      credentials: createModelCredentialStore(path.join(folder, 'credentials'), runtime.secrets),
      verifyModel: setup.verifyModel,
      // A function, so the environment is recalled when it is asked for and not at startup.
      readEnvironment: async () => (await platform.executableDiscovery.recallEnvironment()).environment,
      onChanged,
    });
  // Without an account this is null: nothing is retried on focus or disposed of at the end, and
  // the plain service below takes its place.
  const managed = account && withManagedModels(account, tell, createOwn);
  if (managed) {
    windows.join({ focused: managed.retry });
    runtime.on('ended', managed.dispose);
  }
  const service = managed ?? createOwn(tell);
  windows.quitting.join({ closeAll: service.flush });
  answerRequests(ipc, modelConnectionBridge, {
    modelConnections: {
      read: answer(() => {}, service.read),
      discover: answer(() => {}, discoverModelServers),
      save: answer(parseSaveRequest, service.save),
      remove: answer(parseTarget, service.remove),
      refresh: answer(parseRefreshRequest, service.refresh),
      verify: answer(parseVerifyRequest, service.verify),
    },
  });
  return service;
}

/**
 * Parsing lies inside the try, so a malformed request gets a coded answer like any other failure,
 * and the promise does not reject. The empty parsers of read and discover drop whatever the page
 * sends.
 */
function answer<Asked, Value>(parse: (given: unknown) => Asked, act: (asked: Asked) => Promise<Value>) {
  return async (_event: unknown, given?: unknown): Promise<ModelConnectionResult<Value>> => {
    try {
      return { ok: true, value: await act(parse(given)) };
    } catch (error) {
      const code = knownErrorCode(error);
      // OPERATION_FAILED is the one code whose cause is logged; the page gets the bare code in
      // either case.
      if (code === 'OPERATION_FAILED') console.warn('Model connections have failed:', describeError(error));
      return { ok: false, code };
    }
  };
}
