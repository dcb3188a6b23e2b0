/*
 * Joins the app previews of several folders into one controller. A call takes a resource of the
 * window, looks up the port and path behind it, and runs the matching operation of that port with
 * its own path. Runtime states travel the other way: their path is turned into a window name
 * before the listener gets them.
 */
import type { AppPreviewController } from '#ui/core/app-preview.ts';
import type { DataPort } from '#ui/core/data-port.ts';

type FindEntry = (resource: string, refusal: string) => { readonly port: DataPort; readonly path: string };
/** What the window calls a file of the folder. */
type NameEntry = (folderId: string, path: string) => string;

/** One controller for the apps of all folders of the window. Null when a folder has none. */
export function composeWorkbenchAppPreviewController(
  ports: ReadonlyMap<string, DataPort>,
  findEntry: FindEntry,
  nameEntry: NameEntry,
): AppPreviewController | null {
  const controllers = [...ports].flatMap(([id, { appPreview }]) =>
    appPreview ? [[id, appPreview] as const] : [],
  );
  // One folder without a preview makes the whole result null, so past this line the `appPreview!`
  // in `find` holds. With no folders, 0 < 0 is false and a controller is still returned.
  if (controllers.length < ports.size) return null;
  const find = (resource: string) => {
    const { port, path } = findEntry(resource, 'A Workspace Folder root cannot be previewed as an App.');
    return { apps: port.appPreview!, path };
  };
  const forward =
    <Result>(
      choose: (apps: AppPreviewController) => ((path: string) => Promise<Result>) | undefined,
      refusal = '',
    ) =>
    async (resource: string): Promise<Result> => {
      const { apps, path } = find(resource);
      // The function is taken off its controller and called bare, so it must not rely on `this`.
      const run = choose(apps);
      if (!run) throw new Error(refusal);
      return run(path);
    };
  return Object.freeze({
    detect: forward((apps) => apps.detect, 'App detection is unavailable for this provider.'),
    async configure(request) {
      const { apps, path } = find(request.path);
      if (!apps.configure) throw new Error('App configuration is unavailable for this provider.');
      return apps.configure({ ...request, path });
    },
    start: forward((apps) => apps.start),
    restart: forward((apps) => apps.restart, 'App restart is unavailable for this provider.'),
    stop: forward((apps) => apps.stop, 'App stop is unavailable for this provider.'),
    getLogs: forward((apps) => apps.getLogs, 'App logs are unavailable for this provider.'),
    openExternal: forward((apps) => apps.openExternal, 'External App open is unavailable for this provider.'),
    subscribeRuntime(listener) {
      const subscriptions = controllers.map(([id, apps]) =>
        apps.subscribeRuntime?.((state) => listener({ ...state, path: nameEntry(id, state.path) })),
      );
      // A provider without `subscribeRuntime` leaves undefined in the list, hence the optional
      // call.
      return () => subscriptions.forEach((unsubscribe) => unsubscribe?.());
    },
  } satisfies AppPreviewController);
}
