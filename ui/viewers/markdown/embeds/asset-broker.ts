import type { EditorState } from '@codemirror/state';
import { ViewPlugin, type EditorView, type ViewUpdate } from '@codemirror/view';
import { createTurns, type InTurn } from '#shared/turns.ts';
import { waitAtMost } from '#shared/wait-at-most.ts';
import { isDataResourceUri, joinDataResourcePath } from '../../../core/data-resource-path.ts';
import type { MarkdownMediaReferenceKind } from '../contract/feature-data.ts';
import {
  markdownAssetUrlResolverFacet,
  markdownDocumentPathFacet,
  markdownLinkGraphFacet,
} from '../contract/host-context.ts';
import {
  classifyMarkdownMediaTarget,
  evaluateMarkdownAssetHref,
  isSafeAssetUrl,
  type MarkdownAssetKind,
} from '../safety/asset-policy.ts';

/*
 * The only way from an address in a document to one that the page may load. Whoever shows a picture says once what is
 * written, and hears from then on where it is: files change, come and go, and get other names.
 */

export interface MarkdownAssetRequest {
  readonly kind: MarkdownAssetKind;
  /** As it is written. */
  readonly href: string;
  readonly referenceKind: MarkdownMediaReferenceKind;
  /** Of the element that shows it; ends the right to load the file. */
  readonly signal: AbortSignal;
  /** Null when there is none, or none that may be shown. Never called while the editor updates. */
  readonly show: (url: string | null) => void;
}

/** Where the file may be, the likeliest first; an address that needs no search stands alone. */
type Places = { readonly url: string } | { readonly references: readonly string[] };

interface Search {
  readonly end: AbortController;
  /** The place where the file is; null while there is none. */
  found: string | null;
}

/** Each is looked for in storage. */
const MAX_UNREAD_PLACES = 50;
/** Storage that doesn't answer gets no more questions at once. */
const MAX_SEARCHES = 8;
const MAX_SEARCH_MS = 15_000;

class AssetBroker {
  readonly #view: EditorView;
  readonly #searches = new Map<MarkdownAssetRequest, Search>();
  readonly #inTurn = createTurns(MAX_SEARCHES);

  constructor(view: EditorView) {
    this.#view = view;
  }

  follow(request: MarkdownAssetRequest): void {
    if (request.signal.aborted) return;
    request.signal.addEventListener('abort', () => this.#end(request), { once: true });
    this.#search(request, findPlaces(this.#view.state, request));
  }

  update({ startState, state }: ViewUpdate): void {
    const isOtherHost = [markdownAssetUrlResolverFacet, markdownDocumentPathFacet].some(
      (facet) => startState.facet<unknown>(facet) !== state.facet<unknown>(facet),
    );
    const [before, after] = [startState, state].map((each) => each.facet(markdownLinkGraphFacet)?.revision);
    if (!isOtherHost && before === after) return;
    for (const [request, { found }] of this.#searches) {
      const places = findPlaces(state, request);
      const isThere = found !== null && (!('references' in places) || places.references.includes(found));
      if (isOtherHost || !isThere) this.#search(request, places);
    }
  }

  destroy(): void {
    for (const { end } of this.#searches.values()) end.abort();
    this.#searches.clear();
  }

  #end(request: MarkdownAssetRequest): void {
    this.#searches.get(request)?.end.abort();
    this.#searches.delete(request);
  }

  #search(request: MarkdownAssetRequest, places: Places): void {
    this.#searches.get(request)?.end.abort();
    const search: Search = { end: new AbortController(), found: null };
    const { signal } = search.end;
    this.#searches.set(request, search);
    const show = (url: string | null, place: string | null) => {
      if (signal.aborted) return;
      search.found = url === null ? null : place;
      request.show(url);
    };
    void findAsset(this.#view.state, request.kind, places, signal, show, this.#inTurn);
  }
}

const markdownAssetBroker = ViewPlugin.fromClass(AssetBroker);

export const markdownEmbeds = markdownAssetBroker.extension;

/** Tells where the picture or film is, at once and whenever that changes, for as long as `signal` lasts. */
export function followMarkdownAsset(view: EditorView, request: MarkdownAssetRequest): void {
  view.plugin(markdownAssetBroker)?.follow(request);
}

function findPlaces(state: EditorState, { kind, href, referenceKind }: MarkdownAssetRequest): Places {
  if (referenceKind === 'markdown-path') {
    const answer = evaluateMarkdownAssetHref(href, kind);
    return answer?.kind === 'address' ? answer : { references: answer ? [href] : [] };
  }
  const documentPath = state.facet(markdownDocumentPathFacet);
  const graph = state.facet(markdownLinkGraphFacet);
  const found = graph?.resolveWikiLink(documentPath, href);
  if (!found || found.ambiguous) return { references: [] };
  const unread = found.unreadFolders.slice(0, MAX_UNREAD_PLACES);
  const places = unread.map((folder) => joinDataResourcePath(folder, found.name));
  const files = [...found.candidatePaths, ...places].filter(
    (path) => classifyMarkdownMediaTarget(path) === kind,
  );
  return { references: files.map(writeFromTop) };
}

/** A plain path would be taken for one that begins beside the document. */
function writeFromTop(path: string): string {
  return isDataResourceUri(path) ? path : `/${path.split('/').map(encodeURIComponent).join('/')}`;
}

/** Reports the first that exists, and what becomes of it. */
async function findAsset(
  state: EditorState,
  kind: MarkdownAssetKind,
  places: Places,
  signal: AbortSignal,
  show: (url: string | null, place: string | null) => void,
  inTurn: InTurn,
): Promise<void> {
  await Promise.resolve(); // the editor may be updating
  if ('url' in places) return show(places.url, places.url);
  const resolve = state.facet(markdownAssetUrlResolverFacet);
  const documentPath = state.facet(markdownDocumentPathFacet);
  const { references } = places;
  let isOver = false;
  async function search() {
    for (const reference of references) {
      if (isOver || signal.aborted) return null;
      const answer = await Promise.resolve(resolve?.(documentPath, reference, signal)).catch(() => null);
      if (!answer) continue;
      const asset = typeof answer === 'string' ? { url: answer } : answer;
      if (!isOver && !signal.aborted) return { asset, reference };
      void asset.revoke?.();
    }
    return null;
  }
  const unwanted = new Promise<null>((end) => {
    signal.addEventListener('abort', () => end(null), { once: true });
  });
  const found = await inTurn(() =>
    waitAtMost(Promise.race([search(), unwanted]), MAX_SEARCH_MS, 'The storage doesn’t answer.').catch(
      () => null,
    ),
  );
  isOver = true;
  if (!found) return show(null, null);
  const { asset, reference } = found;
  const revoke = () => void asset.revoke?.();
  if (signal.aborted) return revoke();
  signal.addEventListener('abort', revoke, { once: true });
  const showSafe = (url: string | null) =>
    show(url !== null && isSafeAssetUrl(url, kind) ? url : null, reference);
  const stop = asset.subscribe?.(showSafe);
  if (stop) signal.addEventListener('abort', stop, { once: true });
  showSafe(asset.url);
}
