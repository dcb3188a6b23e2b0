import { parseFields } from '#shared/fields.ts';
import { isDataResourceUri } from './data-resource-path.ts';
import { parseResourceUri } from './resource-uri.ts';

/** Which entries of a folder the file tree leaves out. Nothing else depends on it. */
export interface FilesVisibilitySettings {
  readonly showHiddenFiles: boolean;
  /** Names with "*" for any run of characters; one with a "/" is matched against the end of the whole path. */
  readonly excludePatterns: readonly string[];
}

/** What systems and tools put into folders, and nobody opens. */
export const DEFAULT_EXCLUDE_PATTERNS: readonly string[] = ['.DS_Store', 'Thumbs.db', 'desktop.ini', '.git'];

export function parseExcludePatterns(text: string): readonly string[] {
  const lines = text.split('\n').map((line) => line.trim());
  return [...new Set(lines.filter((line) => line !== ''))];
}

export function parseFilesVisibilitySettings(text: string | null): FilesVisibilitySettings {
  const { showHiddenFiles, excludePatterns } = parseFields(text) ?? {};
  return Object.freeze({
    showHiddenFiles: showHiddenFiles === true,
    excludePatterns: Array.isArray(excludePatterns)
      ? parseExcludePatterns(excludePatterns.filter((pattern) => typeof pattern === 'string').join('\n'))
      : DEFAULT_EXCLUDE_PATTERNS,
  });
}

export function createFilesVisibilityTest({
  showHiddenFiles,
  excludePatterns,
}: FilesVisibilitySettings): (entry: { readonly name: string; readonly path: string }) => boolean {
  const excluded = excludePatterns.map((pattern) => {
    const source = pattern
      .replace(/^\/|\/$/g, '')
      .split('*')
      .map((part) => RegExp.escape(part))
      .join('[^/]*');
    return new RegExp(`(?:^|/)${source}$`, 'i');
  });
  return ({ name, path }) => {
    if (!showHiddenFiles && name.startsWith('.')) return false;
    const names = isDataResourceUri(path) ? parseResourceUri(path).path : path; // in plain letters, as patterns are
    return !excluded.some((pattern) => pattern.test(names));
  };
}
