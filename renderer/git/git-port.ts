import type { MembersOf } from '#shared/bridge-member.ts';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import type { WorkspaceWatchBridge } from '#shared/files/workspace-watch-bridge.ts';
import type { gitBridge } from '#shared/git/git-bridge.ts';

/** What source control asks of the main process. */
export type GitPort = MembersOf<typeof gitBridge> & Pick<WorkspaceWatchBridge, 'watchWorkspace'>;

/** Null where the main process has no source control: it answers the whole family, or nothing of it. */
export function findGitPort(desktop: DesktopBridge): GitPort | null {
  return desktop.getGitStatus ? (desktop as GitPort) : null;
}
