import type { EditorTaskOwner } from '../../../documents/tasks/editor-task-scheduler.ts';
import {
  acquireEditorWorker,
  askEditorWorker,
  type EditorWorkerLease,
} from '../../../documents/tasks/editor-workers.ts';
import { cancelled } from '../../../documents/tasks/task-errors.ts';
import type { MarkdownLinkGraphDocument } from './backlink-index.ts';
import type { MarkdownLinkGraphIndexSnapshot } from './link-graph.ts';
import type { LinkableDocument } from './link-targets.ts';
// oxlint-disable-next-line import/default -- the bundler makes the address
import script from './markdown-link-index.worker.ts?worker&url';

/** The worker gets all documents in parts, and after that one text at a time. */
export type LinkIndexRequest =
  | { readonly documents: readonly LinkableDocument[] }
  | { readonly document: MarkdownLinkGraphDocument }
  | { readonly wantsIndex: true };

/** Null for what can't be read, or holds no links. */
export type MarkdownLinkIndexDocumentReader = (
  path: string,
  signal: AbortSignal,
) => Promise<MarkdownLinkGraphDocument | null>;

export interface MarkdownLinkIndexRequest {
  readonly promise: Promise<MarkdownLinkGraphIndexSnapshot>;
  /** Does nothing once another build has begun. */
  readonly cancel: () => void;
}

const ANSWER_MS = 15_000;
const DOCUMENTS_PER_MESSAGE = 2000;
const MAX_MESSAGE_BYTES = 4 * 1024 * 1024;
const MAX_TEXT_LENGTH = MAX_MESSAGE_BYTES / 2;

/**
 * Keeps the index of one workspace in a worker. The page never holds more than one of the texts for it, and reads the
 * next one only when it has nothing else to do.
 */
export class MarkdownLinkIndexCoordinator {
  readonly #owner: EditorTaskOwner | undefined;
  #index: LinkIndex | null = null;

  constructor(owner?: EditorTaskOwner) {
    this.#owner = owner;
  }

  /** Ends the build before. */
  buildFromReader(
    documents: readonly LinkableDocument[],
    sourcePaths: readonly string[],
    read: MarkdownLinkIndexDocumentReader,
  ): MarkdownLinkIndexRequest {
    this.cancel();
    const index = new LinkIndex(this.#owner);
    this.#index = index;
    return {
      promise: index.run(() => index.build(documents, sourcePaths, read)),
      cancel: () => {
        if (this.#index === index) this.cancel();
      },
    };
  }

  /** Fails as cancelled when there is no index to be brought up to date. */
  async updateDocument(document: MarkdownLinkGraphDocument): Promise<MarkdownLinkGraphIndexSnapshot> {
    const index = this.#index;
    if (!index) throw cancelled('There is no Markdown link index.');
    return index.run(() => index.update(document));
  }

  cancel(): void {
    this.#index?.end();
    this.#index = null;
  }
}

class LinkIndex {
  readonly #ended = new AbortController();
  readonly #worker: Promise<EditorWorkerLease>;
  #last: Promise<unknown> = Promise.resolve();

  constructor(owner: EditorTaskOwner | undefined) {
    const { signal } = this.#ended;
    this.#worker = acquireEditorWorker('markdown-index', {
      script,
      inputBytes: MAX_MESSAGE_BYTES,
      signal,
      owner,
    });
    this.#worker.catch(() => {}); // whoever asks it hears of it
  }

  /** One after the other. What fails stops none of the later ones. */
  run<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = this.#last.then(work);
    this.#last = result.catch(() => {});
    return result;
  }

  async build(
    documents: readonly LinkableDocument[],
    sourcePaths: readonly string[],
    read: MarkdownLinkIndexDocumentReader,
  ): Promise<MarkdownLinkGraphIndexSnapshot> {
    const { signal } = this.#ended;
    for (let start = 0; start < documents.length; start += DOCUMENTS_PER_MESSAGE) {
      const part = documents.slice(start, start + DOCUMENTS_PER_MESSAGE);
      await this.#ask({ documents: part.map(({ path, name }) => ({ path, name })) });
    }
    for (const path of sourcePaths) {
      await waitForIdleTime(signal);
      const document = await read(path, signal).catch(() => null);
      signal.throwIfAborted();
      if (document) await this.#index(document);
    }
    return this.#getIndex();
  }

  async update(document: MarkdownLinkGraphDocument): Promise<MarkdownLinkGraphIndexSnapshot> {
    await waitForIdleTime(this.#ended.signal);
    await this.#index(document);
    return this.#getIndex();
  }

  end(): void {
    this.#ended.abort(cancelled('Superseded Markdown link index'));
  }

  /** One that is too long links to nothing. */
  async #index({ path, name, content }: MarkdownLinkGraphDocument): Promise<void> {
    const isTooLong = content !== null && content.length > MAX_TEXT_LENGTH;
    await this.#ask({ document: { path, name, content: isTooLong ? null : content } });
  }

  async #getIndex(): Promise<MarkdownLinkGraphIndexSnapshot> {
    return (await this.#ask({ wantsIndex: true })) as MarkdownLinkGraphIndexSnapshot;
  }

  async #ask(message: LinkIndexRequest): Promise<unknown> {
    return askEditorWorker(await this.#worker, { message, timeoutMs: ANSWER_MS, signal: this.#ended.signal });
  }
}

const MOST_WAITING_MS = 250;

async function waitForIdleTime(signal: AbortSignal): Promise<void> {
  await new Promise((resolve) => requestIdleCallback(resolve, { timeout: MOST_WAITING_MS }));
  signal.throwIfAborted();
}
