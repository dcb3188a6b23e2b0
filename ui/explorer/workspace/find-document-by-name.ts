import type { DataPort } from '../../core/data-port.ts';
import { isNamed } from '../../viewers/markdown/links/link-targets.ts';

/** About a second's work. */
const MOST_ENTRIES = 50_000;
/** Of a project whose drive has gone. The document may be in another one. */
const NOTHING = { entries: [], moreFollow: false };

/** Looks through these folders and all below them, those at the top first. Null when there is no such document. */
export async function findDocumentByName(
  { listFolders }: Pick<DataPort, 'listFolders'>,
  folders: readonly string[],
  name: string,
): Promise<string | null> {
  let waiting = folders;
  let left = MOST_ENTRIES;
  while (waiting.length > 0 && left > 0) {
    const listed = (await listFolders?.(waiting, left).catch(() => [NOTHING])) ?? []; // as many as it takes
    if (listed.length === 0) return null;
    const entries = listed.flatMap((folder) => folder.entries);
    const found = entries.find((entry) => entry.type !== 'folder' && isNamed(entry.name, name));
    if (found) return found.path;
    const inside = entries.filter(({ type }) => type === 'folder').map(({ path }) => path);
    waiting = [...waiting.slice(listed.length), ...inside];
    left -= entries.length;
  }
  return null;
}
