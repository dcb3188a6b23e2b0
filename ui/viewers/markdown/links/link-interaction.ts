import type {
  MarkdownLinkCommands,
  MarkdownLinkGraph,
  MarkdownWikiLinkResolvedTarget,
} from '../../markdown-workspace.ts';
import { isSafeHref } from '../safety/href-policy.ts';
import { isExternalMarkdownHref } from './link-syntax.ts';

/** What a click on a link does. How a link looks and what it does are decided here, so that they agree. */
export type MarkdownLinkInteraction = { readonly resolvedTarget: MarkdownWikiLinkResolvedTarget | null } & (
  | { readonly action: 'navigate'; readonly kind: 'same-document' | 'workspace' | 'external' }
  /** Its source is being edited. */
  | { readonly action: 'edit' }
  | { readonly action: 'unavailable'; readonly reason: 'unsafe' | 'missing-capability' | 'unresolved' }
);

export interface MarkdownLinkResolutionContext {
  readonly documentPath: string;
  readonly linkGraph: MarkdownLinkGraph | null;
  readonly linkCommands: MarkdownLinkCommands;
  readonly hasSameDocumentTarget: (fragment: string) => boolean;
  readonly editing?: boolean;
}

export function resolveMarkdownHrefInteraction(
  href: string,
  context: MarkdownLinkResolutionContext,
): MarkdownLinkInteraction {
  const target = href.trim();
  return unlessEdited(context, () => {
    const isExternal = isExternalMarkdownHref(target);
    // The name of a file may hold blanks and quotes: it is looked up, and never opened as an address.
    if (!isSafeHref(isExternal || target === '' ? target : `./${target}`)) return unavailable('unsafe');
    if (target.startsWith('#')) return fragmentInteraction(target, context);
    if (isExternal) {
      return context.linkCommands.openExternalUrl
        ? { action: 'navigate', kind: 'external', resolvedTarget: null }
        : unavailable('missing-capability');
    }
    return documentInteraction(
      context.linkGraph?.resolveMarkdownLink(context.documentPath, target) ?? null,
      context,
    );
  });
}

/** A wiki link never is an address. */
export function resolveWikiLinkInteraction(
  target: string,
  context: MarkdownLinkResolutionContext,
): MarkdownLinkInteraction {
  const name = target.trim();
  return unlessEdited(context, () =>
    name.startsWith('#')
      ? fragmentInteraction(name, context)
      : documentInteraction(context.linkGraph?.resolveWikiLink(context.documentPath, name) ?? null, context),
  );
}

function unlessEdited(
  { editing = false }: MarkdownLinkResolutionContext,
  decide: () => MarkdownLinkInteraction,
): MarkdownLinkInteraction {
  const decision = decide();
  return editing ? { action: 'edit', resolvedTarget: decision.resolvedTarget } : decision;
}

function fragmentInteraction(
  fragment: string,
  { hasSameDocumentTarget }: MarkdownLinkResolutionContext,
): MarkdownLinkInteraction {
  return hasSameDocumentTarget(fragment)
    ? { action: 'navigate', kind: 'same-document', resolvedTarget: null }
    : unavailable('unresolved');
}

function documentInteraction(
  target: MarkdownWikiLinkResolvedTarget | null,
  { linkCommands }: MarkdownLinkResolutionContext,
): MarkdownLinkInteraction {
  // A file in a folder that nobody has listed yet is found by the host when the link is opened.
  if (target === null || isMissingDocument(target)) return unavailable('unresolved', target);
  return linkCommands.openWikiLink
    ? { action: 'navigate', kind: 'workspace', resolvedTarget: target }
    : unavailable('missing-capability', target);
}

/** As far as anybody can tell without looking into storage. */
export function isMissingDocument({
  exists,
  candidatePaths,
  unreadFolders,
}: MarkdownWikiLinkResolvedTarget): boolean {
  return !exists && candidatePaths.length === 0 && unreadFolders.length === 0;
}

function unavailable(
  reason: 'unsafe' | 'missing-capability' | 'unresolved',
  resolvedTarget: MarkdownWikiLinkResolvedTarget | null = null,
): MarkdownLinkInteraction {
  return { action: 'unavailable', reason, resolvedTarget };
}
