import { getPresetViewerDefinition } from '#shared/documents/viewers/preset-viewer-manifest.ts';
import { documentOperationQueue } from '../moves/resource-operation-queue.ts';
import { editorTaskScheduler, type EditorTaskOwner } from './editor-task-scheduler.ts';
import { assertEditorRuntimeAdmission } from './runtime-admission.ts';
import { cancelled, timedOut } from './task-errors.ts';
import { getEditorTaskSignalOwner } from './task-signal-owners.ts';

/*
 * The only place that starts workers: here they wait for their turn, keep to the budget of the viewer that they work
 * for, and end with its document.
 */

interface WorkerKind {
  /** As developer tools show it. */
  readonly name: string;
  readonly viewer: string;
  /** The viewer may allow less. */
  readonly maxInputBytes: number;
  readonly priority: 'interactive' | 'background';
}

const MIB = 1024 * 1024;
const OFFICE = { viewer: 'office-preview', maxInputBytes: 26 * MIB, priority: 'interactive' } as const;

const WORKER_KINDS = {
  'office-validation': { ...OFFICE, name: 'marrovek-office-package-validation' },
  spreadsheet: { ...OFFICE, name: 'marrovek-spreadsheet-preview' },
  'office-text': { ...OFFICE, name: 'marrovek-office-text-fallback' },
  // Two versions of a document.
  'word-redline': { ...OFFICE, name: 'marrovek-word-redline', maxInputBytes: 52 * MIB },
  'markdown-index': {
    name: 'marrovek-markdown-link-index',
    viewer: 'markdown',
    maxInputBytes: 32 * MIB,
    priority: 'background',
  },
} as const satisfies Record<string, WorkerKind>;

type EditorWorkerKind = keyof typeof WORKER_KINDS;

interface EditorWorkerOptions {
  /** The address of the worker's module, as `import script from './some.worker.ts?worker&url'` gives it. */
  readonly script: string;
  readonly inputBytes: number;
  readonly signal?: AbortSignal | undefined;
  /** Left out, it is the one that the signal belongs to. */
  readonly owner?: EditorTaskOwner | undefined;
}

type EditorWorkerPort = Pick<
  Worker,
  'postMessage' | 'addEventListener' | 'onmessage' | 'onerror' | 'onmessageerror'
>;

export interface EditorWorkerLease {
  readonly port: EditorWorkerPort;
  /** Fires when the worker has ended, whoever ended it. */
  readonly closed: AbortSignal;
  close(): Promise<void>;
}

interface EditorWorkerQuestion {
  /** For the answer alone; waiting for a turn has limits of its own. */
  readonly timeoutMs: number;
  readonly message: unknown;
  readonly transfer?: readonly Transferable[] | undefined;
  readonly signal?: AbortSignal | undefined;
}

interface EditorWorkerRun<Result> extends EditorWorkerOptions, EditorWorkerQuestion {
  /** Turns the answer into the result, or throws. */
  readonly decode: (answer: unknown) => Result;
}

let lastAnonymousOwner = 0;

/** A worker for several messages. */
export async function acquireEditorWorker(
  kind: EditorWorkerKind,
  { script, inputBytes, signal, owner = getEditorTaskSignalOwner(signal) }: EditorWorkerOptions,
): Promise<EditorWorkerLease> {
  assertEditorRuntimeAdmission();
  if (owner && documentOperationQueue.isBlocked(owner.scope, owner.instance)) {
    throw cancelled('The document is being moved or closed.');
  }
  const { name, viewer, maxInputBytes, priority } = WORKER_KINDS[kind];
  const { maxWorkers, maxSourceBytes } = getPresetViewerDefinition(viewer).resourcePolicy;
  if (maxWorkers < 1) throw new Error('This provider cannot allocate a worker.');

  const lifetime = new AbortController();
  const request = {
    owner: owner ?? createAnonymousOwner(kind),
    kind,
    inputBytes,
    maxInputBytes: Math.min(maxSourceBytes, maxInputBytes),
    priority,
    signal,
  };
  const { value, close } = await editorTaskScheduler.acquire(request, () => {
    const worker = new Worker(script, { type: 'module', name });
    const stop = (): void => {
      worker.terminate();
      lifetime.abort();
    };
    return { value: worker, stop };
  });
  return Object.freeze({ port: value, closed: lifetime.signal, close });
}

/** One message to a worker of its own, and one answer. */
export async function runEditorWorker<Result>(
  kind: EditorWorkerKind,
  { decode, message, transfer, timeoutMs, ...options }: EditorWorkerRun<Result>,
): Promise<Result> {
  if (!Number.isFinite(timeoutMs) || timeoutMs <= 0) {
    throw new RangeError('Editor worker timeout must be a positive finite number.');
  }
  const worker = await acquireEditorWorker(kind, options);
  try {
    return decode(await askEditorWorker(worker, { message, transfer, timeoutMs, signal: options.signal }));
  } finally {
    await worker.close();
  }
}

/** The worker's next answer. Nobody else may ask it meanwhile. */
export async function askEditorWorker(
  { port, closed }: Pick<EditorWorkerLease, 'port' | 'closed'>,
  { message, transfer = [], timeoutMs, signal }: EditorWorkerQuestion,
): Promise<unknown> {
  const ended = AbortSignal.any([closed, ...(signal ? [signal] : [])]);
  const { promise: answer, resolve, reject } = Promise.withResolvers<unknown>();
  const settled = new AbortController();
  const listening = { signal: settled.signal };
  const onEnd = () => reject(cancelled());
  const timer = setTimeout(
    () => reject(timedOut(`Editor worker exceeded the ${timeoutMs} ms limit.`)),
    timeoutMs,
  );
  try {
    port.addEventListener('message', ({ data }) => resolve(data), listening);
    port.addEventListener(
      'error',
      (event) => {
        event.preventDefault(); // the caller tells of it
        reject(new Error(event.message || 'Editor worker failed.'));
      },
      listening,
    );
    port.addEventListener(
      'messageerror',
      () => reject(new Error('Editor worker returned an unreadable response.')),
      listening,
    );
    ended.addEventListener('abort', onEnd, listening);
    if (ended.aborted) onEnd();
    else port.postMessage(message, [...transfer]);
    return await answer;
  } finally {
    clearTimeout(timer);
    settled.abort();
  }
}

/** Work that belongs to no document. */
function createAnonymousOwner(kind: EditorWorkerKind): EditorTaskOwner {
  lastAnonymousOwner += 1;
  return { scope: 'renderer', instance: `${kind}:${lastAnonymousOwner}`, generation: 0 };
}
