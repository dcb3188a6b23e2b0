/*
 * Connects dragging and dropping of resources to the main process. `File` objects do not travel;
 * the shapes replace them by the paths that `NativePaths` finds.
 */
import type { ResourceTransferBridge } from '#shared/files/resource-transfer-bridge.ts';
import type { MemberForms } from './member-forms.ts';
import type { NativePaths } from './native-paths.ts';

export function resourceTransferMembers(
  { request, inquiry, subscription }: MemberForms,
  paths: NativePaths,
): ResourceTransferBridge {
  return {
    // It takes a native module that no platform has yet; the page drags within the window instead.
    resourceDragSessionSupported: false,
    // One file in, one path out; a file made in the page gives empty text rather than an error.
    getPathForFile: (file) => paths.of([file])[0] ?? '',
    resolveResourceReferences: request('resource-transfer:resolve'),
    startResourceDrag: request('resource-transfer:start-drag'),
    startProjectRootDrag: request('resource-transfer:start-project-drag', ({ path }) => ({ path })),
    previewResourceDrag: inquiry('resource-transfer:preview-drag'),
    claimResourceDrop: request('resource-transfer:claim-drop', ({ intent, targetResource, files }) => ({
      intent,
      targetResource,
      paths: paths.of(files),
    })),
    inspectResourceDrop: request('resource-transfer:inspect-drop', (drop) => {
      const files = Array.isArray(drop.files) ? drop.files : [];
      const found = paths.found(files);
      // All or nothing: `found` leaves out files without a path, so a shorter list means that one
      // is missing. Two files of which one was pasted give 1 < 2 and are refused, as is an empty
      // drop.
      if (found.length === 0 || found.length < files.length) {
        throw new Error('One or more dropped resources could not be resolved.');
      }
      return { paths: found };
    }),
    onResourceDragState: subscription('resource-transfer:state'),
  };
}
