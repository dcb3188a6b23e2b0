const DOCUMENT_SOURCE_KINDS = ['local', 'cloud', 'unknown'] as const;

/** Where a document has come from. Only local ones may be handed to plug-ins. */
export type DocumentSourceKind = (typeof DOCUMENT_SOURCE_KINDS)[number];

export function normalizeDocumentSourceKind(kind: string | null | undefined): DocumentSourceKind {
  return DOCUMENT_SOURCE_KINDS.find((each) => each === kind) ?? 'unknown';
}
