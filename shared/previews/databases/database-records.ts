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

type DatabaseObjectUnavailableReason =
  | 'unsupported-object-kind'
  | 'too-many-columns'
  | 'generated-or-hidden-columns';

/** A table, a view or the like. */
interface DatabaseObject {
  readonly id: string;
  readonly name: string;
  readonly kind: string;
  readonly readable: boolean;
  readonly unavailableReason?: DatabaseObjectUnavailableReason;
}

interface DatabaseColumn {
  readonly id: string;
  readonly name: string;
  readonly type: string;
  readonly primaryKey: boolean;
}

interface DatabaseCell {
  readonly kind: string;
  readonly text: string;
  readonly truncated: boolean;
  readonly bytes?: number;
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
