import { parseFields } from '#shared/fields.ts';
import { MAX_EDITOR_BYTES } from '#shared/files/file-size-limits.ts';
import type { DocumentStorageIdentity } from '../../core/document-persistence.ts';

/*
 * What can't be saved, since the disk is full for instance, is in no file. The window has this storage again after its
 * browser has died, as long as the application runs.
 */

interface Place {
  readonly storageIdentity: DocumentStorageIdentity;
  readonly path: string;
}

export interface UnsavedText {
  readonly content: string;
  /** What the file held when it was typed. */
  readonly base: string;
}

const PREFIX = 'marrovek-unsaved-text:';
const keyOf = ({ storageIdentity, path }: Place): string => PREFIX + JSON.stringify([storageIdentity, path]);

export function keepUnsavedText(place: Place, text: UnsavedText): void {
  if (text.content.length > MAX_EDITOR_BYTES) return; // no file takes it either
  try {
    sessionStorage.setItem(keyOf(place), JSON.stringify(text));
  } catch {
    // There is no room: whoever types must not notice.
  }
}

export function readUnsavedText(place: Place): UnsavedText | null {
  const { content, base } = parseFields(globalThis.sessionStorage?.getItem(keyOf(place))) ?? {};
  return typeof content === 'string' && typeof base === 'string' ? { content, base } : null;
}

/** The paths of the documents. */
export function listUnsavedTexts(storageIdentity: DocumentStorageIdentity): readonly string[] {
  return Object.keys(globalThis.sessionStorage ?? {}).flatMap((key) => {
    if (!key.startsWith(PREFIX)) return [];
    const [storage, path] = JSON.parse(key.slice(PREFIX.length)) as [DocumentStorageIdentity, string];
    return storage === storageIdentity ? [path] : [];
  });
}

export function forgetUnsavedText(place: Place): void {
  globalThis.sessionStorage?.removeItem(keyOf(place));
}
