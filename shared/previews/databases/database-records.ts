import type { DatabaseFailure } from './database-contract.ts';

/** What a database preview tells about the file; all of it belongs to the snapshot named by `snapshotEpoch`. */
export interface DatabaseInfo {
  readonly adapterVersion: 1;
  readonly binding: string;
  readonly dataModel: 'relational';
  readonly consistency: 'read-transaction';
  readonly capabilities: {
    readonly metadata: true;
    readonly browse: true;
    readonly filter: false;
    readonly sort: false;
    readonly count: false;
    readonly sql: false;
  };
  readonly engine: string;
  readonly engineVersion: string;
  readonly objects: readonly DatabaseObject[];
  readonly snapshotEpoch: string;
  readonly pageRows: number;
  readonly pageColumns: number;
  /** Milliseconds since 1970; what is on screen stays usable after it. */
  readonly expiresAt: number;
}

export type DatabaseObjectUnavailableReason =
  | 'unsupported-object-kind'
  | 'too-many-columns'
  | 'generated-or-hidden-columns';

/** A table, a view or the like. */
export interface DatabaseObject {
  readonly id: string;
  readonly name: string;
  readonly kind: string;
  readonly readable: boolean;
  readonly unavailableReason?: DatabaseObjectUnavailableReason;
}

export interface DatabaseColumn {
  readonly id: string;
  readonly name: string;
  readonly type: string;
  readonly primaryKey: boolean;
}

export interface DatabaseCell {
  readonly kind: string;
  readonly text: string;
  readonly truncated: boolean;
  readonly bytes?: number;
}

/** What an engine tells of the object that it reads from now on. */
export interface DatabaseSelection {
  readonly columns: readonly DatabaseColumn[];
  readonly visibleColumns: readonly DatabaseColumn[];
}

/** The first page of an object is asked for by `objectId` and `columnOffset`, the following ones by `cursor` alone. */
export interface DatabasePageRequest {
  readonly objectId?: string;
  readonly columnOffset?: number;
  readonly cursor?: string;
}

export interface DatabasePage {
  readonly rows: readonly (readonly DatabaseCell[])[];
  /** All columns of the object, and below the ones of this page; both come with an object's first page only. */
  readonly columns?: readonly DatabaseColumn[];
  readonly visibleColumns?: readonly DatabaseColumn[];
  readonly cursor: string | null;
  readonly hasMore: boolean;
  readonly snapshotEpoch: string;
  readonly expiresAt: number;
}

/** What a page sends to open a file; `id` names the session from then on. */
export interface DatabaseOpenRequest {
  readonly version: number;
  readonly id: string;
  readonly rootPath: string;
  readonly path: string;
}

export interface DatabaseReadRequest extends DatabasePageRequest {
  readonly version: number;
  readonly id: string;
  readonly rootPath: string;
}

export type DatabaseAnswer<Value> =
  | { readonly ok: true; readonly value: Value }
  | { readonly ok: false; readonly error: DatabaseFailure };

/** What the main process tells the host process of a session. A field of a page has not been checked by then. */
export interface DatabaseHostMessage {
  readonly version: number;
  readonly id: string;
  readonly method: 'open' | 'page' | 'close';
  readonly rootPath?: string;
  readonly path?: unknown;
  readonly objectId?: unknown;
  readonly columnOffset?: unknown;
  readonly cursor?: unknown;
}

/** The main process adds when the session ends. */
export type DatabaseHostInfo = Omit<DatabaseInfo, 'expiresAt'>;
export type DatabaseHostPage = Omit<DatabasePage, 'expiresAt'>;

export type DatabaseHostAnswer =
  | { readonly id: string; readonly result: DatabaseHostInfo | DatabaseHostPage }
  | { readonly id: string; readonly error: DatabaseFailure };
