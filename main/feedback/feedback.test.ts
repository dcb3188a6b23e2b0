/*
 * Sends a submission from a fake page through the request bridge to a local HTTP server, and
 * checks what the page learns from the status. An outcome given as text stands for a rejection
 * with that message.
 */
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { openTestServer } from '#local-api/test-server.ts';
import { createFakeRuntime } from '#runtime/fake/fake-runtime.ts';
import { createTrustedIpcMain } from '../trusted-ipc.ts';
import { startFeedback } from './feedback.ts';

test.each([
  [201, { ok: true }],
  [302, 'could not accept'], // the page that it leads to would answer 200
  [429, 'could not accept'],
])('of a form service that answers %i, its user learns: %j', async (status, outcome) => {
  const address = await openTestServer((request, response) => {
    request.resume();
    // Any method but POST gets 200, so a followed redirect, which turns into a GET after 302,
    // would look like success and fail the second case.
    response.writeHead(request.method === 'POST' ? status : 200, { location: '/thanks' }).end();
  });
  const { runtime, openPage } = createFakeRuntime({ folder: makeTestFolder(), started: true });
  startFeedback({
    ipc: createTrustedIpcMain(runtime.requests, runtime.pageAddress('index.html')),
    buildInfo: { version: '1.4.2' },
    address: `${address}/`,
  });
  const page = await openPage();
  const submission = { message: 'More plants!', email: 'ada@example.org', locale: 'en' };
  const answer = page.request('feedback:submit', submission);
  if (typeof outcome === 'string') await expect(answer).rejects.toThrow(outcome);
  else expect(await answer).toEqual(outcome);
});
