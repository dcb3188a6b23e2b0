/*
 * Publishes the viewer bridge as `marrovekViewer`, with a version number beside its members.
 */
import { viewerHostBridge, type ViewerHostApiV1 } from '#shared/plug-ins/viewer-host-api.ts';
import { membersOf } from './members/members-of.ts';

defineBridge((kit) => {
  const viewer: ViewerHostApiV1 = { version: 1, ...membersOf(viewerHostBridge, kit) };
  kit.publish('marrovekViewer', viewer);
});
