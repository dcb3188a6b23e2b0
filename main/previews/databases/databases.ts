/*
 * Connects the database previews to the requests of the pages and to the ends of windows, projects
 * and the application. A request runs inside answer, which hands the service the id of the page as
 * owner and an authorize function bound to that page. The service keeps the sessions and calls
 * back here for a host process and its memory use. Whatever the service throws reaches the page as
 * a public failure, not as a rejected call.
 */
import path from 'node:path';
import type { AppWindow, DesktopRuntime, RequestEvent } from '#runtime/port.ts';
import { publicDatabaseFailure } from '#shared/previews/databases/database-contract.ts';
import type { DatabaseAnswer } from '#shared/previews/databases/database-records.ts';
import { databasePreviewBridge } from '#shared/previews/preview-bridge.ts';
import { answerRequests } from '../../page-bridge.ts';
import type { Projects } from '../../projects/projects.ts';
import type { AuthorizeWorkspaceRoot } from '../../projects/sessions/sender-workspace-authorization.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';
import type { Windows } from '../../windows/windows.ts';
import { createDatabasePreviewService, type DatabasePreviewService } from './database-preview-service.ts';

interface DatabasesSetup {
  readonly runtime: DesktopRuntime;
  readonly ipc: TrustedIpcMain;
  readonly windows: Pick<Windows, 'join' | 'quitting'>;
  readonly projects: Pick<Projects, 'authorizeWorkspaceRoot' | 'sessions'>;
}

/** Reads databases for the windows, each in a process of its own. */
export function startDatabases({ runtime, ipc, windows, projects }: DatabasesSetup): void {
  const { SystemRoot } = process.env; // Windows starts nothing without it
  const service = createDatabasePreviewService({
    spawnHost: () =>
      runtime.startHost({
        module: path.join(runtime.facts.folders.application, 'out/utility/database.js'),
        arguments: [],
        name: 'Database Preview',
        heapMegabytes: 128,
        environment: SystemRoot === undefined ? {} : { SystemRoot },
      }),
    // A process that usage() does not list counts as 0 bytes, so a missing figure does not end its
    // session.
    getMemoryBytes: ({ pid }) => runtime.usage().find((usage) => usage.pid === pid)?.residentBytes ?? 0,
  });
  registerDatabasePreviewIpc(ipc, service, projects.authorizeWorkspaceRoot);

  const closeOwner = ({ page }: AppWindow) => {
    // Nobody waits for this, so a failure is logged here. It comes when the exit of a host can't
    // be confirmed; the other sessions of the page have been told to close all the same.
    service.closeOwner(page.id).catch((error: unknown) => console.error('A database stays open:', error));
  };
  // Both events may come for one page. The second finds no session left or joins the stop that is
  // already under way.
  windows.join({ documentGone: closeOwner, pageDestroyed: closeOwner });
  // closeRoot compares paths with ===, and an authorized entry holds the canonical root, so
  // another spelling of the same folder would close nothing.
  projects.sessions.join({ name: 'database', endTasks: service.closeRoot });
  windows.quitting.join({ closeAll: service.closeAll });
}

function registerDatabasePreviewIpc(
  ipc: TrustedIpcMain,
  service: DatabasePreviewService,
  authorizeWorkspaceRoot: AuthorizeWorkspaceRoot,
): void {
  /** For the page that has asked, as long as it is there. */
  const authorize = (event: RequestEvent, rootPath: unknown) => async () => {
    const root = await authorizeWorkspaceRoot(event, rootPath);
    // Looked at after the await, since the page can leave while the root is checked. The service
    // calls this function again once the host has answered, so a page that left during a read gets
    // no rows and its session is closed.
    if (event.frame.gone) throw new Error('The page that asked for the database is gone.');
    return root;
  };
  answerRequests(ipc, databasePreviewBridge, {
    openDatabasePreview: (event, request) =>
      answer(() => service.open(event.page.id, request, authorize(event, request.rootPath))),
    readDatabasePreviewPage: (event, request) =>
      answer(() => service.page(event.page.id, request, authorize(event, request.rootPath))),
    closeDatabasePreview: (event, { id }) =>
      answer(async () => {
        await service.close(event.page.id, id);
        return null;
      }),
  });
}

/** A page learns nothing of a failure but its code. */
async function answer<Value>(work: () => Promise<Value>): Promise<DatabaseAnswer<Value>> {
  // The work comes as a function and is called inside the try, so an error thrown while its
  // arguments are read also becomes an answer.
  try {
    return { ok: true, value: await work() };
  } catch (error) {
    return { ok: false, error: publicDatabaseFailure(error) };
  }
}
