/*
 * Takes one sign-in callback through a real local server, from refused requests to the closed
 * port. The order matters: refusals come first because they leave the server waiting, then
 * mayAnswer holds the accepted callback open while a second one asks. Only letAnswer lets the
 * first finish, after which the remaining connections end.
 */
import { connect } from 'node:net';
import { expect, test } from 'vitest';
import { startLoopbackCallbackServer } from './loopback-callback-server.ts';

test('one callback is taken, and only the one that is expected', async () => {
  const { promise: mayAnswer, resolve: letAnswer } = Promise.withResolvers<boolean>();
  const taken: string[] = [];
  const { redirectUri } = await startLoopbackCallbackServer({
    t: (id) => id,
    isExpectedCallback: ({ searchParams }) => searchParams.get('state') === 'mine',
    onCallback(address) {
      taken.push(address.href);
      return mayAnswer;
    },
  });
  const { origin, port } = new URL(redirectUri);
  const ask = async (address: string, init = {}) => {
    const response = await fetch(address, { ...init, headers: { connection: 'keep-alive' } });
    return [response.status, await response.text()];
  };
  const idle = connect(Number(port), '127.0.0.1'); // a browser keeps one ready
  const ended = new Promise((resolve) => void idle.once('close', resolve));

  expect(await ask(`${origin}/favicon.ico?state=mine`)).toEqual([404, expect.stringContaining('recognized')]);
  expect(await ask(`${redirectUri}?state=mine`, { method: 'POST' })).toEqual([404, expect.anything()]);
  // The state is right, but 8192 digits plus the path exceed the limit of 8 * 1024 characters.
  expect(await ask(`${redirectUri}?state=mine&code=${'1'.repeat(8192)}`)).toEqual([404, expect.anything()]);
  expect(await ask(`${redirectUri}?state=other`)).toEqual([400, expect.stringContaining('did not match')]);

  // Accepting a callback stops the server from taking new connections, so this one must be open
  // beforehand to get its 409.
  const late = connect(Number(port), '127.0.0.1'); // was there before the callback, and asks after it
  await new Promise((resolve) => void late.once('connect', resolve));
  const callback = ask(`${redirectUri}?state=mine&code=1`);
  // Waits until the first callback is accepted; otherwise the late request could be taken in its
  // place.
  await expect.poll(() => taken).toEqual([`${redirectUri}?state=mine&code=1`]);
  const answer = new Promise((resolve) => void late.once('data', (data) => resolve(String(data))));
  late.write(`GET /auth/callback?state=mine&code=2 HTTP/1.1\r\nHost: 127.0.0.1\r\n\r\n`);
  expect(await answer).toContain('409');

  letAnswer(true);
  expect(await callback).toEqual([200, expect.stringContaining('native.cloudSignIn.completed')]);
  // This connection never asked anything, so it ends when the server closes all connections after
  // the accepted response.
  await ended;
  expect(taken).toHaveLength(1);
  await expect(ask(redirectUri)).rejects.toThrow();
});
