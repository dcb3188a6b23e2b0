/*
 * Settles which Markdown dialect applies. The resolver takes a valid explicit choice, then the
 * file extension, then the default, and reports which decided; the facet separately carries a
 * dialect in editor state.
 */
import { Facet } from '@codemirror/state';
import type { MarkdownDialectId } from '../../markdown-workspace.ts';

const DEFAULT_MARKDOWN_DIALECT: MarkdownDialectId = 'marro-gfm';

export const markdownDialectFacet = Facet.define<MarkdownDialectId, MarkdownDialectId>({
  // The last provider wins.
  combine: (dialects) => dialects.at(-1) ?? DEFAULT_MARKDOWN_DIALECT,
});

export interface MarkdownDialectResolution {
  readonly dialect: MarkdownDialectId;
  /** What decided it. */
  readonly source: 'explicit' | 'extension' | 'fallback';
}

function isMarkdownDialectId(value: unknown): value is MarkdownDialectId {
  return value === 'marro-gfm' || value === 'dervalin-mdx';
}

/** What the project says counts before the name of the file. */
export function resolveMarkdownDialect({
  documentPath,
  explicitDialect,
}: {
  readonly documentPath: string;
  readonly explicitDialect?: string | null | undefined;
}): MarkdownDialectResolution {
  // The match is exact: null, an unknown name or other capitals fall through to the path.
  if (isMarkdownDialectId(explicitDialect)) return { dialect: explicitDialect, source: 'explicit' };
  // "Docs/A.MDX?raw#top" becomes "docs/a.mdx", which ends in ".mdx".
  const [path = ''] = documentPath.trim().toLowerCase().split(/[?#]/, 1);
  return path.endsWith('.mdx')
    ? { dialect: 'dervalin-mdx', source: 'extension' }
    : { dialect: DEFAULT_MARKDOWN_DIALECT, source: 'fallback' };
}
