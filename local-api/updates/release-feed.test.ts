/*
 * Lets the reader fetch from a small local server whose answers are signed here with fresh Ed25519
 * keys. `offer` builds such an answer, `read` serves it to the reader, and the cases change one
 * thing at a time: the key, the text, the release or the response itself. The reader has to refuse
 * these with the expected reason, and hand on the caller's reason when it is called off.
 */
import { generateKeyPairSync, sign, type KeyObject } from 'node:crypto';
import type { ServerResponse } from 'node:http';
import { expect, test } from 'vitest';
import { createDesktopTarget } from '#shared/desktop/platform-contract.ts';
import { openTestServer } from '../test-server.ts';
import { readReleaseFeed } from './release-feed.ts';

const maker = generateKeyPairSync('ed25519');
const later = generateKeyPairSync('ed25519');
const publicKeys = [maker, later].map(({ publicKey }) =>
  publicKey.export({ format: 'der', type: 'spki' }).toString('base64'),
);
const artifact = {
  platform: 'linux',
  arch: 'x64',
  kind: 'appimage',
  updateTrack: 'appimage',
  name: 'marrovek-1.5.0-linux-x64.tar.zst',
  bytes: 7,
  sha256: '0a'.repeat(32),
  security: { kind: 'linux' },
};
const release = { channel: 'stable', version: '1.5.0', tag: 'v1.5.0', artifact };

async function read(answer: (response: ServerResponse) => void, signal = new AbortController().signal) {
  const url = `${await openTestServer((_, response) => answer(response))}/latest`;
  const target = createDesktopTarget({ platform: 'linux', arch: 'x64' });
  return readReleaseFeed({ url, publicKeys, channel: 'stable', target }, signal);
}

/**
 * Signs `given` but sends `sent`. They are the same text unless a case passes another, as if it
 * had been changed on the way.
 */
function offer(given: object, key: KeyObject = maker.privateKey, sent = given): string {
  const signature = sign(null, Buffer.from(JSON.stringify(given)), key).toString('base64');
  return JSON.stringify({ release: JSON.stringify(sent), signature });
}

test.each([maker, later])('each key of the maker can sign a release', async ({ privateKey }) => {
  const found = await read((response) => response.end(offer(release, privateKey)));
  expect(found).toMatchObject({ version: '1.5.0', artifact: { bytes: 7 } });
});

// The reasons show how far each answer gets: a page that is no record fails while it is read, `{}`
// is a record but has no signature that fits, and only signed releases reach the check of channel
// and system. 100,000 characters are over the limit of 65,536, and the 302 fails because redirects
// are not followed.
test.each<[string, string | RegExp, (response: ServerResponse) => void]>([
  [
    'another key',
    'not signed',
    (response) => response.end(offer(release, generateKeyPairSync('ed25519').privateKey)),
  ],
  [
    'a changed text',
    'not signed',
    (response) => response.end(offer(release, undefined, { ...release, version: '9.9.9' })),
  ],
  ['no record', 'can’t be reached', (response) => response.end('<html>Please log in</html>')],
  ['no release', 'not signed', (response) => response.end('{}')],
  [
    'a release of another channel',
    'for others',
    (response) => response.end(offer({ ...release, channel: 'internal' })),
  ],
  [
    'a release for another system',
    'for others',
    (response) => response.end(offer({ ...release, artifact: { ...artifact, arch: 'arm64' } })),
  ],
  [
    'a file with a path',
    'safe filename',
    (response) => response.end(offer({ ...release, artifact: { ...artifact, name: '../../evil' } })),
  ],
  ['too much', 'too long', (response) => response.end('x'.repeat(100_000))],
  ['an error', 'answered 503', (response) => response.writeHead(503).end()],
  ['another address', 'can’t be reached', (response) => response.writeHead(302, { location: '/' }).end()],
])('%s offers nothing', async (_, reason, answer) => {
  await expect(read(answer)).rejects.toThrow(reason);
});

test('nobody waits for a silent server who does not want to', async () => {
  const canceller = new AbortController();
  const reason = new Error('The application quits.');
  // The very same object, not an error around it: the request is called off once it has reached
  // the server, which never answers.
  await expect(read(() => canceller.abort(reason), canceller.signal)).rejects.toBe(reason);
});
