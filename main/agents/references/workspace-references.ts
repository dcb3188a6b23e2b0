/*
 * Turns the workspace entries named in a request into drafts for the page, each paired with the
 * absolute path that stays in the main process. Every name is first made into a resource, then
 * handed to the caller's `resolve`, which decides whether it may be used. What passes is measured
 * and charged to a budget of count and bytes before its draft is built. The first refusal rejects
 * the whole request, so no partial list is returned.
 */
import { createHash } from 'node:crypto';
import path from 'node:path';
import { isSameOrInsidePath } from '#local-api/files/path-policy.ts';
import { openRegularFile } from '#local-api/files/regular-file.ts';
import { agentContractLimits } from '#shared/agents/contract/constants.ts';
import { agentReferenceDisplayName } from '#shared/agents/contract/reference-identity.ts';
import { referenceRefused } from '#shared/agents/contract/reference-input.ts';
import type {
  AgentDraftReference,
  AgentWorkspaceEntryReference,
} from '#shared/agents/contract/references.ts';
import type { ResolvedResource } from '#shared/files/resource-transfer-bridge.ts';
import { mediaTypeOfName } from './media-types.ts';

/** What the page knows of a reference, and where it lies, which the page does not know. */
export interface AuthorizedReference<Reference = AgentDraftReference> {
  readonly draft: Reference;
  readonly path: string;
}

/** What the references of one request may still take, all together. */
export interface ReferenceBudget {
  /**
   * Both numbers are what is left, not what was used, and `spend` lowers them in place. Passing
   * one budget to several calls makes them share the limits.
   */
  count: number;
  bytes: number;
}

const { maxReferenceCount, maxReferenceBytes, maxTotalReferenceBytes } = agentContractLimits;

export function createReferenceBudget(): ReferenceBudget {
  return { count: maxReferenceCount, bytes: maxTotalReferenceBytes };
}

/**
 * All checks come before the subtraction, so a refused entry leaves the budget as it was. With 5
 * bytes left, a size of 5 is accepted and leaves 0, while 6 is refused.
 */
export function spend(budget: ReferenceBudget, size: number): void {
  if (budget.count === 0) throw referenceRefused('reference-limit');
  if (size > maxReferenceBytes) throw referenceRefused('reference-size');
  if (size > budget.bytes) throw referenceRefused('reference-total-size');
  budget.count -= 1;
  budget.bytes -= size;
}

/**
 * Finds files and folders that a page names, each once. `resolve` lets through only what lies in a folder that the window
 * has open, and follows links before it looks.
 */
export async function authorizeWorkspaceReferences(
  references: readonly (string | AgentWorkspaceEntryReference)[],
  rootPath: string,
  resolve: (resource: string) => Promise<ResolvedResource>,
  budget = createReferenceBudget(),
): Promise<readonly AuthorizedReference<AgentWorkspaceEntryReference>[]> {
  // The key is the resolved path, so different spellings of one entry meet here.
  const authorized = new Map<string, AuthorizedReference<AgentWorkspaceEntryReference>>();
  for (const reference of references) {
    const resource = await resolve(resourceOf(reference, rootPath));
    const { absolutePath, entryType, workspaceRoot, relativePath } = resource;
    // A repeated entry is skipped before it is measured or charged, so it uses up neither count
    // nor bytes.
    if (authorized.has(absolutePath)) continue;
    // A plain string claims no type; a draft does, and the entry may have been replaced by one of
    // another kind since it was made.
    if (typeof reference !== 'string' && reference.entryType !== entryType) {
      throw referenceRefused('reference-gone');
    }
    // A folder counts as one entry but takes no bytes, whatever it contains.
    const size = entryType === 'file' ? await sizeOf(absolutePath) : 0;
    spend(budget, size);
    const draft: AgentWorkspaceEntryReference = {
      id: identify(entryType, resource.resourceUri),
      kind: 'workspace-entry',
      entryType,
      relativePath,
      resourceUri: resource.resourceUri,
      ...(workspaceRoot !== rootPath && { workspaceName: agentReferenceDisplayName(resource.workspaceName) }),
      displayName: agentReferenceDisplayName(path.basename(absolutePath)),
      mime: entryType === 'file' ? mediaTypeOfName(absolutePath) : 'inode/directory',
      size,
      status: 'ready',
    };
    authorized.set(absolutePath, { draft, path: absolutePath });
  }
  // A Map keeps the order of insertion, so the result follows the order in which entries were
  // first named.
  return [...authorized.values()];
}

function resourceOf(reference: string | AgentWorkspaceEntryReference, rootPath: string): string {
  if (typeof reference !== 'string') return reference.resourceUri ?? reference.relativePath;
  if (!path.isAbsolute(reference)) return reference;
  // This check covers absolute paths only. A relative one such as `../secret.txt` goes on to
  // `resolve`, which has to judge it.
  if (!isSameOrInsidePath(rootPath, reference)) throw referenceRefused('reference-elsewhere');
  // With the root `/a/garden`, the path `/a/garden/beds/peas.md` becomes `beds/peas.md`. The root
  // itself gives an empty string, which is turned into a dot.
  return path.relative(rootPath, reference).replaceAll(path.sep, '/') || '.';
}

async function sizeOf(filePath: string): Promise<number> {
  const file = await openRegularFile(filePath);
  // The handle is closed even when stat fails; otherwise each failure would leave a descriptor
  // open.
  try {
    return (await file.stat()).size;
  } finally {
    await file.close();
  }
}

/** The same for the same entry, so that a prompt can be compared with what was authorised before. */
function identify(entryType: string, resourceUri: string): string {
  // The zero character keeps type and address apart, so no two different pairs join into the same
  // text. Of the 43 characters of the digest 32 are kept, which is 192 bits.
  const digest = createHash('sha256').update(`${entryType}\0${resourceUri}`).digest('base64url');
  return `workspace-${digest.slice(0, 32)}`;
}
