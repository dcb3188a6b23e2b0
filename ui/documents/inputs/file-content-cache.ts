import type { FileContent } from '../../core/data-node.ts';

/** By path, the last one put in last. */
export type FileContentCache = Readonly<Record<string, FileContent>>;

const FILE_CONTENT_CACHE_MAX_ENTRIES = 12;
const FILE_CONTENT_CACHE_MAX_CHARACTERS = 8 * 1024 * 1024;

const sizeOf = ({ content }: FileContent): number => content?.length ?? 0;

/** Keeps the files that the user has opened last, for previews that read them themselves. */
export function putBoundedFileContent(cache: FileContentCache, file: FileContent): FileContentCache {
  const others = Object.entries(cache).filter(([path]) => path !== file.path);
  const isKept = sizeOf(file) <= FILE_CONTENT_CACHE_MAX_CHARACTERS;
  const entries = isKept ? [...others, [file.path, file] as const] : others;
  let size = entries.reduce((sum, [, each]) => sum + sizeOf(each), 0);
  while (entries.length > FILE_CONTENT_CACHE_MAX_ENTRIES || size > FILE_CONTENT_CACHE_MAX_CHARACTERS) {
    size -= sizeOf(entries.shift()![1]);
  }
  return Object.fromEntries(entries);
}
