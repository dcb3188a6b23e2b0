/*
 * Runs waitForHealth against small local servers and checks how it ends: ready under the app's
 * host, ready only under the server's own, or failed with the reason of the signal.
 */
import type { RequestListener } from 'node:http';
import { expect, test } from 'vitest';
import { openTestServer } from '../test-server.ts';
import { waitForHealth } from './wait-for-health.ts';

async function ask(answer: RequestListener, ending = new AbortController()): Promise<boolean> {
  const url = `${await openTestServer(answer)}/`;
  return waitForHealth({ url, expectStatus: 200, host: 'own.localhost' }, ending.signal);
}

test('a server may take its time: its first answer still counts when others were asked for', async () => {
  let answerFirst: (() => void) | undefined;
  const isKnown = await ask((_, answer) => {
    // The first request stays open until the second one comes, after 1200 ms of silence and a 300
    // ms pause. Its 307 counts as ready because 200 is expected.
    if (answerFirst) answerFirst();
    else answerFirst = () => answer.writeHead(307, { location: '/login' }).end();
  });
  expect(isKnown).toBe(true);
});

test('a server that does not know the host of the app is shown under its own', async () => {
  // The question with own.localhost gets 403, so another one follows without that header, and Node
  // then names the address itself.
  const isOwn = (host?: string) => host?.startsWith('127.0.0.1') === true;
  const answer: RequestListener = ({ headers }, response) =>
    response.writeHead(isOwn(headers.host) ? 200 : 403).end();
  expect(await ask(answer)).toBe(false);
});

test('nobody waits for a server that has ended', async () => {
  const ending = new AbortController();
  const waiting = ask(() => ending.abort(new Error('Process exited with code 1.')), ending);
  await expect(waiting).rejects.toThrow('Process exited with code 1.');
});
