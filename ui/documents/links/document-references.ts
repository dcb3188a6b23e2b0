/*
 * A value in a document, such as a table's cell, that is a link as a whole. Viewers give it as it is written and get
 * back what may be opened; they never decide that themselves.
 */

export type DocumentReferenceSyntax = 'url' | 'markdown-link' | 'wiki-link' | 'workspace-path';

interface ReferenceText {
  readonly syntax: DocumentReferenceSyntax;
  /** As it is written. */
  readonly raw: string;
  /** To be shown. */
  readonly label: string;
}

export interface DocumentExternalReference extends ReferenceText {
  readonly kind: 'external';
  readonly href: string;
}

export interface DocumentDeniedReference extends ReferenceText {
  readonly kind: 'denied';
  readonly reason: 'control-character' | 'credentials' | 'invalid-url' | 'unsafe-protocol';
}

interface WorkspaceIntent extends ReferenceText {
  readonly kind: 'workspace';
  /** As it is written, with a heading where there is one. */
  readonly target: string;
}

/** What a value means, before anybody has looked for it. */
export type ParsedReferenceIntent = DocumentExternalReference | DocumentDeniedReference | WorkspaceIntent;

interface LinkToken {
  readonly from: number;
  readonly to: number;
  readonly label: string;
}

/** Finds the first link of each kind in a text. */
export interface MarkdownLinkSyntax {
  findWikiLink(text: string): (LinkToken & { readonly target: string }) | null;
  findMarkdownLink(text: string): (LinkToken & { readonly href: string }) | null;
}

const SCHEME = /^[a-z][a-z\d+.-]*:/i;
const WORKSPACE_PATH = /^\.{0,2}[/\\]/;
// oxlint-disable-next-line no-control-regex -- they are what is looked for
const CONTROL_CHARACTER = /[\u0000-\u001F\u007F]/;
const ENCODED_CONTROL_CHARACTER = /%([01][\da-f]|7f)/i;

/** Null for ordinary text, and without the syntax of markdown also for its links. */
export function parseDocumentReferenceIntent(
  raw: string,
  markdown?: MarkdownLinkSyntax | null,
): ParsedReferenceIntent | null {
  const value = raw.trim();
  if (value === '') return null;
  if (CONTROL_CHARACTER.test(raw) || ENCODED_CONTROL_CHARACTER.test(value)) {
    return { kind: 'denied', syntax: 'url', raw, label: raw, reason: 'control-character' };
  }
  const isWhole = (link: LinkToken) => link.from === 0 && link.to === value.length;
  const wikiLink = markdown?.findWikiLink(value);
  if (wikiLink && isWhole(wikiLink)) {
    const { label, target } = wikiLink;
    return { kind: 'workspace', syntax: 'wiki-link', raw, label, target };
  }
  const link = markdown?.findMarkdownLink(value);
  if (link && isWhole(link)) {
    const text = { syntax: 'markdown-link', raw, label: link.label } as const;
    const isRelative = !SCHEME.test(link.href) && !link.href.startsWith('//');
    return isRelative ? { kind: 'workspace', ...text, target: link.href } : classifyAddress(text, link.href);
  }
  if (WORKSPACE_PATH.test(value)) {
    return { kind: 'workspace', syntax: 'workspace-path', raw, label: value, target: value };
  }
  return SCHEME.test(value) ? classifyAddress({ syntax: 'url', raw, label: value }, value) : null;
}

/** Only web addresses and mail may leave the application. */
function classifyAddress(
  text: ReferenceText,
  address: string,
): DocumentExternalReference | DocumentDeniedReference {
  const deny = (reason: DocumentDeniedReference['reason']) => ({ kind: 'denied', ...text, reason }) as const;
  const url = URL.parse(address);
  if (!url) return deny('invalid-url');
  const { protocol, username, password, host, pathname, href } = url;
  if (!['http:', 'https:', 'mailto:'].includes(protocol)) return deny('unsafe-protocol');
  if (username !== '' || password !== '') return deny('credentials');
  if ((protocol === 'mailto:' ? pathname : host) === '') return deny('invalid-url');
  return { kind: 'external', ...text, href };
}
