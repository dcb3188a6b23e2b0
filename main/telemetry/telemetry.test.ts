/*
 * Checks the way from a page's request to an HTTP request, against a real server on this computer.
 * The first test starts the whole feature on a fake runtime and answers the notice as a page
 * would. The second calls the transport alone and sorts its outcome for several statuses by the
 * error code, as the service does.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { json } from 'node:stream/consumers';
import { expect, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { openTestServer } from '#local-api/test-server.ts';
import { createFakeRuntime } from '#runtime/fake/fake-runtime.ts';
import { codeOf } from '#shared/coded-error.ts';
import { resolveDesktopBuildIdentity } from '#shared/desktop/desktop-build-identity.ts';
import { createTrustedIpcMain } from '../trusted-ipc.ts';
import { startTelemetry } from './telemetry.ts';
import { createTelemetryHttpTransport, TELEMETRY_REFUSED } from './telemetry-http-transport.ts';

/** A server on this computer that takes usage data, and answers with a status. */
async function serve(status: number) {
  // Filled by reference while requests come in, so a test can look at it at any time.
  const received: { address: string; schema: unknown; body: unknown }[] = [];
  const answer = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const { url = '', headers } = request;
    received.push({
      address: url,
      schema: headers['x-marrovek-telemetry-schema'],
      body: await json(request),
    });
    // The location makes a 302 a true redirect; the other statuses ignore it.
    response.writeHead(status, { location: '/elsewhere' }).end();
  };
  const address = await openTestServer((request, response) => void answer(request, response));
  return { address, received };
}

test('an installation is counted as soon as its user allows it', async () => {
  const { address, received } = await serve(202);
  const folder = makeTestFolder();
  // Packaged here and "stable" below are both needed, or the service would hold telemetry
  // ineligible and send nothing.
  const { runtime, openPage } = createFakeRuntime({ folder, packaged: true, started: true });
  // The window stub ignores its listener, so no focus is ever reported: the events below can come
  // from the set-level request alone.
  startTelemetry({
    runtime,
    ipc: createTrustedIpcMain(runtime.requests, runtime.pageAddress('index.html')),
    buildInfo: resolveDesktopBuildIdentity({
      baseVersion: '1.4.2',
      channel: 'stable',
      commitSha: 'c0ffee00'.repeat(5),
      buildNumber: 7,
    }),
    userDataPath: folder,
    windows: { join: () => {} },
    address,
  });
  const page = await openPage();
  expect(await page.request('telemetry:get-state')).toMatchObject({ noticeRequired: true });
  expect(await page.request('telemetry:set-level', { level: 'basic' })).toMatchObject({ enabled: true });
  // The page gets its answer without waiting for the delivery, which runs on a timer of its own.
  await vi.waitFor(() => expect(received).toHaveLength(1));
  // Both events of the first day travel in one request, and the schema version is in the header as
  // text and in the body as a number.
  expect(received).toMatchObject([
    {
      address: '/v1/desktop/events',
      schema: '2',
      body: {
        schema_version: 2,
        events: [{ event: 'desktop_first_run' }, { event: 'desktop_daily_active' }],
      },
    },
  ]);
  // A level the service doesn't know reaches the page as a rejected request.
  await expect(page.request('telemetry:set-level', { level: 'all' })).rejects.toThrow('Unsupported');
});

// A 302 is "away" because fetch rejects the redirect before any status is looked at. A 400 is the
// one here that would make the service drop its events.
test.each([
  [204, 'taken'],
  [302, 'away'],
  [400, 'refused'],
  [429, 'away'],
  [503, 'away'],
])('of a server that answers %i, the events count as %s', async (status, expected) => {
  const { address, received } = await serve(status);
  // An empty batch will do, since the transport doesn't look at the events.
  const outcome = await createTelemetryHttpTransport(address)([], new AbortController().signal).then(
    () => 'taken',
    (error: unknown) => (codeOf(error) === TELEMETRY_REFUSED ? 'refused' : 'away'),
  );
  expect(outcome).toBe(expected);
  // The redirect was not followed and the transport made no second attempt; trying again is the
  // service's part.
  expect(received).toHaveLength(1);
});
