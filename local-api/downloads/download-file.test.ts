/*
 * Runs downloadFile against a local server whose answer each test writes itself. The helper passes
 * a made-up address with a fetch that goes to the local server, and takes both the digest and the
 * size limit from the expected content. So only an answer with exactly these bytes gets through,
 * and the other tests look for the error that stops theirs.
 */
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { openTestServer } from '#local-api/test-server.ts';
import { downloadFile } from './download-file.ts';

const CONTENT = 'all of the agent';

/** Asks a server on this computer in place of the real one. */
async function download(
  answer: (response: ServerResponse) => void,
  { signal = new AbortController().signal, silenceMs = 30_000 } = {},
) {
  const address = await openTestServer((_, response) => answer(response));
  const destination = path.join(makeTestFolder(), 'artifact.tgz');
  const digest = createHash('sha512').update(CONTENT).digest('base64');
  await downloadFile({ url: 'https://agents.example/agent.tgz', algorithm: 'sha512', digest }, destination, {
    signal,
    // The options must be passed on: they carry the signal that stops the request and the refusal
    // of redirects.
    fetch: (_, options) => fetch(address, options),
    maxBytes: CONTENT.length,
    silenceMs,
  });
  return readFileSync(destination, 'utf8');
}

test('a file arrives whole', async () => {
  expect(await download((response) => response.end(CONTENT))).toBe(CONTENT);
});

// “not of the agent” has 16 characters like the content, so it passes the size limit and fails at
// the digest. One character more makes 17 and fails at the limit.
test.each<[string, string, (response: ServerResponse) => void]>([
  ['another file', 'not the one', (response) => response.end('not of the agent')],
  ['a file that is too large', 'too large', (response) => response.end(`${CONTENT}!`)],
  ['nothing', 'answered 404', (response) => response.writeHead(404).end()],
  ['another address', 'failed', (response) => response.writeHead(302, { location: '/' }).end(CONTENT)],
  [
    'half of it',
    'terminated',
    (response) => {
      // With 16 bytes announced and the connection closed after 3, reading the body fails before
      // any digest is compared.
      response.writeHead(200, { 'content-length': CONTENT.length });
      response.write('all', () => response.destroy());
    },
  ],
])('%s does not pass for the agent', async (_, reason, answer) => {
  await expect(download(answer)).rejects.toThrow(reason);
});

test('a server that falls silent ends the download', async () => {
  // The answer is never ended. The 3 bytes restart the 200 ms, which then run out.
  const downloading = download((response) => response.write('all'), { silenceMs: 200 });
  await expect(downloading).rejects.toThrow('silent');
});

test('a download that is not wanted any more ends at once', async () => {
  const canceller = new AbortController();
  const reason = new Error('Not wanted.');
  const answer = (response: ServerResponse) => {
    response.write('all');
    canceller.abort(reason);
  };
  // The controller itself serves as the options: its signal is read, and silenceMs keeps its
  // default.
  const downloading = download(answer, canceller);
  await expect(downloading).rejects.toBe(reason);
});
