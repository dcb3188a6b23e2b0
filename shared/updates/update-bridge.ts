/*
 * Binds each update operation to a channel name and its types. Whatever is called, the answer is
 * typed as a whole `UpdateState`, just like the subscription's events, so one handler fits both.
 */
import { inquiry, request, subscription } from '../bridge-member.ts';
import type { UpdateState } from './update-state.ts';

export const updateBridge = {
  getUpdateState: inquiry<UpdateState>('updates:get-state'),
  checkForUpdates: inquiry<UpdateState>('updates:check'),
  downloadUpdate: inquiry<UpdateState>('updates:download'),
  updateNow: inquiry<UpdateState>('updates:update-now'),
  installUpdate: inquiry<UpdateState>('updates:install'),
  setAutomaticallyDownloadUpdates: request<{ readonly enabled: boolean }, UpdateState>(
    'updates:set-automatically-download',
  ),
  onUpdateStateChanged: subscription<UpdateState>('updates:state'),
};
