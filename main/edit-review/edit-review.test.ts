/*
 * Runs the edit review on a real folder with a real watch service and fake pages, so a written
 * file travels from watcher to flush to page message. The callbacks that the service registers are
 * handed back, and calling them plays a page that goes or a project that closes. One test covers
 * how long a folder stays followed, the other which changes count towards a turn.
 */
import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { createFakeRuntime } from '#runtime/fake/fake-runtime.ts';
import type { ProjectCompanion } from '../projects/sessions/project-close.ts';
import type { WindowCompanion } from '../windows/application-windows.ts';
import { startEditReview } from './edit-review.ts';
import { createWorkspaceWatchService } from '../files/watch/workspace-watch-service.ts';

/**
 * Both companions are read as this returns, so they must have been joined before startEditReview
 * came back; otherwise the tests would hold the empty objects.
 */
async function startReview() {
  const rootPath = makeTestFolder();
  const plan = path.join(rootPath, 'plan.md');
  await writeFile(plan, 'old');
  const fake = createFakeRuntime();
  const watches = createWorkspaceWatchService();
  onTestFinished(watches.closeAll);
  let window: WindowCompanion = {};
  let project: Partial<ProjectCompanion> = {};
  const { follow } = startEditReview({
    ipc: fake.runtime.requests,
    windows: { join: (companion) => void (window = companion) },
    projects: { join: (companion) => void (project = companion) },
    watches,
    authorizeWorkspaceRoot: async () => rootPath,
  });
  return { rootPath, plan, fake, watches, window, project, follow };
}

test('a folder is followed from the first page that asks for edits to the last one that leaves', async () => {
  const { rootPath, plan, fake, watches, window, project, follow } = await startReview();
  const [page, other] = [await fake.openPage(), await fake.openPage()];
  expect(watches.getWatcherCount()).toBe(0);

  const ask = { rootPath };
  await follow(page.page, rootPath); // as a terminal does before its shell starts
  expect(await other.request('ai-edit-review:get-latest', ask)).toBeNull();
  await writeFile(plan, 'by an agent');
  const review = { rootPath, request: { files: [{ path: 'plan.md', status: 'modified' }] } };
  await vi.waitFor(() => expect(other.received).toMatchObject([{ payload: review }]));
  expect(page.received).toEqual(other.received);

  // The other page still follows, so the review goes on. With no page left, the watcher would stay
  // for the 30 seconds a reload is given.
  window.documentGone?.(fake.runtime.windowOf(page.page)!);
  expect(await other.request('ai-edit-review:get-latest', ask)).toMatchObject(review.request);
  project.closed?.(other.page.id, rootPath);
  expect(watches.getWatcherCount()).toBe(0);
});

test('what an agent changes before the page tells of its turn stands below the answer, what was there earlier does not', async () => {
  const { rootPath, fake, watches, follow } = await startReview();
  const page = await fake.openPage();
  await follow(page.page, rootPath);
  const noticed = new Set<string | null>();
  watches.subscribeActivity(rootPath, ({ path: changed }) => void noticed.add(changed));
  let now = performance.now();
  vi.spyOn(performance, 'now').mockImplementation(() => now);
  onTestFinished(() => void vi.restoreAllMocks());
  // If the clock starts at t, earlier.md is noticed at t, plan.md at t + 500, and the turn is
  // announced at t + 600. The service takes off 300 ms, so the turn's beginning, t + 300, falls
  // between them.
  for (const [name, by, restMs] of [
    ['earlier.md', 'a script', 500],
    ['plan.md', 'the agent', 100],
  ] as const) {
    await writeFile(path.join(rootPath, name), `by ${by}`);
    await vi.waitUntil(() => noticed.has(name));
    now += restMs;
  }
  const turn = { rootPath, turnId: 'turn' };
  void page.request('ai-edit-review:turn', { ...turn, isOver: false }); // over before this is answered
  // Arrays must match in length too, so earlier.md in the answer would fail this.
  expect(await page.request('ai-edit-review:turn', { ...turn, isOver: true })).toMatchObject({
    files: [{ path: 'plan.md' }],
  });
});
