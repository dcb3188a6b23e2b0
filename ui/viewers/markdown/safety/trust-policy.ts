import type { CapabilityPrincipal } from '../contract/principal.ts';

/*
 * What a document has been allowed by name. Where it comes from allows nothing, and no document is allowed anything yet:
 * whoever lets one do more asks here first.
 */

const MARKDOWN_TRUST_POLICY_VERSION = '2026-07-10';

export type MarkdownTrustCapability = 'local-active-html' | 'external-web-embed' | 'remote-asset';

export interface DocumentTrustContext {
  readonly workspaceId: string;
  readonly documentPath: string;
  readonly provenance: 'local-workspace' | 'imported' | 'synced' | 'unknown';
  readonly explicitGrants: readonly MarkdownTrustCapability[];
}

/** It outlives edits, and ends when somebody takes it back. */
export interface AuthorizationGrant {
  readonly id: string;
  readonly principal: CapabilityPrincipal;
  readonly capability: MarkdownTrustCapability;
  readonly policyVersion: string;
  readonly revoked: boolean;
}

type GivenContext = Pick<DocumentTrustContext, 'workspaceId' | 'documentPath'> &
  Partial<DocumentTrustContext>;

/** @public for whoever lets a document do more */
export function createDocumentTrustContext({
  provenance = 'unknown',
  explicitGrants = [],
  ...document
}: GivenContext): DocumentTrustContext {
  return { ...document, provenance, explicitGrants };
}

/**
 * Null when the document has not been allowed that. An empty path stands for any document of the workspace.
 *
 * @public for whoever lets a document do more
 */
export function evaluateAuthorizationGrant(
  { workspaceId, documentPath, explicitGrants }: DocumentTrustContext,
  principal: CapabilityPrincipal,
  capability: MarkdownTrustCapability,
): AuthorizationGrant | null {
  const paths = new Set([documentPath, principal.documentPath].filter((path) => path !== ''));
  const isSameDocument = workspaceId === principal.workspaceId && paths.size <= 1;
  if (!isSameDocument || !explicitGrants.includes(capability)) return null;
  return {
    id: `grant:${capability}:${principal.workspaceId}:${principal.documentPath}`,
    principal,
    capability,
    policyVersion: MARKDOWN_TRUST_POLICY_VERSION,
    revoked: false,
  };
}

/** @public for whoever runs scripts of a document */
export function allowsLocalActiveHtml(
  context: DocumentTrustContext,
  principal: CapabilityPrincipal,
): boolean {
  return evaluateAuthorizationGrant(context, principal, 'local-active-html')?.revoked === false;
}
