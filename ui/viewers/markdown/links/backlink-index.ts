/*
 * Turns the links found in texts into lists of who links to each document. Each text is searched
 * once, its links are resolved against the documents named at the start, and the hits are kept
 * under the linking document, so that a later text of the same document can replace them. A
 * snapshot turns this around and groups them by the document linked to. The limits on backlinks
 * and references hold for all texts together, so the running totals must follow each addition and
 * removal.
 */
import { normalizeDataResourcePath } from '../../../core/data-resource-path.ts';
import type { MarkdownBacklink, MarkdownBacklinkReference } from '../../markdown-workspace.ts';
import type { MarkdownLinkGraphIndexSnapshot } from './link-graph.ts';
import { findMarkdownLinkTokens, findWikiLinkTokens } from './link-syntax.ts';
import {
  createLinkTargets,
  readMarkdownLinkTarget,
  readWikiLinkTarget,
  type LinkableDocument,
} from './link-targets.ts';

export interface MarkdownLinkGraphDocument extends LinkableDocument {
  /** Null for a document that can only be linked to. */
  readonly content: string | null;
}

export interface MarkdownLinkGraphIndexer {
  /** Takes the place of what the document held before. Its text is not kept. */
  indexDocument(document: MarkdownLinkGraphDocument): void;
  createSnapshot(): MarkdownLinkGraphIndexSnapshot;
}

/**
 * `count` goes on past the stored references: ten links to one document give a count of 10 but at
 * most 8 references.
 */
type Backlink = MarkdownBacklink & { count: number; readonly references: MarkdownBacklinkReference[] };

/*
 * Together they keep the index of any workspace within some megabytes. Links beyond them are missing or only counted.
 */
const MAX_LINKS_PER_DOCUMENT = 20_000;
/**
 * Counts pairs of a linking and a linked document, however many links a pair has.
 */
const MAX_BACKLINKS = 8000;
const MAX_REFERENCES = 8000;
const MAX_REFERENCES_PER_BACKLINK = 8;

const byPath = new Intl.Collator();

/** Finds which of the documents link to which, from one text at a time. */
export function createMarkdownLinkGraphIndexer(
  documents: readonly LinkableDocument[],
): MarkdownLinkGraphIndexer {
  const resolveTarget = createLinkTargets(documents);
  /** By the linking document, then by the one that is linked to. */
  const bySource = new Map<string, Map<string, Backlink>>();
  // Holds paths, not a number, so a document that hits several limits counts once and can be taken
  // out again.
  const truncated = new Set<string>();
  let backlinkCount = 0;
  let referenceCount = 0;

  function forget(source: string): void {
    for (const { references } of bySource.get(source)?.values() ?? []) {
      backlinkCount -= 1;
      // Only stored references used up the total, so their number is given back and not `count`.
      referenceCount -= references.length;
    }
    bySource.delete(source);
    truncated.delete(source);
  }

  function indexDocument({ path, name, content }: MarkdownLinkGraphDocument): void {
    const source = normalizeDataResourcePath(path) ?? '';
    // Comes before the check for null, so that a document without a text loses its earlier links
    // too and frees their share of the limits.
    forget(source);
    if (content === null) return;
    const backlinks = new Map<string, Backlink>();
    const resolved = new Map<string, string | null>();
    const readLine = createLineReader(content);
    bySource.set(source, backlinks);
    const links = findLinks(content);
    if (links.length > MAX_LINKS_PER_DOCUMENT) truncated.add(source);
    for (const { link, label, from } of links.slice(0, MAX_LINKS_PER_DOCUMENT)) {
      const { target, targetPath } = link;
      // Targets that lead nowhere are kept as null, hence `has`: even those are resolved only once
      // per document.
      if (!resolved.has(targetPath)) {
        resolved.set(targetPath, normalizeDataResourcePath(resolveTarget(path, link).path));
      }
      const linked = resolved.get(targetPath) ?? null;
      if (linked === null) continue;
      let backlink = backlinks.get(linked);
      if (!backlink) {
        if (backlinkCount === MAX_BACKLINKS) {
          truncated.add(source);
          // Goes on instead of stopping, since later links may lead to a document that already has
          // its entry and can still be counted.
          continue;
        }
        backlink = { sourcePath: path, sourceName: name, count: 0, references: [] };
        backlinks.set(linked, backlink);
        backlinkCount += 1;
      }
      backlink.count += 1;
      if (backlink.references.length === MAX_REFERENCES_PER_BACKLINK || referenceCount === MAX_REFERENCES) {
        truncated.add(source);
        continue;
      }
      // `readLine` only moves forward, which works because the links are sorted by position.
      backlink.references.push({ ...readLine(from), target, label });
      referenceCount += 1;
    }
  }

  function createSnapshot(): MarkdownLinkGraphIndexSnapshot {
    const byTarget = new Map<string, MarkdownBacklink[]>();
    // A document that is indexed again moves to the end of the map, so sorting is what keeps the
    // order independent of updates.
    const sources = [...bySource].toSorted(([one], [other]) => byPath.compare(one, other));
    for (const [, backlinks] of sources) {
      for (const [target, backlink] of backlinks) {
        // The snapshot gets its own entries and lists, apart from those the indexer keeps.
        const copy = { ...backlink, references: [...backlink.references] };
        const known = byTarget.get(target);
        if (known) known.push(copy);
        else byTarget.set(target, [copy]);
      }
    }
    const backlinks = [...byTarget].toSorted(([one], [other]) => byPath.compare(one, other));
    return { indexedDocumentCount: bySource.size, truncatedDocumentCount: truncated.size, backlinks };
  }

  return Object.freeze({ indexDocument, createSnapshot });
}

