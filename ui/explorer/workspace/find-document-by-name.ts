import { mapWithLimit } from '#shared/map-with-limit.ts';
import type { DataPort } from '../../core/data-port.ts';
import { isNamed } from '../../viewers/markdown/links/link-targets.ts';

/** About a second's work. */
const MOST_FOLDERS = 2_000;
const AT_ONCE = 8;

/** Looks through these folders and all below them, those at the top first. Null when there is no such document. */
export async function findDocumentByName(
  port: DataPort,
  folders: readonly string[],
  name: string,
): Promise<string | null> {
  let level = folders;
  let left = MOST_FOLDERS;
  while (level.length > 0 && left > 0) {
    const listed = level.slice(0, left);
    left -= listed.length;
    const listings = await mapWithLimit(listed, AT_ONCE, (path) => port.listChildren(path).catch(() => []));
    const entries = listings.flat();
    const found = entries.find((entry) => entry.type !== 'folder' && isNamed(entry.name, name));
    if (found) return found.path;
    level = entries.filter(({ type }) => type === 'folder').map(({ path }) => path);
  }
  return null;
}
