import type { DocumentPersistencePort, DocumentPersistenceReason } from '../core/document-persistence.ts';
import type { EditorSourceRevision, EditorSourceSnapshotPort } from './editor-source.ts';

export type EditorSaveMode = 'manual' | 'auto';

export type DocumentSessionStatus = 'clean' | 'dirty' | 'saving' | 'saved' | 'error';

export interface DocumentSessionError {
  readonly code: 'persistence-failed' | 'file-missing';
  /** Comes from outside: to be shown as plain text only. */
  readonly detail: string | null;
}

export interface DocumentSessionState {
  readonly documentId: string;
  readonly status: DocumentSessionStatus;
  readonly error: DocumentSessionError | null;
  /** The editor's newest revision, and the one that is stored. */
  readonly currentRevision: string | null;
  readonly persistedRevision: string | null;
  readonly storageVersion: string | null;
  /** Somebody else's text has taken the place of what the user had typed, and that can still be brought back. */
  readonly hasReplacedText: boolean;
}

/** Reasons for which all that is typed has to be stored before something else happens. */
export type DocumentSessionDrainReason = Exclude<DocumentPersistenceReason, 'edit' | 'manual'>;

/** A save that storage has confirmed. */
export interface DocumentPersistedCommit {
  readonly documentId: string;
  readonly content: string;
  readonly revision: string;
  readonly reason: DocumentPersistenceReason;
  readonly version: string | null;
}

export interface DocumentEditingSessionOptions {
  /** The canonical path. */
  readonly documentId: string;
  readonly initialContent: string;
  readonly initialVersion?: string | null;
  readonly saveMode: EditorSaveMode;
  readonly persistence: DocumentPersistencePort;
  readonly onPersisted?: (commit: DocumentPersistedCommit) => void;
}

/** All that editors see of a session. */
export interface EditableDocumentSource {
  /** The returned function ends it, while the editor can still be read. */
  attachSource(source: EditorSourceSnapshotPort): () => void;
  reportRevision(revision: EditorSourceRevision): void;
}

/** What surrounds the editors of a document on the screen. */
export interface DocumentSessionView {
  /** Fails when the user has to complete something first. */
  prepare(): void;
  setInputEnabled(enabled: boolean): void;
}
