/*
 * Gathers, once at the start, everything that differs between macOS, Windows and Linux. The
 * process's platform and architecture become a target, and the target picks a row from the table
 * of adapters. That row, the window chrome and a look for a keyring make one frozen description
 * for the pages, while the host itself also carries the converter and the ports for finding
 * programs.
 */
import { existsSync } from 'node:fs';
import type { DesktopRuntime } from '#runtime/port.ts';
import type { PlatformCapabilities } from '#shared/desktop/platform-capabilities.ts';
import {
  createDesktopTargetFromProcess,
  type DesktopPlatform,
  type DesktopTarget,
} from '#shared/desktop/platform-contract.ts';
import { createWindowChrome, type WindowChrome } from './window-chrome.ts';
import { createCompanionAppPort, type CompanionAppPort } from '#local-api/programs/companion-apps.ts';
import {
  createExecutableDiscoveryPort,
  type ExecutableDiscoveryPort,
} from '#local-api/programs/executable-discovery.ts';
import { convertMacosOfficeDocumentToDocx, type OfficeDocumentConverter } from './macos-office-conversion.ts';

/** Where the application meets the differences between the systems that it runs on. */
export interface DesktopPlatformHost {
  readonly target: DesktopTarget;
  readonly windowChrome: WindowChrome;
  readonly documents: OfficeDocuments;
  readonly executableDiscovery: ExecutableDiscoveryPort;
  readonly companionApps: CompanionAppPort;
  /** What pages are told; the same at each call. */
  getCapabilities(): PlatformCapabilities;
}

interface OfficeDocuments {
  /** Extensions such as ".doc". */
  readonly supportedInputs: readonly string[];
  readonly convertOfficeDocumentToDocx: OfficeDocumentConverter;
}

/**
 * Holds what is fixed for a system. Whatever depends on the machine or the build is worked out
 * when the host is created.
 */
interface PlatformAdapter {
  readonly primaryModifier: PlatformCapabilities['primaryModifier'];
  readonly installMode: PlatformCapabilities['updater']['installMode'];
  readonly documents: OfficeDocuments;
}

/**
 * Tells the desktop which program to start as its keyring. Every window reads the capabilities at its start, and the
 * keyring itself could answer with a dialog.
 */
const LINUX_KEYRING = '/usr/share/dbus-1/services/org.freedesktop.secrets.service';

/** No tool of the system reads old documents. */
const NO_DOCUMENTS: OfficeDocuments = {
  supportedInputs: [],
  convertOfficeDocumentToDocx: unsupportedOfficeDocumentConverter,
};

/**
 * The Record type demands a row for each platform, so adding a platform fails to compile until its
 * row exists.
 */
const ADAPTERS: Readonly<Record<DesktopPlatform, PlatformAdapter>> = {
  macos: {
    primaryModifier: 'meta',
    installMode: 'squirrel',
    documents: {
      supportedInputs: ['.doc', '.rtf'],
      convertOfficeDocumentToDocx: convertMacosOfficeDocumentToDocx,
    },
  },
  windows: { primaryModifier: 'control', installMode: 'nsis', documents: NO_DOCUMENTS },
  linux: { primaryModifier: 'control', installMode: 'appimage', documents: NO_DOCUMENTS },
};

/**
 * Platform and architecture come from the running process unless a caller passes others. The ports
 * below receive the platform under Node's name, such as "darwin", while the table uses the
 * target's own name, "macos".
 */
export function createDesktopPlatformHost(
  runtime: Pick<DesktopRuntime, 'extras' | 'facts' | 'secrets'>,
  { platform, arch }: { readonly platform: string; readonly arch: string } = process,
): DesktopPlatformHost {
  const target = createDesktopTargetFromProcess({ platform, arch });
  const { primaryModifier, installMode, documents } = ADAPTERS[target.platform];
  const windowChrome = createWindowChrome(runtime.extras);
  // Only Linux is examined; the other systems count as having a keyring. On a Linux desktop
  // without the service file, storage is reported as unavailable with a null backend, and the
  // runtime is not asked for one.
  const hasKeyring = target.platform !== 'linux' || existsSync(LINUX_KEYRING);
  const capabilities = Object.freeze<PlatformCapabilities>({
    schemaVersion: 1,
    platform: target.platform,
    arch: target.arch,
    primaryModifier,
    windowChrome: { mode: windowChrome.mode },
    credentialStorage: {
      available: hasKeyring,
      locked: false,
      strength: hasKeyring ? 'os-backed' : 'unavailable',
      backend: hasKeyring ? runtime.secrets.backend() : null,
    },
    documentConversion: { supportedInputs: documents.supportedInputs },
    updater: { supported: runtime.facts.packaged && target.platform === 'linux', installMode },
  });
  return Object.freeze({
    target,
    windowChrome,
    documents,
    executableDiscovery: createExecutableDiscoveryPort({ nodePlatform: platform }),
    companionApps: createCompanionAppPort({ nodePlatform: platform }),
    // The look for the keyring is not repeated, so one installed later shows up only after the
    // next start.
    getCapabilities: () => capabilities,
  });
}

/**
 * Being async, it answers with a rejected promise, as a real converter would on failure. As a
 * function declaration it is hoisted, so the table above can already refer to it.
 */
async function unsupportedOfficeDocumentConverter(): Promise<never> {
  throw new Error('Desktop Office conversion is unavailable on this platform.');
}
