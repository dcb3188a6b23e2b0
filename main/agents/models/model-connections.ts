import path from 'node:path';
import type { DesktopRuntime } from '#runtime/port.ts';
import { modelConnectionBridge, type ModelConnectionResult } from '#shared/agents/agent-bridge.ts';
import { knownErrorCode } from '#shared/agents/models/connection-error.ts';
import {
  parseRefreshRequest,
  parseSaveRequest,
  parseTarget,
  parseVerifyRequest,
} from '#shared/agents/models/connection-requests.ts';
import type { VerifyModel } from '#shared/agents/models/model-lease.ts';
import { describeError } from '#shared/describe-error.ts';
import { answerRequests, tellWindows } from '../../page-bridge.ts';
import type { Platform } from '../../platform/platform.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';
import type { Windows } from '../../windows/windows.ts';
import { createModelConnectionService, type ModelConnectionService } from './connection-service.ts';
import { createConnectionStore } from './connection-store.ts';
import { createModelCredentialStore } from './credential-store.ts';
import { discoverModelServers } from './drivers/model-drivers.ts';

interface ModelConnectionsSetup {
  readonly runtime: DesktopRuntime;
  readonly ipc: TrustedIpcMain;
  readonly userDataPath: string;
  readonly windows: Pick<Windows, 'quitting'>;
  readonly verifyModel: VerifyModel;
  readonly platform: Pick<Platform, 'executableDiscovery'>;
}

/** The user's own models, on this machine or elsewhere. */
export function startModelConnections(setup: ModelConnectionsSetup): ModelConnectionService {
  const { runtime, ipc, userDataPath, windows, platform } = setup;
  const folder = path.join(userDataPath, 'model-connections');
  const service = createModelConnectionService({
    store: createConnectionStore(path.join(folder, 'connections.json')),
    credentials: createModelCredentialStore(path.join(folder, 'credentials'), runtime.secrets),
    verifyModel: setup.verifyModel,
    readEnvironment: async () => (await platform.executableDiscovery.recallEnvironment()).environment,
    onChanged: (snapshot) => tellWindows(runtime, modelConnectionBridge.modelConnections.subscribe, snapshot),
  });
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

function answer<Asked, Value>(parse: (given: unknown) => Asked, act: (asked: Asked) => Promise<Value>) {
  return async (_event: unknown, given?: unknown): Promise<ModelConnectionResult<Value>> => {
    try {
      return { ok: true, value: await act(parse(given)) };
    } catch (error) {
      const code = knownErrorCode(error);
      if (code === 'OPERATION_FAILED') console.warn('Model connections have failed:', describeError(error));
      return { ok: false, code };
    }
  };
}
