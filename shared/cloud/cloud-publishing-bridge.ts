import { request, subscription } from '../bridge-member.ts';

/** Projects that are published with the user's account. */
export const cloudPublishingBridge = {
  cloudInitializationGetState: request('cloud-initialization:get-state'),
  cloudInitializationStart: request('cloud-initialization:start'),
  cloudInitializationCleanup: request('cloud-initialization:cleanup'),
  onCloudInitializationProgress: subscription('cloud-initialization:progress'),
  cloudGitConnectProject: request('cloud-git:connect-project'),
  cloudGitAbandonConnect: request('cloud-git:abandon-connect'),
};
