/*
 * Checks which state a session shows when runtime messages, answers and refusals arrive in an
 * awkward order. `open` builds a session on a fake controller and subscribes, which sets off the
 * first start. The tests then push states through `tell`, or hold back and reject answers, and
 * read what the session shows.
 */
import { expect, test, vi } from 'vitest';
import type { AppPreviewResult } from '#shared/previews/app-preview-result.ts';
import type { AppPreviewController } from '../../core/app-preview.ts';
import { createAppPreviewSession } from './app-preview-session.ts';

const PATH = 'shop.marrovekapp';

function open(start: AppPreviewController['start']) {
  let tell: (state: AppPreviewResult) => void = () => {};
  const session = createAppPreviewSession(
    {
      start,
      stop: async () => state(1, 9, 'stopped'),
      subscribeRuntime(listener) {
        tell = listener;
        return () => {};
      },
    },
    PATH,
  );
  session.subscribe(() => {});
  // Looks `tell` up at each call, so it reaches the listener that the session has registered.
  return { session, tell: (next: AppPreviewResult) => tell(next) };
}
const state = (generation: number, sequence: number, status: AppPreviewResult['status']) =>
  ({ path: PATH, runtimeId: `run ${generation}`, generation, sequence, status }) as AppPreviewResult;

test('what arrives late from an app does not replace what is newer', async () => {
  const { session, tell } = open(async () => state(2, 3, 'running'));
  await vi.waitFor(() => expect(session.getState().status).toBe('running'));
  // The session is at generation 2, sequence 3. These are an earlier generation, a lower sequence
  // and an equal one, and none counts as newer.
  for (const late of [state(1, 7, 'stopped'), state(2, 2, 'starting'), state(2, 3, 'error')]) tell(late);
  // Another path is ignored before its order is noted, or generation 3 would already be taken
  // below.
  tell({ ...state(3, 1, 'error'), path: 'other.marrovekapp' });
  expect(session.getState().status).toBe('running');
  tell(state(3, 1, 'starting'));
  expect(session.getState().status).toBe('starting');
});

test('an app that was stopped while it started stays so, and a refusal is no error', async () => {
  // Settled by hand, so that the stop is over before the start answers.
  const answer = Promise.withResolvers<AppPreviewResult>();
  const stopped = open(() => answer.promise).session;
  await stopped.stop();
  answer.resolve(state(1, 3, 'running'));
  const refused = open(() => Promise.reject(new Error('App preview was cancelled.'))).session;
  await vi.waitFor(() => expect(refused.getState()).toMatchObject({ status: 'stopped', error: null }));
  expect(stopped.getState().status).toBe('stopped');
});

test('an app that runs is still shown so when its user refuses to start it anew', async () => {
  const start = vi.fn(async () => state(1, 1, 'running'));
  const { session } = open(start);
  await vi.waitFor(() => expect(session.getState().status).toBe('running'));
  start.mockRejectedValue(new Error('App preview was cancelled.'));
  session.run();
  // `run` sets this before it first waits, so no waiting is needed here.
  expect(session.getState().status).toBe('starting');
  await vi.waitFor(() => expect(session.getState().status).toBe('running'));
});

test('an app that is started again while it still stops is shown as it starts', async () => {
  // This start never answers, so only the answer to the stop could change the status.
  const { session } = open(() => new Promise(() => {}));
  const stopping = session.stop();
  session.run();
  await stopping;
  expect(session.getState().status).toBe('starting');
});
