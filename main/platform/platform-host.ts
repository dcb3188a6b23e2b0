import type { DesktopRuntime } from '#runtime/port.ts';
import type { PlatformCapabilities } from '#shared/desktop/platform-capabilities.ts';
import {
  createDesktopTargetFromProcess,
  type DesktopPlatform,
  type DesktopTarget,
} from '#shared/desktop/platform-contract.ts';
import { createWindowChrome, type WindowChrome } from '../window-chrome.ts';
import type { OfficeDocumentConverter } from '../workspace-files/office-conversions.ts';
import { createCompanionAppPort, type CompanionAppPort } from './companion-apps.ts';
import { createExecutableDiscoveryPort, type ExecutableDiscoveryPort } from './executable-discovery.ts';
import { convertMacosOfficeDocumentToDocx } from './macos-office-conversion.ts';

/** Where the application meets the differences between the systems that it runs on. */
export interface DesktopPlatformHost {
  readonly target: DesktopTarget;
  readonly windowChrome: WindowChrome;
  /** Absent where no system tool reads old documents. */
  readonly convertOfficeDocument?: OfficeDocumentConverter;
  readonly executableDiscovery: ExecutableDiscoveryPort;
  readonly companionApps: CompanionAppPort;
  readonly capabilities: PlatformCapabilities;
}

interface PlatformAdapter {
  readonly primaryModifier: PlatformCapabilities['primaryModifier'];
  readonly installMode: PlatformCapabilities['updater']['installMode'];
  readonly documents?: {
    readonly supportedInputs: readonly string[];
    readonly convertOfficeDocumentToDocx: OfficeDocumentConverter;
  };
}

const ADAPTERS: Readonly<Record<DesktopPlatform, PlatformAdapter>> = {
  macos: {
    primaryModifier: 'meta',
    installMode: 'squirrel',
    documents: {
      supportedInputs: ['.doc', '.rtf'],
      convertOfficeDocumentToDocx: convertMacosOfficeDocumentToDocx,
    },
  },
  windows: {
    primaryModifier: 'control',
    installMode: 'nsis',
  },
  linux: { primaryModifier: 'control', installMode: 'appimage' },
};

export function createDesktopPlatformHost(
  runtime: Pick<DesktopRuntime, 'extras'>,
  { platform, arch }: { readonly platform: string; readonly arch: string } = process,
): DesktopPlatformHost {
  const target = createDesktopTargetFromProcess({ platform, arch });
  const { primaryModifier, installMode, documents } = ADAPTERS[target.platform];
  // Nothing here asks the keyring: every window reads this at its start, and the question may be a dialog.
  const capabilities = Object.freeze<PlatformCapabilities>({
    schemaVersion: 1,
    platform: target.platform,
    arch: target.arch,
    primaryModifier,
    windowChrome: { mode: runtime.extras.titleBar ? 'overlay' : 'native' },
    documentConversion: { supportedInputs: documents?.supportedInputs ?? [] },
    updater: { supported: runtime.extras.updater !== undefined, installMode },
  });
  return Object.freeze({
    target,
    windowChrome: createWindowChrome(runtime.extras),
    ...(documents && { convertOfficeDocument: documents.convertOfficeDocumentToDocx }),
    executableDiscovery: createExecutableDiscoveryPort({ nodePlatform: platform }),
    companionApps: createCompanionAppPort({ nodePlatform: platform }),
    capabilities,
  });
}
