import type { Page } from '../port.ts';
import { RUNTIME_CHANNELS } from '../socket-messages.ts';
import type { DevToolsSession } from './devtools-connection.ts';
import type { DocumentLinks } from './document-links.ts';
import { FILES_OF_BATCH } from './page-scripts.ts';

/** Where the page's bridge runs: the page's session, and the execution context of its main frame's bridge world. */
export interface BridgeContext {
  readonly session: DevToolsSession;
  readonly contextId: number;
}

/**
 * Answers the bridge's question for the native paths of dropped and chosen files. The page names no path: it can
 * only hold up file objects, and the browser says what is behind them.
 */
export function serveNativePaths({ requests }: DocumentLinks, bridgeOf: (page: Page) => BridgeContext): void {
  requests.handle(RUNTIME_CHANNELS.nativePaths, ({ page }, batch) =>
    readNativePaths(bridgeOf(page), Number(batch)),
  );
}

/** The page has no say in what lies in the field: only the main process names paths. */
export async function holdFiles(
  { session, contextId }: BridgeContext,
  fieldName: string,
  paths: readonly string[],
): Promise<void> {
  const { result } = await session.send('Runtime.evaluate', {
    expression: `document.querySelector('input[type="file"][name=${JSON.stringify(fieldName)}]')`,
    contextId,
  });
  const { objectId } = result;
  if (objectId === undefined) throw new Error(`The page has no file field "${fieldName}".`);
  await session
    .send('DOM.setFileInputFiles', { objectId, files: [...paths] })
    .finally(() => session.send('Runtime.releaseObject', { objectId }).catch(() => {})); // the page may be gone
}

async function readNativePaths({ session, contextId }: BridgeContext, batch: number): Promise<string[]> {
  const objectGroup = `files-${batch}`;
  try {
    const { result } = await session.send('Runtime.evaluate', {
      expression: `${FILES_OF_BATCH}(${batch})`,
      contextId,
      objectGroup,
    });
    const files = await session.send('Runtime.getProperties', {
      objectId: result.objectId ?? '',
      ownProperties: true,
    });
    const inOrder = files.result.filter(({ name }) => /^\d+$/.test(name));
    return await Promise.all(
      inOrder.map(async ({ value }) => {
        const { path } = await session.send('DOM.getFileInfo', { objectId: value?.objectId ?? '' });
        return path;
      }),
    );
  } finally {
    session.send('Runtime.releaseObjectGroup', { objectGroup }).catch(() => {}); // the page may be gone
  }
}
