import { inquiry, request, subscription } from '../bridge-member.ts';

/** The user's account, and the projects that are published with it. */
export const cloudBridge = {
  readCloudSession: inquiry('cloud-session:read'),
  restoreCloudSession: request('cloud-session:restore'),
  startCloudOAuth: request('cloud-session:start-oauth'),
  clearCloudSession: inquiry('cloud-session:clear'),
  onCloudSessionChanged: subscription('cloud-session:changed'),
  readCloudAuthState: inquiry('cloud-auth:read-state'),
  onCloudAuthStateChanged: subscription('cloud-auth:state'),
  onCloudAuthError: subscription('cloud-auth:error'),

  requestCloudApi: request('cloud:api-request'),
  requestCloudSessionApi: request('cloud:session-api-request'),
  listCloudAccessPointDirectory: request('cloud:access-point-list-directory'),
  getCloudAccessPointSemantics: request('cloud:access-point-semantics'),

  cloudInitializationGetState: request('cloud-initialization:get-state'),
  cloudInitializationStart: request('cloud-initialization:start'),
  cloudInitializationCleanup: request('cloud-initialization:cleanup'),
  onCloudInitializationProgress: subscription('cloud-initialization:progress'),
  cloudGitConnectProject: request('cloud-git:connect-project'),
  cloudGitAbandonConnect: request('cloud-git:abandon-connect'),
};