/** The same for documents that are all there. */
export function createMarkdownLinkGraphIndex(
  documents: readonly MarkdownLinkGraphDocument[],
): MarkdownLinkGraphIndexSnapshot {
  const indexer = createMarkdownLinkGraphIndexer(documents);
  // The method uses no `this`, so it can be handed over bare.
  documents.forEach(indexer.indexDocument);
  return indexer.createSnapshot();
}

function findLinks(content: string) {
  const wikiLinks = findWikiLinkTokens(content).map(({ from, target, label }) => ({
    from,
    label,
    link: readWikiLinkTarget(target),
  }));
  const links = findMarkdownLinkTokens(content).flatMap(({ from, href, label }) => {
    const link = readMarkdownLinkTarget(href);
    return link ? [{ from, label, link }] : [];
  });
  // Each search gives only its own kind of link. Merged by position, they suit the line reader,
  // and the limit per document keeps the first ones in the text.
  return [...wikiLinks, ...links].toSorted((one, other) => one.from - other.from);
}

const MAX_EXCERPT_LENGTH = 318;
/** So much of it stands before the link. */
const CONTEXT_LENGTH = 110;

/** Describes the line around a link; of a long one only the part around it. The links come in their order. */
function createLineReader(content: string) {
  let lineNumber = 1;
  let start = 0;
  let end = endOfLine(0);
  function endOfLine(from: number): number {
    const found = content.indexOf('\n', from);
    return found < 0 ? content.length : found;
  }
  return (linkFrom: number): Pick<MarkdownBacklinkReference, 'lineNumber' | 'lineText'> => {
    while (linkFrom > end) {
      lineNumber += 1;
      start = end + 1;
      end = endOfLine(start);
    }
    // In a line from 0 to 1000, a link at 500 gives 390 to 708. One at 950 gives 682 to 1000, so
    // the excerpt keeps its full length near the end. In a short line the start wins.
    const from = Math.max(start, Math.min(linkFrom - CONTEXT_LENGTH, end - MAX_EXCERPT_LENGTH));
    const to = Math.min(end, from + MAX_EXCERPT_LENGTH);
    const excerpt = content.slice(from, to).trim();
    return { lineNumber, lineText: `${from > start ? '…' : ''}${excerpt}${to < end ? '…' : ''}` };
  };
}
