import { request, subscription } from '../bridge-member.ts';
import type {
  CloudAbandonRequest,
  CloudCleanupRequest,
  CloudConnectRequest,
  CloudConnectResult,
  CloudFolderRequest,
  CloudInitializationResult,
  CloudPublishProgress,
  CloudStartRequest,
} from './cloud-publishing.ts';

/** Projects that are published with the user's account. */
export const cloudPublishingBridge = {
  cloudInitializationGetState: request<CloudFolderRequest, CloudInitializationResult>(
    'cloud-initialization:get-state',
  ),
  cloudInitializationStart: request<CloudStartRequest, CloudInitializationResult>(
    'cloud-initialization:start',
  ),
  /** Gives a publishing up, and deletes its empty project. */
  cloudInitializationCleanup: request<CloudCleanupRequest, CloudInitializationResult>(
    'cloud-initialization:cleanup',
  ),
  onCloudInitializationProgress: subscription<CloudPublishProgress>('cloud-initialization:progress'),
  /** Ties a folder to a project that is on the cloud already. */
  cloudGitConnectProject: request<CloudConnectRequest, CloudConnectResult>('cloud-git:connect-project'),
  cloudGitAbandonConnect: request<CloudAbandonRequest, CloudConnectResult>('cloud-git:abandon-connect'),
};
