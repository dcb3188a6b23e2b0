import { setImmediate as nextTurn, setTimeout as delay } from 'node:timers/promises';
import {
  beginTurnReview,
  disposeWorkspaceEditReview,
  endTurnReview,
  endWorkspaceEditReviewHolds,
  flushWorkspaceEditReviewChanges,
  getLatestWorkspaceEditReviewRequest,
  initializeWorkspaceEditReview,
  isTurnReviewed,
  noteWorkspaceEditReviewPath,
  WORKSPACE_EDIT_REVIEW_FLUSH_DELAY_MS,
} from '#local-api/edit-review/edit-review.ts';
import type { AppWindow, Off, Page, RequestEvent } from '#runtime/port.ts';
import { aiEditBridge } from '#shared/edit-review/ai-edit-bridge.ts';
import { listOf } from '#shared/fields.ts';
import { createKeyedQueue } from '#shared/keyed-queue.ts';
import { answerRequests, tellPage } from '../page-bridge.ts';
import type { ProjectCompanion } from '../projects/sessions/project-close.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';
import type { WindowCompanion } from '../windows/application-windows.ts';
import type { AuthorizeWorkspaceRoot } from '../projects/sessions/sender-workspace-authorization.ts';
import { createQuietTimer } from '../files/watch/quiet-timer.ts';
import type { WorkspaceWatchService } from '../files/watch/workspace-watch-service.ts';

interface EditReviewSetup {
  readonly ipc: TrustedIpcMain;
  readonly windows: { join(companion: WindowCompanion): void };
  readonly projects: { join(companion: ProjectCompanion): void };
  readonly watches: Pick<WorkspaceWatchService, 'subscribeActivity'>;
  readonly authorizeWorkspaceRoot: AuthorizeWorkspaceRoot;
}

interface Review {
  /** By their ids. */
  readonly pages: Map<number, Page>;
  readonly end: Off;
  /** Set while no page follows it. */
  ending?: NodeJS.Timeout;
}

export interface EditReview {
  /** Completes when all later changes in the page's folder can be recognised. */
  follow(page: Page, rootPath: string): Promise<void>;
}

/** An agent may work for hours without a break. */
const LONGEST_REVIEW_WAIT_MS = 10_000;
/** For as long, news of the last changes is on its way, or that a turn has begun. */
const NEWS_MS = 300;
/** What is told later was changed after the turn: on a busy computer, news takes its time. */
const LATE_NEWS_MS = 5_000;
/** A page that loads again asks by then. */
const RELOAD_MS = 30_000;

/**
 * Shows pages what others edit in their folders. That takes the texts of a whole folder, so one is followed from the
 * first page that asks to the last one that leaves.
 */
export function startEditReview(setup: EditReviewSetup): EditReview {
  const { ipc, windows, projects, watches, authorizeWorkspaceRoot } = setup;
  const reviews = new Map<string, Review>();
  /** By turns: a short one is over before the application is ready for its beginning. */
  const turnSteps = createKeyedQueue<string>();

  function begin(rootPath: string): Review {
    const timer = createQuietTimer(
      () => void sendReview(rootPath),
      WORKSPACE_EDIT_REVIEW_FLUSH_DELAY_MS,
      LONGEST_REVIEW_WAIT_MS,
    );
    const stopWatching = watches.subscribeActivity(rootPath, ({ eventType, path }) => {
      if (eventType === 'error') return;
      noteWorkspaceEditReviewPath(rootPath, path);
      timer.touch();
    });
    return {
      pages: new Map(),
      end() {
        stopWatching();
        timer.cancel();
        disposeWorkspaceEditReview(rootPath);
      },
    };
  }

  async function sendReview(rootPath: string, until?: number): Promise<void> {
    try {
      const request = await flushWorkspaceEditReviewChanges(rootPath, until);
      if (request === null) return;
      await nextTurn(); // a large one took its time, and takes as much again to be sent
      for (const page of reviews.get(rootPath)?.pages.values() ?? []) {
        tellPage(page, aiEditBridge.onAiEditReviewUpdated, { rootPath, request });
      }
    } catch (error) {
      console.warn('Unable to flush edit review changes:', error);
    }
  }

  async function follow(page: Page, rootPath: string): Promise<void> {
    const review = reviews.get(rootPath) ?? begin(rootPath);
    reviews.set(rootPath, review);
    clearTimeout(review.ending);
    review.pages.set(page.id, page);
    await initializeWorkspaceEditReview(rootPath);
  }

  /** Gives the folder. Fails when the page has gone meanwhile: nobody would end its review. */
  async function followFor(event: RequestEvent, requested: unknown): Promise<string> {
    const rootPath = await authorizeWorkspaceRoot(event, requested);
    if (event.frame.gone) throw new Error('The page that asked for the review is gone.');
    await follow(event.page, rootPath);
    return rootPath;
  }

  function leave(pageId: number, rootPath: string, mayComeBack = false): void {
    const review = reviews.get(rootPath);
    review?.pages.delete(pageId);
    if (!review || review.pages.size > 0) return;
    clearTimeout(review.ending);
    const end = () => {
      reviews.delete(rootPath);
      review.end();
    };
    if (mayComeBack) review.ending = setTimeout(end, RELOAD_MS).unref();
    else end();
  }

  answerRequests(ipc, aiEditBridge, {
    getLatestAiEditReviewRequest: async (event, { rootPath }) =>
      getLatestWorkspaceEditReviewRequest(await followFor(event, rootPath)),
    reviewTurnEdits(event, { rootPath: requested, turnId: given, isOver, endedAtMs, othersPaths }) {
      const turnId = String(given);
      const begunAt = performance.now() - NEWS_MS;
      return turnSteps.run(turnId, async () => {
        const rootPath = await followFor(event, requested);
        if (!isOver) {
          await endWorkspaceEditReviewHolds(rootPath);
          await sendReview(rootPath, begunAt); // what was changed before belongs to no turn
          beginTurnReview(rootPath, turnId);
          return null;
        }
        if (isTurnReviewed(rootPath, turnId)) {
          await delay(NEWS_MS);
          await endWorkspaceEditReviewHolds(rootPath);
          await sendReview(rootPath);
        }
        return endTurnReview(rootPath, turnId, {
          ...(typeof endedAtMs === 'number' && { until: endedAtMs + LATE_NEWS_MS - performance.timeOrigin }),
          othersPaths: new Set(listOf(othersPaths).map(String)),
        });
      });
    },
  });
  const leaveAll =
    (mayComeBack: boolean) =>
    ({ page }: AppWindow) => {
      for (const rootPath of reviews.keys()) leave(page.id, rootPath, mayComeBack);
    };
  windows.join({ documentGone: leaveAll(true), pageDestroyed: leaveAll(false) });
  projects.join({ name: 'edit-review', closed: (pageId, rootPath) => leave(pageId, rootPath) });
  return Object.freeze({ follow });
}
