import type { DataPort } from '../../core/data-port.ts';
import type { DocumentStorageIdentity } from '../../core/document-persistence.ts';

const identities = new WeakMap<DataPort, DocumentStorageIdentity>();
let lastReadOnlyPort = 0;

/** Under it everything of the port's documents is known in the window. A port that saves nothing has one of its own. */
export function getEditorStorageIdentity(port: DataPort): DocumentStorageIdentity {
  const known = port.documentPersistence?.storageIdentity ?? identities.get(port);
  if (known !== undefined) return known;
  lastReadOnlyPort += 1;
  const identity = `read-only-port:${lastReadOnlyPort}`;
  identities.set(port, identity);
  return identity;
}

/** For a port that wraps another one. */
export function shareEditorStorageIdentity(port: DataPort, source: DataPort): void {
  identities.set(port, getEditorStorageIdentity(source));
}
