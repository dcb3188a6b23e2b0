/*
 * Turns raw document values into frozen references and opens them through whatever the host
 * provides. A value is first parsed into an intent; workspace intents are then completed with the
 * host's answer about the target, while external and denied ones stay as parsed. Each port
 * remembers the references it has returned and checks that memory again on opening, so a reference
 * has to be passed back as the same object.
 */
import {
  parseDocumentReferenceIntent,
  type DocumentDeniedReference,
  type DocumentExternalReference,
  type DocumentReferenceSyntax,
  type MarkdownLinkSyntax,
} from './document-references.ts';

export type DocumentWorkspaceReferenceStatus = 'resolved' | 'ambiguous' | 'missing';

export interface DocumentWorkspaceReference {
  readonly kind: 'workspace';
  readonly syntax: DocumentReferenceSyntax;
  readonly raw: string;
  readonly label: string;
  readonly target: string;
  readonly status: DocumentWorkspaceReferenceStatus;
  /**
   * Taken from the host whatever the status is, so a path alone does not prove that the file
   * exists.
   */
  readonly path: string | null;
  /** The best one first. One that is missing may still be in storage, at one of these. */
  readonly candidatePaths: readonly string[];
}

export type DocumentReference =
  | DocumentExternalReference
  | DocumentWorkspaceReference
  | DocumentDeniedReference;

export interface WorkspaceDocumentReferenceResolution {
  readonly exists: boolean;
  readonly ambiguous: boolean;
  readonly path: string | null;
  readonly candidatePaths?: readonly string[];
}

/** What the host can do; what it leaves out, nothing opens. */
export interface DocumentNavigationOptions {
  readonly markdown?: MarkdownLinkSyntax | null;
  /**
   * When this is left out or gives null, the reference is `missing` with no candidates and can't
   * be opened.
   */
  readonly resolveWorkspaceReference?: (
    sourcePath: string,
    target: string,
    syntax: DocumentReferenceSyntax,
  ) => WorkspaceDocumentReferenceResolution | null;
  readonly openWorkspaceCandidates?: (paths: readonly string[]) => void | Promise<void>;
  readonly openExternalUrl?: (href: string) => void | Promise<void>;
}

export interface DocumentNavigationPort {
  /** Null for a value that is no link as a whole. */
  resolveReference(sourcePath: string, raw: string): DocumentReference | null;
  canOpenReference(reference: DocumentReference): boolean;
  openReference(reference: DocumentReference): void | Promise<void>;
}

/** Opens only references that it has made itself. */
export function createDocumentNavigationPort(options: DocumentNavigationOptions): DocumentNavigationPort {
  // Holds objects by identity, so neither a copy nor a reference from another port passes. Being
  // weak, it does not keep references alive that the viewers have dropped.
  const admitted = new WeakSet<DocumentReference>();
  const { markdown, resolveWorkspaceReference, openWorkspaceCandidates, openExternalUrl } = options;

  function canOpenReference(reference: DocumentReference): boolean {
    if (!admitted.has(reference)) return false;
    if (reference.kind === 'external') return openExternalUrl !== undefined;
    if (reference.kind === 'denied') return false;
    // The status does not count here: a `missing` reference with one candidate can be opened, a
    // `resolved` one can't if the host has no way to open it.
    return reference.candidatePaths.length > 0 && openWorkspaceCandidates !== undefined;
  }

  return Object.freeze({
    resolveReference(sourcePath, raw) {
      const intent = parseDocumentReferenceIntent(raw, markdown);
      if (!intent) return null;
      const reference: DocumentReference =
        intent.kind === 'workspace'
          ? {
              ...intent,
              ...describe(resolveWorkspaceReference?.(sourcePath, intent.target, intent.syntax) ?? null),
            }
          : intent;
      // Frozen before it is handed out, since admission is checked by identity alone: a caller
      // could otherwise change `href` or `kind` afterwards and still have it opened. Freezing is
      // shallow, which is why `describe` freezes the candidates itself.
      admitted.add(Object.freeze(reference));
      return reference;
    },
    canOpenReference,
    openReference(reference) {
      // Callers need not ask first; a reference that can't be opened is ignored without an error.
      if (!canOpenReference(reference)) return;
      if (reference.kind === 'external') return openExternalUrl?.(reference.href);
      if (reference.kind === 'workspace') return openWorkspaceCandidates?.(reference.candidatePaths);
    },
  } satisfies DocumentNavigationPort);
}

function describe(
  found: WorkspaceDocumentReferenceResolution | null,
): Pick<DocumentWorkspaceReference, 'status' | 'path' | 'candidatePaths'> {
  const path = found?.path ?? null;
  // A set keeps the order of insertion, so the host's own path comes first and its repetition is
  // dropped: `a.md` with `['a.md', '', 'b/a.md']` gives `['a.md', 'b/a.md']`. A null path enters
  // as an empty one and goes out with the others.
  const paths = new Set([path ?? '', ...(found?.candidatePaths ?? [])]);
  paths.delete('');
  // Ambiguity wins over existence, and a file said to exist without a path still counts as
  // missing.
  const status = found?.ambiguous ? 'ambiguous' : found?.exists && path !== null ? 'resolved' : 'missing';
  return { status, path, candidatePaths: Object.freeze([...paths]) };
}
