/*
 * Answers the requests of pages about viewer packs and joins the registry, the installer and the
 * views that do the work. Installing, disabling and uninstalling change the store first and then
 * go through publishChange, which ends the views of the pack and sends the windows a fresh
 * snapshot. An activation hands the views a callback that authorizes the folder, looks up the
 * document and checks the page's choice of pack against the current snapshot. The values in a
 * request come from the page, so ids and paths are turned into text or compared strictly before
 * use.
 */
import { getDefaultViewer } from '#local-api/files/file-format-policy.ts';
import { createViewerPackInstaller } from '#local-api/plug-ins/pack-installer.ts';
import { createViewerPackRegistryService } from '#local-api/plug-ins/pack-registry.ts';
import { createViewerPackStore } from '#local-api/plug-ins/pack-store.ts';
import { listTrustedSigners } from '#local-api/plug-ins/trusted-signers.ts';
import { statWorkspaceFile } from '#local-api/workspace/workspace-reads.ts';
import type { AppWindow, DesktopRuntime } from '#runtime/port.ts';
import { codedError } from '#shared/coded-error.ts';
import type { ViewerPackContribution } from '#shared/plug-ins/viewer-pack-records.ts';
import { listEndings, resolveViewerRoute } from '#shared/plug-ins/viewer-pack-route.ts';
import { viewerPackBridge } from '#shared/plug-ins/viewer-pack-bridge.ts';
import type { DesktopLocaleService } from '../localization/desktop-locale-service.ts';
import { answerRequests, tellWindows } from '../page-bridge.ts';
import type { Projects } from '../projects/projects.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';
import type { Windows } from '../windows/windows.ts';
import { startPackViews } from './pack-views.ts';

interface PlugInsSetup {
  readonly runtime: DesktopRuntime;
  readonly ipc: TrustedIpcMain;
  readonly userDataPath: string;
  /** That of the application, which packs name a range of. */
  readonly version: string;
  readonly locale: Pick<DesktopLocaleService, 't'>;
  readonly windows: Windows;
  readonly projects: Pick<Projects, 'authorizeWorkspaceRoot' | 'sessions'>;
}

