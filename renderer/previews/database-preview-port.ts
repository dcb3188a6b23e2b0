import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import { hasService } from '#shared/has-service.ts';
import { DATABASE_PREVIEW_VERSION, databaseError } from '#shared/previews/databases/database-contract.ts';
import type { DatabaseAnswer, DatabasePageRequest } from '#shared/previews/databases/database-records.ts';
import type { DatabasePreviewPort } from '#ui/core/preview-services.ts';

/** The databases of one folder. Null when the main process has no service that reads them. */
export function createDatabasePreviewPort(
  rootPath: string,
  desktop: DesktopBridge,
): DatabasePreviewPort | null {
  if (!hasService(desktop, 'database-previews')) return null;
  return Object.freeze({
    async open(path, signal) {
      signal.throwIfAborted();
      const session = { version: DATABASE_PREVIEW_VERSION, id: crypto.randomUUID(), rootPath };
      const ready = takeValue(desktop.openDatabasePreview({ ...session, path }));
      ready.catch(() => {}); // whoever awaits it hears of it
      return Object.freeze({
        ready,
        async readPage(request: DatabasePageRequest, readSignal: AbortSignal) {
          readSignal.throwIfAborted();
          const page = await takeValue(desktop.readDatabasePreviewPage({ ...session, ...request }));
          readSignal.throwIfAborted();
          return page;
        },
        async close() {
          await takeValue(desktop.closeDatabasePreview({ id: session.id }));
        },
      });
    },
  } satisfies DatabasePreviewPort);
}

/** The message of a failure is its code, which is all that is known of it. */
async function takeValue<Value>(answering: Promise<DatabaseAnswer<Value>>): Promise<Value> {
  const answer = await answering;
  if (answer.ok) return answer.value;
  throw databaseError(answer.error.code);
}
