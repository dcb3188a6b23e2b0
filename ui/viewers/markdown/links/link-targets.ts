import {
  collectDataResourceAncestors,
  getDataResourceName,
  getDataResourceNames,
  resolveDataResourcePath,
} from '../../../core/data-resource-path.ts';
import type { MarkdownWikiLinkResolvedTarget } from '../../markdown-workspace.ts';
import {
  isExternalMarkdownHref,
  splitWikiLinkTarget,
  type MarkdownWikiLinkTargetParts,
} from './link-syntax.ts';

/** A document that others may link to. */
export interface LinkableDocument {
  readonly path: string;
  readonly name: string;
}

export interface LinkTarget extends MarkdownWikiLinkTargetParts {
  /** As it is written. */
  readonly target: string;
}

/** Finds what a link in the document at `sourcePath` leads to. */
export type ResolveLinkTarget = (sourcePath: string, target: LinkTarget) => MarkdownWikiLinkResolvedTarget;

/** By their paths: whether all that is in them is known. */
export type LinkableFolders = ReadonlyMap<string, boolean>;

/**
 * A target names a document by its path, from the folder of the source or from the top, and else by its name alone,
 * wherever it lies. Letter case and the extension of markdown files don't count. Of what is in a folder that has not
 * been listed only storage knows whether it exists.
 */
export function createLinkTargets(
  documents: readonly LinkableDocument[],
  folders: LinkableFolders = new Map(),
  missingNames: ReadonlySet<string> = new Set(),
): ResolveLinkTarget {
  const byPath = new Map(documents.map((document) => [keyOf(document.path), document]));
  const byName = new Map<string, LinkableDocument[]>();
  for (const document of documents) {
    for (const name of new Set([document.name, withoutExtension(document.name)])) {
      const key = fold(name);
      const namesakes = byName.get(key);
      if (namesakes) namesakes.push(document);
      else byName.set(key, [document]);
    }
  }
  const mayExist = (path: string) =>
    collectDataResourceAncestors(path).some((folder) => folders.get(folder) === false);
  const unread = [...folders].flatMap(([path, isListed]) => (isListed ? [] : { path, name: '' }));
  let nearestUnread = { sourcePath: '', paths: unread.map(({ path }) => path) };
  function listUnread(sourcePath: string): readonly string[] {
    if (nearestUnread.sourcePath !== sourcePath) {
      nearestUnread = { sourcePath, paths: sortByDistance(unread, sourcePath).map(({ path }) => path) };
    }
    return nearestUnread.paths;
  }

  return (sourcePath, { targetPath, heading, target }) => {
    const found = (document: LinkableDocument, ambiguous = false): MarkdownWikiLinkResolvedTarget => ({
      exists: true,
      ambiguous,
      path: document.path,
      candidatePaths: [document.path],
      unreadFolders: [],
      name: document.name,
      displayName: withoutExtension(document.name),
      target,
      heading,
    });
    const source = byPath.get(keyOf(sourcePath));
    if (targetPath === '' && source) return found(source);

    const candidates = listCandidates(sourcePath, targetPath);
    const exact = candidates.map((path) => byPath.get(keyOf(path))).find((document) => document);
    if (exact) return found(exact);
    const folder = candidates.find((path) => folders.has(path));
    if (folder !== undefined) return found({ path: folder, name: getDataResourceName(folder) });

    const name = targetPath.split(/[/\\]/).at(-1)!;
    const possible = candidates.filter(mayExist);
    const isElsewhere = possible.length > 0 && name !== targetPath; // a namesake here would be the wrong one
    const [nearest, ...others] = isElsewhere ? [] : sortByDistance(byName.get(fold(name)) ?? [], sourcePath);
    if (nearest) return found(nearest, others.length > 0);
    const isAnywhere = name !== '' && name === targetPath && !missingNames.has(name.toLowerCase());
    return {
      exists: false,
      ambiguous: false,
      path: null,
      candidatePaths: possible,
      unreadFolders: isAnywhere ? listUnread(sourcePath) : [],
      name: name || target,
      displayName: withoutExtension(name) || heading || target,
      target,
      heading,
    };
  };
}

/** Whether a link that gives this name alone means a document called `documentName`. */
export function isNamed(documentName: string, name: string): boolean {
  const wanted = fold(name);
  return [documentName, withoutExtension(documentName)].some((each) => fold(each) === wanted);
}

export function readWikiLinkTarget(target: string): LinkTarget {
  return { ...splitWikiLinkTarget(target), target };
}

/** Null for an address that names no document of the workspace, or a place in the same one. */
export function readMarkdownLinkTarget(href: string): LinkTarget | null {
  if (/^\s*(#|$)/.test(href) || isExternalMarkdownHref(href)) return null;
  const [address = ''] = href.trim().split('?');
  const [path = '', ...heading] = address.split('#');
  const targetPath = decode(path).trim();
  return targetPath === ''
    ? null
    : { targetPath, heading: decode(heading.join('#')).trim() || null, target: href };
}

/** A broken escape is meant as it stands. */
function decode(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

const MARKDOWN_EXTENSION = /\.(md|markdown)$/i;

/** The likeliest first. */
function listCandidates(sourcePath: string, targetPath: string): readonly string[] {
  if (targetPath === '') return [];
  const stem = targetPath.replace(MARKDOWN_EXTENSION, '');
  const spellings = [targetPath, `${stem}.md`, `${stem}.markdown`];
  const places = targetPath.startsWith('/')
    ? spellings
    : [...spellings, ...spellings.map((path) => `/${path}`)];
  const paths = places.map((path) => resolveDataResourcePath(sourcePath, path));
  return [...new Set(paths.filter((path) => path !== null))];
}

/** From the document at `sourcePath`. */
function sortByDistance(
  documents: readonly LinkableDocument[],
  sourcePath: string,
): readonly LinkableDocument[] {
  const source = getDataResourceNames(sourcePath).slice(0, -1);
  const sharedFolders = ({ path }: LinkableDocument) => {
    const names = getDataResourceNames(path);
    const end = source.findIndex((name, index) => name !== names[index]);
    return end < 0 ? source.length : end;
  };
  return documents.toSorted((one, other) => sharedFolders(other) - sharedFolders(one));
}

function keyOf(path: string): string {
  return fold(getDataResourceNames(path).join('/'));
}

/** In names from a Mac, an “ä” can be an “a” and its dots. */
function fold(name: string): string {
  return name.normalize('NFC').toLowerCase();
}

function withoutExtension(name: string): string {
  return name.replace(/(?<=.)\.[^.]+$/, '');
}
