import type { MembersOf } from '#shared/bridge-member.ts';
import type { WorkspaceWatchBridge } from '#shared/files/workspace-watch-bridge.ts';
import type { gitBridge } from '#shared/git/git-bridge.ts';

/** What source control asks of the main process. */
export type GitPort = MembersOf<typeof gitBridge> & Pick<WorkspaceWatchBridge, 'watchWorkspace'>;
