import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { createFakeRuntime } from '#runtime/fake/fake-runtime.ts';
import { createTrustedIpcMain } from '../trusted-ipc.ts';
import { startFeedback } from './feedback.ts';

test.each([
  [201, { ok: true }],
  [302, 'could not accept'], // the page that it leads to would answer 200
  [429, 'could not accept'],
])('of a form service that answers %i, its user learns: %j', async (status, outcome) => {
  const server = createServer((request, response) => {
    request.resume();
    response.writeHead(request.method === 'POST' ? status : 200, { location: '/thanks' }).end();
  }).listen(0, '127.0.0.1');
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  await once(server, 'listening');
  const { runtime, openPage } = createFakeRuntime({ folder: makeTestFolder(), started: true });
  startFeedback({
    ipc: createTrustedIpcMain(runtime.requests, runtime.pageAddress('index.html')),
    buildInfo: { version: '1.4.2' },
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
  });
  const page = await openPage();
  const submission = { message: 'More plants!', email: 'ada@example.org', locale: 'en' };
  const answer = page.request('feedback:submit', submission);
  if (typeof outcome === 'string') await expect(answer).rejects.toThrow(outcome);
  else expect(await answer).toEqual(outcome);
});