/** Viewer packs: signed plug-ins that show documents which no built-in viewer can. */
export function startPlugIns(setup: PlugInsSetup): void {
  const { runtime, ipc, userDataPath, version, locale, windows, projects } = setup;
  // The registry and the installer get the same object, so both work with one store, one
  // application version and one list of signers, which is read once at the start.
  const host = {
    store: createViewerPackStore(userDataPath),
    hostVersion: version,
    trustedSigners: listTrustedSigners(runtime.facts.packaged),
  };
  const registry = createViewerPackRegistryService(host);
  const installer = createViewerPackInstaller(host);
  const views = startPackViews({
    runtime,
    windows,
    projects,
    readPackageFile: registry.readPackageFile,
  });

  /** After a change of a pack. Its views end, as their files go. */
  async function publishChange(pluginId: string): Promise<void> {
    // Read after the change, so it already shows the new state. The views end before the windows
    // are told, so a page that reacts to the message does not meet a view of the old files.
    const snapshot = await registry.getContributionSnapshot();
    views.destroyForPlugin(pluginId);
    tellWindows(runtime, viewerPackBridge.viewerPacks.onSnapshotChanged, snapshot);
  }

  async function pickPack(
    owner: AppWindow | null,
  ): Promise<readonly [archive: string, signature: string] | null> {
    const filter = { name: locale.t('native.viewerPack.install.filter'), extensions: ['marroplugin', 'sig'] };
    const title = locale.t('native.viewerPack.install.title');
    const picked = await runtime.dialogs.pick({ kind: 'file', several: true, title, filter }, owner);
    // Nothing picked means that the dialog was cancelled, which the caller answers as a normal
    // outcome and not as an error.
    if (picked.length === 0) return null;
    const archive = picked.find((file) => /\.marroplugin$/i.test(file));
    const signature = picked.find((file) => /\.sig$/i.test(file));
    // The count matters as well as the two finds: one archive with two signatures gives a hit for
    // both, but three files, and is refused rather than guessed at.
    if (archive && signature && picked.length === 2) return [archive, signature];
    const message = 'Select exactly one .marroplugin file and its .sig envelope.';
    throw codedError('VIEWER_PACK_SELECTION', message);
  }

  async function confirmsUninstall(owner: AppWindow | null): Promise<boolean> {
    // The order of the buttons carries the meaning: 0 confirms and 1 cancels. Both the default and
    // the cancel answer are 1, so only a deliberate choice of the first button removes the pack.
    const box = {
      kind: 'warning',
      buttons: [
        locale.t('native.viewerPack.uninstall.confirm'),
        locale.t('native.viewerPack.uninstall.cancel'),
      ],
      default: 1,
      cancel: 1,
      title: locale.t('native.viewerPack.uninstall.title'),
      message: locale.t('native.viewerPack.uninstall.message'),
      detail: locale.t('native.viewerPack.uninstall.detail'),
    } as const;
    return (await runtime.dialogs.ask(box, owner)) === 0;
  }

  /** The page has chosen the pack, but may have been mistaken: a built-in viewer comes before any pack. */
  async function findPack(
    pluginId: unknown,
    { name, mimeType }: { readonly name: string; readonly mimeType: string },
  ): Promise<ViewerPackContribution> {
    // Works the route out again here from the document's name, MIME type and the snapshot of this
    // moment, so a pack that was disabled since the page chose it no longer matches.
    const route = resolveViewerRoute({
      coreViewerId: getDefaultViewer(name),
      extensions: listEndings(name),
      mimeTypes: [mimeType],
      snapshot: await registry.getContributionSnapshot(),
      sourceKind: 'local',
      preferredPluginId: String(pluginId),
    });
    if (route.kind === 'core') throw new Error(`The built-in ${route.viewerId} viewer owns this file type.`);
    // Compares with the raw value, not with the text used above. A list holding one id turns into
    // the same text as the id itself, yet fails here.
    if (route.kind === 'plugin' && route.pluginId === pluginId) return route.contribution;
    throw new Error('Selected Viewer Pack is not an enabled match for this local document.');
  }

  answerRequests(ipc, viewerPackBridge, {
    viewerPacks: {
      getSnapshot: registry.getContributionSnapshot,
      async installLocal({ page }) {
        const picked = await pickPack(runtime.windowOf(page));
        if (picked === null) return { canceled: true };
        // A failed install leaves through the error, so the windows hear only of a pack that is in
        // place.
        const installed = await installer.installFromFiles(...picked);
        await publishChange(installed.pluginId);
        return { canceled: false, ...installed };
      },
      async disable(_event, { pluginId }) {
        const outcome = await installer.disable(String(pluginId));
        await publishChange(String(pluginId));
        return outcome;
      },
      async uninstall({ page }, { pluginId }) {
        // Returns before anything has changed, so no view ends and no snapshot is sent.
        if (!(await confirmsUninstall(runtime.windowOf(page)))) return { ok: false, canceled: true };
        // The result or the error of the uninstall is held back until the block below is done, so
        // the page gets its reply after the windows have been told.
        try {
          return await installer.uninstall(String(pluginId));
        } finally {
          await publishChange(String(pluginId)); // it may be gone although some of its files are not
        }
      },
      // The three fields are taken out of the request, so the views receive the folder and path
      // only through the result of the callback, after the checks.
      activate: (event, { pluginId, rootPath, relativePath, ...session }) =>
        views.activate(event.page, session, async () => {
          const root = await projects.authorizeWorkspaceRoot(event, rootPath);
          const document = await statWorkspaceFile(root, String(relativePath));
          const contribution = await findPack(pluginId, document);
          // Comes last because each wait above gives the frame time to go away; checked earlier,
          // it could let a view open for a page that no longer exists.
          if (event.frame.gone) throw new Error('The page that asked for the viewer is gone.');
          // Passes on the authorized root and the path from the lookup instead of the values the
          // page sent.
          return { contribution, rootPath: root, relativePath: document.path };
        }),
      setBounds: ({ page }, request) => views.setBounds(page, request),
      reloadSession: ({ page }, request) => views.reload(page, request),
      destroySession: ({ page }, request) => views.destroy(page, request),
    },
  });
}
