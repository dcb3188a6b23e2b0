import type { Failure } from '#shared/coded-error.ts';
import type { TextChange } from '#shared/files/text-change.ts';

/*
 * How the sessions of open documents store text. Editors never hold this port: the sessions order and version every
 * call. Whatever can happen to a save is an answer, not an exception, because it crosses processes.
 */

export interface DocumentPersistencePort {
  readonly kind: DocumentPersistenceKind;
  readonly storageIdentity: DocumentStorageIdentity;
  persist(request: DocumentPersistenceRequest): Promise<DocumentPersistenceResult>;
}

export type DocumentPersistenceKind = 'local-fs' | 'cloud';

/** Names the place where documents are stored, and stays the same when the port is built anew. */
export type DocumentStorageIdentity = string;

export type DocumentPersistenceReason =
  | 'edit'
  | 'manual'
  | 'document-close'
  | 'document-switch'
  | 'workspace-switch'
  | 'git-auto-commit'
  | 'app-close'
  | 'destroy';

export interface DocumentPersistenceRequest {
  readonly path: string;
  /** The whole text. */
  readonly content: string;
  /** The editor's revision of that text. */
  readonly revision: string;
  /** The version that the text was edited from. With null the save overwrites whatever is stored. */
  readonly baseVersion: string | null;
  /** Makes the text of the base version this one: less to send than the whole. */
  readonly change?: TextChange;
  readonly reason: DocumentPersistenceReason;
}

export type DocumentPersistenceResult =
  | DocumentPersistenceSuccess
  | DocumentPersistenceConflict
  | DocumentPersistenceFailure;

export interface DocumentPersistenceSuccess {
  readonly ok: true;
  readonly version: string | null;
}

/** Somebody else has saved since `baseVersion`; nothing was stored, and this is what the document holds now. */
export interface DocumentPersistenceConflict {
  readonly ok: false;
  readonly kind: 'conflict';
  readonly content: string;
  readonly version: string | null;
}

/** The message comes from outside: to be shown as plain text only. */
export interface DocumentPersistenceFailure extends Failure {
  readonly ok: false;
  readonly kind: 'not-found' | 'permission-denied' | 'io';
}
