import { createMarkdownLinkGraphIndexer, type MarkdownLinkGraphIndexer } from './backlink-index.ts';
import type { LinkIndexRequest } from './link-index-coordinator.ts';
import type { LinkableDocument } from './link-targets.ts';

const documents: LinkableDocument[] = [];
let indexer: MarkdownLinkGraphIndexer | null = null;

/** Answers each request with the index as far as it goes, if that was asked for. */
addEventListener('message', ({ data: request }: MessageEvent<LinkIndexRequest>) => {
  if ('documents' in request) {
    documents.push(...request.documents);
    postMessage(null);
    return;
  }
  indexer ??= createMarkdownLinkGraphIndexer(documents);
  if ('document' in request) indexer.indexDocument(request.document);
  postMessage('wantsIndex' in request ? indexer.createSnapshot() : null);
});
