import type { MermaidConfig } from 'mermaid';
import { MAX_DIAGRAM_SOURCE_BYTES } from '#shared/previews/diagram-records.ts';
import { createKeyedQueue } from '#shared/keyed-queue.ts';
import { measureOperation } from '../../../../core/performance/renderer-performance.ts';
import { exceedsUtf8ByteLimit } from '../../../../core/utf8-length.ts';
import type { MermaidThemeSnapshot } from './diagram-theme.ts';

/** Draws outside the page. */
export interface MermaidRenderTransport {
  start(request: { readonly source: string; readonly config: MermaidConfig }): {
    /** The text of an SVG. */
    readonly result: Promise<string>;
    cancel(): Promise<void>;
  };
}

export interface MermaidRenderRequest {
  readonly source: string;
  readonly theme: MermaidThemeSnapshot;
  readonly signal?: AbortSignal;
}

/** Everybody who wants the same diagram in the same theme shares one drawing. */
export interface MermaidRenderService {
  /** False until there is something that draws. */
  readonly isAvailable: boolean;
  configure(transport: MermaidRenderTransport | null): void;
  /** What has been drawn already. To be copied before it is shown. */
  peek(source: string, theme: MermaidThemeSnapshot): SVGSVGElement | null;
  render(request: MermaidRenderRequest): Promise<SVGSVGElement>;
}

interface Job {
  readonly result: Promise<SVGSVGElement>;
  users: number;
  /** While it is being drawn. */
  cancel: (() => Promise<void>) | null;
}

interface Drawing {
  readonly svg: SVGSVGElement;
  /** Of its text. */
  readonly length: number;
}

const MAX_DRAWINGS = 48;
/** What nobody waits for any more is mostly done soon, and may be seen again; only what takes longer is worth an end. */
const PATIENCE_MS = 3000;
const MAX_DRAWINGS_LENGTH = 16 * 1024 * 1024;

export function createMermaidRenderService(sanitize: (svg: string) => SVGSVGElement): MermaidRenderService {
  /** The one that was used last comes last. */
  const drawings = new Map<string, Drawing>();
  const jobs = new Map<string, Job>();
  /** One at a time: what nobody waits for any more never reaches the transport. */
  const queue = createKeyedQueue<string>();
  let transport: MermaidRenderTransport | null = null;

  function peek(source: string, theme: MermaidThemeSnapshot): SVGSVGElement | null {
    const key = keyOf(source, theme);
    const drawing = drawings.get(key);
    if (!drawing) return null;
    drawings.delete(key);
    drawings.set(key, drawing);
    return drawing.svg;
  }

  function keep(key: string, drawing: Drawing): void {
    drawings.set(key, drawing);
    let length = 0;
    for (const each of drawings.values()) length += each.length;
    for (const [oldest, each] of drawings) {
      if (drawings.size <= MAX_DRAWINGS && length <= MAX_DRAWINGS_LENGTH) break;
      drawings.delete(oldest);
      length -= each.length;
    }
  }

  function startJob(source: string, theme: MermaidThemeSnapshot): Job {
    const key = keyOf(source, theme);
    const job: Job = { result: queue.run('diagrams', draw), users: 0, cancel: null };
    const forget = () => {
      if (jobs.get(key) === job) jobs.delete(key);
    };
    jobs.set(key, job);
    job.result.then(forget, forget);
    return job;

    async function draw(): Promise<SVGSVGElement> {
      await Promise.resolve(); // who has asked for it waits from then on
      if (job.users === 0) throw new DOMException('Nobody waits for the diagram.', 'AbortError');
      if (!transport) throw new Error('Mermaid render host is unavailable.');
      const run = transport.start({ source: normalize(source), config: theme.config });
      job.cancel = run.cancel;
      try {
        const text = await run.result;
        const svg = measureOperation('mermaid_sanitize', () => sanitize(text));
        keep(key, { svg, length: text.length });
        return svg;
      } finally {
        job.cancel = null;
      }
    }
  }

  function endUnused(job: Job): void {
    if (job.users > 0) return;
    job.cancel?.().catch((error: unknown) => console.warn('A diagram is still being drawn:', error));
  }

  return Object.freeze({
    get isAvailable() {
      return transport !== null;
    },
    configure: (next: MermaidRenderTransport | null) => void (transport = next),
    peek,
    async render({ source, theme, signal }: MermaidRenderRequest) {
      signal?.throwIfAborted();
      const known = peek(source, theme);
      if (known) return known;
      const key = keyOf(source, theme);
      const job = jobs.get(key) ?? startJob(source, theme);
      job.users += 1;
      try {
        return await until(job.result, signal);
      } finally {
        job.users -= 1;
        if (job.users === 0) setTimeout(() => endUnused(job), PATIENCE_MS);
      }
    },
  } satisfies MermaidRenderService);
}

function keyOf(source: string, theme: MermaidThemeSnapshot): string {
  return `${theme.key}\n${normalize(source)}`;
}

function normalize(source: string): string {
  if (exceedsUtf8ByteLimit(source, MAX_DIAGRAM_SOURCE_BYTES)) {
    throw new Error('Mermaid source exceeds the render limit.');
  }
  const text = source.replace(/\r\n?/g, '\n').trim();
  if (text === '') throw new Error('Mermaid diagram is empty.');
  return text;
}

async function until<Result>(work: Promise<Result>, signal: AbortSignal | undefined): Promise<Result> {
  if (!signal) return work;
  const aborted = Promise.withResolvers<never>();
  const abort = () => aborted.reject(signal.reason);
  signal.addEventListener('abort', abort);
  return Promise.race([work, aborted.promise]).finally(() => signal.removeEventListener('abort', abort));
}
