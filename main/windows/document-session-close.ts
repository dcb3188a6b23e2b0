import { setTimeout as delay } from 'node:timers/promises';
import type { AppWindow, Dialogs, Off, Page, Refusable } from '#runtime/port.ts';
import {
  documentSessionBridge,
  type DocumentFlushReason,
} from '#shared/documents/document-session-bridge.ts';
import type { NativeTranslator } from '../localization/native-catalog-loader.ts';
import { tellPage } from '../page-bridge.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';
import { createDocumentFlushes, DEFAULT_TIMEOUT_MS, type FlushResult } from './document-flush.ts';

export interface DocumentSessionCloseCoordinator {
  /** From now on the window closes through its gate. */
  attachWindow(window: AppWindow): Off;
  registerIpc(ipc: TrustedIpcMain): void;
  /** Saves the page's open documents for another reason than a close; never fails. */
  requestFlush(page: Page, reason?: DocumentFlushReason, signal?: AbortSignal): Promise<FlushResult>;
  /** A window is about to close, and asks nobody. */
  isAnyClosing(): boolean;
}

interface CloseDependencies {
  dialogs: Pick<Dialogs, 'ask'>;
  /** Stops what runs for the window's folders; false when something did not stop. */
  closeResources(window: AppWindow): Promise<boolean>;
  onCloseCancelled(): void;
  t: NativeTranslator;
  timeoutMs?: number;
}

interface Gate {
  allowClose: boolean;
  closeInProgress: boolean;
  asksUser: boolean;
  /** The page has loaded, and no other document has replaced it since. */
  rendererReady: boolean;
  /** When a script of the page had last to be stopped. */
  stoppedAt: number;
}

const FRESH_START_MS = 60_000;
/** A new browser may have to start first. */
const COME_BACK_MS = 20_000;
/** After that, a page that came back has opened again what the one before could not save. */
const OPEN_AGAIN_MS = 2_000;

/**
 * No window closes before its documents are saved:
 *
 *     close asked ──> save the documents ──> stop the window's tasks ──> close
 *                          │ failed               │ not stopped
 *                     ask the user ──keep──> the window stays open
 */
