/*
 * What markdown editors may ask of the workspace around their document. Queries and commands are apart: a host may
 * answer the ones without offering the others.
 */

export type MarkdownDialectId = 'marro-gfm' | 'dervalin-mdx';

/** "localTrusted" lets the document's own scripts run in their sandbox. */
export type MarkdownHtmlTrustMode = 'safe' | 'localTrusted';

export interface MarkdownWorkspaceEnvironment {
  readonly linkGraph: MarkdownLinkGraph | null;
  readonly linkCommands: MarkdownLinkCommands;
  readonly assetUrlResolver: MarkdownAssetUrlResolver | null;
}

export interface MarkdownLinkGraph {
  /** Another one means that links may lead elsewhere now; that other documents link to this one changes nothing here. */
  readonly revision: number;
  readonly documentCount: number;
  readonly indexedDocumentCount: number;
  /** Backlinks are incomplete unless it is 0. */
  readonly truncatedDocumentCount?: number;
  resolveWikiLink(sourcePath: string, target: string): MarkdownWikiLinkResolvedTarget;
  /** Null for a link that names no document of the workspace. */
  resolveMarkdownLink(sourcePath: string, href: string): MarkdownWikiLinkResolvedTarget | null;
  getBacklinks?(path: string): readonly MarkdownBacklink[];
}

export interface MarkdownWikiLinkResolvedTarget {
  /** False as well where nobody has looked yet: then there are `candidatePaths` or `unreadFolders`. */
  readonly exists: boolean;
  /** Several documents fit; `path` is the nearest one. */
  readonly ambiguous: boolean;
  readonly path: string | null;
  /** Where it is, or may be. */
  readonly candidatePaths: readonly string[];
  /** Those that nobody has listed yet, the nearest first, when it may lie in any of them. */
  readonly unreadFolders: readonly string[];
  readonly name: string;
  readonly displayName: string;
  /** As it was written. */
  readonly target: string;
  readonly heading?: string | null;
}

/** All links from one document to another. */
export interface MarkdownBacklink {
  readonly sourcePath: string;
  readonly sourceName: string;
  readonly count: number;
  readonly references: readonly MarkdownBacklinkReference[];
}

export interface MarkdownBacklinkReference {
  readonly lineNumber: number;
  readonly lineText: string;
  readonly target: string;
  readonly label: string;
}

export interface MarkdownLinkCommands {
  /** False when there is no such document. */
  openWikiLink?(target: MarkdownWikiLinkResolvedTarget, sourcePath: string): Promise<boolean>;
  openPath?(path: string): void;
  openExternalUrl?(href: string): void | Promise<void>;
}

export type MarkdownAssetUrlResolver = (
  sourcePath: string,
  href: string,
  signal?: AbortSignal,
) => MarkdownAssetUrl | Promise<MarkdownAssetUrl>;

type MarkdownAssetUrl = string | MarkdownResolvedAssetUrl | null;

interface MarkdownResolvedAssetUrl {
  readonly url: string;
  revoke?(): void | Promise<void>;
  /** The listener gets every new address, and null when the asset is gone. */
  subscribe?(listener: (url: string | null) => void): () => void;
}

export const EMPTY_MARKDOWN_LINK_COMMANDS: MarkdownLinkCommands = Object.freeze({});

export const EMPTY_MARKDOWN_WORKSPACE_ENVIRONMENT: MarkdownWorkspaceEnvironment = Object.freeze({
  linkGraph: null,
  linkCommands: EMPTY_MARKDOWN_LINK_COMMANDS,
  assetUrlResolver: null,
});
