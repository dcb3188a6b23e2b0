import type { DesktopRuntime } from '#runtime/port.ts';
import type { Unchecked } from '#shared/bridge-member.ts';
import {
  cloudAccountBridge,
  type CloudApiAnswer,
  type CloudApiCall,
} from '#shared/cloud/cloud-account-bridge.ts';
import { setCloudAddresses } from '#shared/cloud/cloud-address.ts';
import { failureOf } from '#shared/coded-error.ts';
import { usableText } from '#shared/fields.ts';
import { waitAtMost } from '#shared/wait-at-most.ts';
import type { DesktopLocaleService } from '../../localization/desktop-locale-service.ts';
import { answerRequests, tellWindows } from '../../page-bridge.ts';
import type { Platform } from '../../platform/platform.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';
import type { Windows } from '../../windows/windows.ts';
import {
  buildCloudApiBaseCandidates,
  fetchCloudAccessPointDirectory,
  fetchCloudAccessPointSemantics,
  type AccessPoint,
} from './access-points.ts';
import { statusOf, type RequestCloudApi } from './cloud-api.ts';
import { createCloudAuthService, type CloudAuthService } from './cloud-auth-service.ts';
import { loadDesktopCloudConfiguration } from './cloud-configuration.ts';
import {
  normalizeCloudRequestHeaders,
  requireCloudApiPath,
  requireNonEmptyString,
} from './cloud-request-input.ts';

interface CloudAccountSetup {
  readonly runtime: DesktopRuntime;
  readonly ipc: TrustedIpcMain;
  readonly userDataPath: string;
  readonly locale: DesktopLocaleService;
  readonly platform: Pick<Platform, 'externalNavigation'>;
  readonly windows: Pick<Windows, 'createOrRevealWindow' | 'join' | 'quitting'>;
}

/** A service that is silent now must not keep the application from quitting. */
const FLUSH_TIMEOUT_MS = 4_000;

/** Null where no cloud service is configured: then pages know of none, and nobody is asked anything. */
export function startCloudAccount(setup: CloudAccountSetup): CloudAuthService | null {
  const { runtime, ipc, userDataPath, locale, platform, windows } = setup;
  const configuration = loadDesktopCloudConfiguration(runtime.facts);
  const gitOrigin = process.env['DESKTOP_CLOUD_GIT_ORIGIN'] ?? ''; // where it is not the service's
  setCloudAddresses(configuration ? [configuration.apiBase, gitOrigin] : []);
  if (configuration === null) return null;
  const account = createCloudAuthService({
    configuration,
    userDataPath,
    secrets: runtime.secrets,
    t: locale.t,
    openInBrowser: platform.externalNavigation.open,
    revealWindow: windows.createOrRevealWindow,
    onSignInFailed: (failure) => tellWindows(runtime, cloudAccountBridge.onCloudAuthError, failure),
  });

  account.subscribe((state) => {
    tellWindows(runtime, cloudAccountBridge.onCloudAuthStateChanged, state);
    tellWindows(runtime, cloudAccountBridge.onCloudSessionChanged, state.session);
  });
  windows.join({ focused: account.retry });
  windows.quitting.join({
    closeAll: () => waitAtMost(account.flush(), FLUSH_TIMEOUT_MS, 'The cloud is silent.').catch(() => {}),
  });
  runtime.on('ended', account.dispose);
  answerPages(ipc, account);
  return account;
}

function answerPages(ipc: TrustedIpcMain, account: CloudAuthService): void {
  const { acceptApiBase, requestCloudApi } = account;
  const requireBase = (value: unknown) =>
    requireNonEmptyString(acceptApiBase(value), 'Cloud API base URL is required.');
  const readAccessPoint = (given: Readonly<Record<string, unknown>>): AccessPoint => ({
    accessKey: requireNonEmptyString(given['accessKey'], 'Access point key is required.'),
    userEmail: usableText(given['userEmail']),
    apiBases: buildCloudApiBaseCandidates(given['remoteUrl'], given['apiBaseUrl'], acceptApiBase),
  });

  /** Only data crosses to the page with all it says: of a failure that is thrown, the status would be lost. */
  const answerWith =
    (request: RequestCloudApi) =>
    async (_event: unknown, call: Unchecked<CloudApiCall>): Promise<CloudApiAnswer> => {
      try {
        const { method, body } = call;
        const data = await request(requireBase(call.apiBaseUrl), requireCloudApiPath(call.path), {
          method: usableText(method)?.toUpperCase() ?? 'GET',
          headers: normalizeCloudRequestHeaders(call.headers),
          ...(typeof body === 'string' && { body }),
        });
        return { ok: true, data };
      } catch (error) {
        const status = statusOf(error);
        return { ok: false, error: { ...failureOf(error), ...(status !== null && { status }) } };
      }
    };

  answerRequests(ipc, cloudAccountBridge, {
    readCloudConfiguration: () => account.configuration,
    readCloudSession: account.readSession,
    readCloudAuthState: account.readState,
    restoreCloudSession: (_, { apiBaseUrl }) => account.restoreSession(acceptApiBase(apiBaseUrl)),
    startCloudOAuth: (_, { apiBaseUrl, provider }) =>
      account.startOAuth({ apiBase: requireBase(apiBaseUrl), provider }),
    async clearCloudSession() {
      await account.clearSession();
      return { ok: true };
    },
    requestCloudApi: answerWith(requestCloudApi),
    requestCloudSessionApi: answerWith(account.requestSessionApi),
    listCloudAccessPointDirectory: (_, given) => {
      const folder = typeof given.path === 'string' ? given.path.replace(/^\/+/, '') : '';
      return fetchCloudAccessPointDirectory(requestCloudApi, readAccessPoint(given), folder);
    },
    getCloudAccessPointSemantics: (_, given) =>
      fetchCloudAccessPointSemantics(requestCloudApi, readAccessPoint(given)),
  });
}
