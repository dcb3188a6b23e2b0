/*
 * Joins the preview controllers of several folders into one that looks the same from outside. A
 * request for a resource is first resolved to the port of its folder and the path within it, then
 * handed to that port's controller. Runtime events go the other way: one listener is subscribed to
 * all controllers at once.
 */
import type { AppPreviewController } from '#ui/core/app-preview.ts';
import type { DataPort } from '#ui/core/data-port.ts';

type FindEntry = (resource: string, refusal: string) => { readonly port: DataPort; readonly path: string };

/** One controller for the apps of all folders of the window. Null when a folder has none. */
export function composeWorkbenchAppPreviewController(
  ports: ReadonlyMap<string, DataPort>,
  findEntry: FindEntry,
): AppPreviewController | null {
  const controllers = [...ports.values()].flatMap(({ appPreview }) => appPreview ?? []);
  // One folder without previews is enough for null: 2 ports with 1 controller give 1 < 2. An empty
  // map passes and yields a controller.
  if (controllers.length < ports.size) return null;
  const find = (resource: string) => {
    const { port, path } = findEntry(resource, 'A Workspace Folder root cannot be previewed as an App.');
    return { apps: port.appPreview!, path };
  };
  const forward =
    <Result>(run: (apps: AppPreviewController, path: string) => Promise<Result>) =>
    async (resource: string): Promise<Result> => {
      // Inside the async function, so a lookup that throws becomes a rejected promise.
      const { apps, path } = find(resource);
      return run(apps, path);
    };
  return Object.freeze({
    detect: forward((apps, path) => apps.detect!(path)),
    async configure(request) {
      const { apps, path } = find(request.path);
      // The path comes last to replace the one in the request, which still names the resource of
      // the window.
      return apps.configure!({ ...request, path });
    },
    start: forward((apps, path) => apps.start(path)),
    restart: forward((apps, path) => apps.restart!(path)),
    stop: forward((apps, path) => apps.stop!(path)),
    getLogs: forward((apps, path) => apps.getLogs!(path)),
    openExternal: forward((apps, path) => apps.openExternal!(path)),
    subscribeRuntime(listener) {
      const subscriptions = controllers.map((apps) => apps.subscribeRuntime!(listener));
      return () => subscriptions.forEach((unsubscribe) => unsubscribe());
    },
  } satisfies AppPreviewController);
}
