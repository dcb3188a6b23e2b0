import type { Failure } from '#shared/coded-error.ts';
import type { DocumentPersistencePort, DocumentPersistenceReason } from '../../core/document-persistence.ts';
import type { EditorSourceRevision, EditorSourceSnapshotPort } from '../models/editor-source.ts';
import type { UnsavedText } from './unsaved-texts.ts';

export type EditorSaveMode = 'manual' | 'auto';

export type DocumentSessionStatus = 'clean' | 'dirty' | 'saving' | 'saved' | 'error';

export type DocumentSessionErrorCode = 'persistence-failed';

export interface DocumentSessionError {
  readonly code: DocumentSessionErrorCode;
  /** Comes from outside: to be shown as plain text only. */
  readonly detail: Failure;
}

export interface DocumentSessionState {
  readonly documentId: string;
  readonly status: DocumentSessionStatus;
  readonly error: DocumentSessionError | null;
  /** The editor's newest revision, and the one that is stored. */
  readonly currentRevision: string | null;
  readonly persistedRevision: string | null;
  readonly storageVersion: string | null;
  /** There is nothing to save into: trying again does not help. */
  readonly isFileMissing: boolean;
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
  /** What an earlier page could not save. The first editor shows it again, unless the file has changed since. */
  readonly unsaved?: UnsavedText | null;
  /** Hears of each text that could not be saved. */
  readonly onUnsaved?: (text: UnsavedText) => void;
}

/** All that editors see of a session. */
export interface EditableDocumentSource {
  /** The returned function ends it, while the editor can still be read. */
  attachSource(source: EditorSourceSnapshotPort): () => void;
  reportRevision(revision: EditorSourceRevision): void;
}

/** What storage holds is known to the session already, as its own text for instance, or it has taken it over. */
export type ExternalBaselineResult = 'acknowledged' | 'applied';

/** What hosts see of a session. */
export interface DocumentEditingSessionHandle extends EditableDocumentSource {
  readonly documentId: string;
  getState(): DocumentSessionState;
  subscribe(listener: () => void): () => void;
  hasUnpersistedChanges(): boolean;
  requestSave(): Promise<void>;
  /** Completes when everything is stored, also what is typed meanwhile. */
  flushCurrent(reason?: DocumentSessionDrainReason): Promise<void>;
  /** Storage has been read, and this is what it holds. */
  reconcileExternalBaseline(content: string, version?: string | null): ExternalBaselineResult;
  dispose(): void;
}

/** What surrounds the editors of a document on the screen. */
export interface DocumentSessionView {
  /** Fails when the user has to complete something first. */
  prepare(): void;
  setInputEnabled(enabled: boolean): void;
}