export function createDocumentSessionCloseCoordinator(
  dependencies: CloseDependencies,
): DocumentSessionCloseCoordinator {
  const { dialogs, t, onCloseCancelled } = dependencies;
  const flushes = createDocumentFlushes(dependencies.timeoutMs ?? DEFAULT_TIMEOUT_MS);
  const gateByPageId = new Map<number, Gate>();

  function attachWindow(window: AppWindow): Off {
    const { page } = window;
    if (gateByPageId.has(page.id)) return () => {};
    const gate: Gate = {
      allowClose: false,
      closeInProgress: false,
      asksUser: false,
      rendererReady: false,
      stoppedAt: -Infinity,
    };
    gateByPageId.set(page.id, gate);
    const documentGone = () => {
      gate.rendererReady = false;
      flushes.abandon(page, 'The renderer stopped before its documents finished saving.');
    };
    const offs = [
      page.on('loaded', () => void (gate.rendererReady = true)),
      page.on('navigating', ({ sameDocument }) => sameDocument || documentGone()),
      page.on('crashed', documentGone),
      page.on('stopped', () => {
        // What stops it again at once would do so for ever, and its user could never turn to something else.
        const isNew = performance.now() - gate.stoppedAt > FRESH_START_MS;
        gate.stoppedAt = performance.now();
        if (isNew) void startAfresh(window, gate);
      }),
      window.on('closing', (event) => onClosing(window, gate, event)),
      window.on('closed', () => {
        flushes.abandon(page, 'The window closed before its documents were saved.');
        detach();
      }),
    ];
    const detach = () => {
      offs.forEach((off) => off());
      gateByPageId.delete(page.id);
    };
    return detach;
  }

  function onClosing(window: AppWindow, gate: Gate, event: Refusable): void {
    if (gate.allowClose) return;
    event.refuse();
    if (gate.closeInProgress) return;
    gate.closeInProgress = true;
    void closeInOrder(window, gate).catch((error: unknown) => {
      gate.closeInProgress = false;
      onCloseCancelled();
      console.error('Unable to coordinate document flush before closing:', error);
    });
  }

  async function closeInOrder(window: AppWindow, gate: Gate): Promise<void> {
    const flush = await flushBeforeClose(window, gate);
    if (window.closed) return;
    if (!flush.ok && !(await confirmLoss(window, gate, flush))) return keepOpen(window, gate, flush);

    const stopped = await dependencies.closeResources(window).catch((error: unknown) => {
      console.error('Unable to stop project resources before closing:', error);
      return false;
    });
    if (window.closed) return;
    if (!stopped) {
      keepOpen(window, gate, flush);
      await dialogs.ask(
        {
          kind: 'warning',
          buttons: [t('native.documentClose.keepOpen')],
          default: 0,
          cancel: 0,
          message: t('native.projectClose.message'),
          detail: t('native.projectClose.detail'),
        },
        window,
      );
      return;
    }
    gate.allowClose = true;
    window.act('close');
  }

  /** An editor that was stopped in the middle of a change never takes another one, though it still has its text. */
  async function startAfresh(window: AppWindow, gate: Gate): Promise<void> {
    const { page } = window;
    const flush = await requestFlush(page, 'page-reload');
    if (window.closed || gate.closeInProgress) return;
    if (!flush.ok) {
      console.error('A page that was stopped stays, since its documents could not be saved:', flush.error);
      return;
    }
    await page.load(page.mainFrame.address).catch((error: unknown) => {
      console.error('A page that was stopped did not load again:', error);
    });
  }

  async function flushBeforeClose({ page }: AppWindow, gate: Gate): Promise<FlushResult> {
    if (!gate.rendererReady || page.destroyed) {
      return { ok: true, kind: null, error: null, requestId: null }; // no page, nothing to save
    }
    const flush = await flushes.request(page, 'app-close');
    if (flush.kind !== 'renderer-unavailable' || !(await comesBack(page))) return flush;
    return flushes.request(page, 'app-close');
  }

  /** Whoever logs out ends all processes at once, also those of the browser. Nobody is there to answer a question then. */
  async function comesBack(page: Page): Promise<boolean> {
    const { promise, resolve } = Promise.withResolvers<boolean>();
    const off = page.on('loaded', () => resolve(true));
    const timer = setTimeout(() => resolve(false), COME_BACK_MS);
    const isBack = await promise;
    off();
    clearTimeout(timer);
    if (isBack) await delay(OPEN_AGAIN_MS);
    return isBack && !page.destroyed;
  }

  async function confirmLoss(window: AppWindow, gate: Gate, flush: FlushResult): Promise<boolean> {
    console.warn('Document flush failed before close:', flush.error);
    gate.asksUser = true;
    try {
      const choice = await dialogs.ask(
        {
          kind: 'warning',
          buttons: [t('native.documentClose.keepOpen'), t('native.documentClose.closeAnyway')],
          default: 0,
          cancel: 0,
          message: t('native.documentClose.message'),
          detail: t('native.documentClose.detail'),
        },
        window,
      );
      return choice === 1;
    } catch (error) {
      sendCloseCancelled(window, flush);
      throw error;
    } finally {
      gate.asksUser = false;
    }
  }

  function keepOpen(window: AppWindow, gate: Gate, flush: FlushResult): void {
    gate.closeInProgress = false;
    sendCloseCancelled(window, flush);
    onCloseCancelled();
  }

  function sendCloseCancelled({ page }: AppWindow, { requestId }: FlushResult): void {
    if (requestId === null) return;
    tellPage(page, documentSessionBridge.onDocumentSessionCloseCancelled, { requestId });
  }

  async function requestFlush(
    page: Page,
    reason: DocumentFlushReason = 'git-auto-commit',
    signal?: AbortSignal,
  ): Promise<FlushResult> {
    if (gateByPageId.get(page.id)?.rendererReady && !page.destroyed) {
      return flushes.request(page, reason, signal);
    }
    const error = 'The workspace renderer is unavailable.';
    return { ok: false, kind: 'renderer-unavailable', error, requestId: null };
  }

  return Object.freeze({
    attachWindow,
    registerIpc: flushes.registerIpc,
    requestFlush,
    isAnyClosing: () =>
      [...gateByPageId.values()].some(({ closeInProgress, asksUser }) => closeInProgress && !asksUser),
  });
}
