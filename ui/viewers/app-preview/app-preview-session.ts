import { describeError } from '#shared/describe-error.ts';
import type { AppPreviewResult } from '#shared/previews/app-preview-result.ts';
import type { AppPreviewController } from '../../core/app-preview.ts';
import { createStateStore, type StateSource } from '../../core/state-store.ts';

export interface AppPreviewViewState {
  readonly status: 'idle' | AppPreviewResult['status'];
  /** The last that was heard of the app. */
  readonly runtime: AppPreviewResult | null;
  readonly error: {
    /** The host can't run apps, or something has failed. */
    readonly code: 'unavailable' | 'start-failed';
    readonly detail: string | null;
  } | null;
  readonly logs: string;
}

/** An app as one viewer sees it. It starts when somebody begins to look, and goes on when nobody does any more. */
export interface AppPreviewSession extends StateSource<AppPreviewViewState> {
  run(): void;
  restart(): void;
  stop(): Promise<void>;
  refreshLogs(): Promise<void>;
}

const IDLE: AppPreviewViewState = { status: 'idle', runtime: null, error: null, logs: '' };

export function createAppPreviewSession(apps: AppPreviewController | null, path: string): AppPreviewSession {
  const store = createStateStore<AppPreviewViewState>(IDLE, follow);
  const order = createStateOrder();
  /** Only the answer to the latest request counts. */
  let request = 0;

  function follow(): () => void {
    const unsubscribe = apps?.subscribeRuntime?.((result) => {
      if (result.path === path && order.admits(result)) show(result);
    });
    void activate('start');
    return () => {
      request += 1;
      unsubscribe?.();
    };
  }

  function show(runtime: AppPreviewResult): void {
    const { status, message, logs } = runtime;
    const error = status === 'error' ? ({ code: 'start-failed', detail: message } as const) : null;
    store.replace({ status, runtime, error, logs: logs ?? '' });
  }

  async function activate(intent: 'start' | 'restart'): Promise<void> {
    if (!apps) {
      store.set({ status: 'error', runtime: null, error: { code: 'unavailable', detail: null } });
      return;
    }
    const own = ++request;
    store.set({ status: 'starting', error: null });
    try {
      const result = await (intent === 'restart' && apps.restart
        ? apps.restart(path)
        : startOnce(apps, path));
      if (own !== request) return;
      order.take(result);
      show(result);
    } catch (error) {
      if (own !== request) return;
      const detail = describeError(error);
      // The user has said no to the question whether it may run. If it runs already, it still does.
      const isRunning = store.getState().runtime?.status === 'running';
      if (/cancel/i.test(detail)) store.set({ status: isRunning ? 'running' : 'stopped', error: null });
      else {
        store.set({ status: 'error', error: { code: 'start-failed', detail } });
        await refreshLogs();
      }
    }
  }

  async function stop(): Promise<void> {
    if (!apps?.stop) return;
    const own = ++request;
    try {
      const runtime = await apps.stop(path);
      if (own === request)
        store.replace({ status: 'stopped', runtime, error: null, logs: runtime.logs ?? '' });
    } catch (error) {
      if (own === request)
        store.set({ status: 'error', error: { code: 'start-failed', detail: describeError(error) } });
    }
  }

  async function refreshLogs(): Promise<void> {
    if (!apps?.getLogs) return;
    store.set({ logs: await apps.getLogs(path).catch(describeError) });
  }

  return Object.freeze({
    getState: store.getState,
    subscribe: store.subscribe,
    run: () => void activate('start'),
    restart: () => void activate('restart'),
    stop,
    refreshLogs,
  });
}

/** Drops what arrives late: states of an earlier runtime, and older states of this one. */
function createStateOrder() {
  let generation = 0;
  let runtimeId: string | null = null;
  let sequence = -1;

  function take(result: AppPreviewResult): void {
    generation = Math.max(generation, result.generation ?? 0);
    runtimeId = result.runtimeId ?? null;
    sequence = result.sequence ?? 0;
  }

  function admits(result: AppPreviewResult): boolean {
    const isOfThis = runtimeId !== null && result.runtimeId === runtimeId;
    const isNext = isOfThis ? (result.sequence ?? 0) > sequence : (result.generation ?? 0) > generation;
    if (isNext) take(result);
    return isNext;
  }

  return { take, admits };
}

const pendingStarts = new WeakMap<AppPreviewController, Map<string, Promise<AppPreviewResult>>>();

/** Two viewers of one app send one request, and the user is asked one question. */
function startOnce(apps: AppPreviewController, path: string): Promise<AppPreviewResult> {
  const starts = pendingStarts.get(apps) ?? new Map<string, Promise<AppPreviewResult>>();
  pendingStarts.set(apps, starts);
  const pending = starts.get(path);
  if (pending) return pending;
  const started = apps.start(path).finally(() => starts.delete(path));
  starts.set(path, started);
  return started;
}
