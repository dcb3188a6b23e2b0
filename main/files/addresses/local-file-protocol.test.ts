/*
 * Exercises the protocol handler end to end: real files are written to a temporary folder, a
 * capability is issued for one of them, and a fake page fetches the resulting address. The folder,
 * the page and the handler are made anew for each test, while the capability store and the mock
 * that says whether a folder is open are shared. Most tests therefore write a file, build its
 * address with addressOf and compare the answer that load returns; those about streaming call
 * page.fetch themselves to keep the body unread.
 */
import {
  mkdir,
  mkdtemp,
  readdir,
  readlink,
  realpath,
  rm,
  symlink,
  truncate,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFakeRuntime } from '#runtime/fake/fake-runtime.ts';
import type { FakePage } from '#runtime/fake/fake-page.ts';
import { buildLocalFileCapabilityUrl } from './local-file-address.ts';
import { createLocalFileCapabilityStore } from './local-file-capabilities.ts';
import { registerLocalFileProtocol } from './local-file-protocol.ts';

let root: string;
let page: FakePage;
const capabilities = createLocalFileCapabilityStore();
const isOpenWorkspaceRoot = vi.fn<(root: string) => boolean>();

beforeEach(async () => {
  // The handler asks about the canonicalized root and the mock compares with ===, so links must be
  // resolved here too. On macOS the temporary folder is itself reached through a link.
  root = await realpath(await mkdtemp(path.join(tmpdir(), 'marrovek-local-files-')));
  const fake = createFakeRuntime({ started: true });
  // The reset also drops the return values that the test of the closing folder sets, which would
  // otherwise refuse requests in later tests.
  isOpenWorkspaceRoot.mockReset().mockImplementation((folder) => folder === root);
  registerLocalFileProtocol({
    session: fake.runtime.session('default'),
    capabilities,
    isOpenWorkspaceRoot,
    applicationUrl: fake.runtime.pageAddress('index.html'),
  });
  page = await fake.openPage();
});
afterEach(() => rm(root, { recursive: true, force: true }));

type Issue = Parameters<typeof capabilities.issue>[0];

/**
 * Issues a capability in the shared store and builds the address around its token; fields in
 * `more` replace the defaults. The file need not exist yet, as it is opened only on request.
 */
function addressOf(relativePath: string, more: Partial<Issue> = {}): string {
  const request = {
    senderId: 1,
    rootPath: root,
    relativePath,
    scope: 'exact',
    purpose: 'file-preview',
  } as const;
  const issue: Issue = { ...request, ...more };
  return buildLocalFileCapabilityUrl({ ...issue, token: capabilities.issue(issue) });
}

/** The status, the body and the headers that tell how much was sent. */
async function load(address: string, { method = 'GET', range = '', origin = '', use = '' } = {}) {
  // An option left empty adds no header at all, so the default is a plain request without a range
  // or an origin.
  const headers = {
    ...(range && { range }),
    ...(origin && { origin }),
    ...(use && { 'sec-fetch-dest': use }),
  };
  const response = await page.fetch(address, { method, headers });
  return {
    status: response.status,
    body: await response.text(),
    length: response.headers.get('content-length'),
    range: response.headers.get('content-range'),
    headers: response.headers,
  };
}

// The file's last byte has index 9. A suffix of 500 is cut to the whole file, a start at 10 lies
// just past the end and gives 416, and HEAD ignores the range because the handler drops it. Fields
// absent from a row, as with POST, are not compared.
test.each([
  ['GET', '', { status: 200, body: '0123456789', length: '10', range: null }],
  ['GET', 'bytes=2-4', { status: 206, body: '234', length: '3', range: 'bytes 2-4/10' }],
  ['GET', 'bytes=-500', { status: 206, body: '0123456789', length: '10', range: 'bytes 0-9/10' }],
  ['GET', 'bytes=10-', { status: 416, body: '', length: null, range: 'bytes */10' }],
  ['HEAD', '', { status: 200, body: '', length: '10', range: null }],
  ['HEAD', 'bytes=2-4', { status: 200, body: '', length: '10', range: null }],
  ['POST', '', { status: 405, body: 'Method not allowed' }],
])('%s of ten bytes with the range "%s"', async (method, range, answer) => {
  // The space and the # test the escaping: a bare # would start a fragment and cut the name short.
  await writeFile(path.join(root, 'digits 1#2.txt'), '0123456789');
  expect(await load(addressOf('digits 1#2.txt'), { method, range })).toMatchObject(answer);
});

test('an empty file is served whole and has no ranges', async () => {
  await writeFile(path.join(root, 'empty.txt'), '');
  const address = addressOf('empty.txt');
  expect(await load(address)).toMatchObject({ status: 200, length: '0' });
  // Even byte 0 does not exist in an empty file, so the open range from 0 cannot be satisfied.
  expect(await load(address, { range: 'bytes=0-' })).toMatchObject({ status: 416, range: 'bytes */0' });
});

test('an HTML preview loads what lies in its folder, fonts included, and nothing else', async () => {
  await mkdir(path.join(root, 'site/fonts'), { recursive: true });
  await writeFile(path.join(root, 'site/index.html'), 'page');
  await writeFile(path.join(root, 'site/fonts/a.woff2'), 'font');
  await writeFile(path.join(root, 'secret.txt'), 'secret');
  await symlink(path.join(root, 'secret.txt'), path.join(root, 'site/link.txt'));
  const address = addressOf('site/index.html', { scope: 'directory' });
  // Only the name changes and the token stays, which shows what a single capability of directory
  // scope covers.
  const near = (place: string) => address.replace('index.html', place);

  const font = await load(near('fonts/a.woff2'), { origin: 'null', use: 'font' });
  expect(font).toMatchObject({ status: 200, body: 'font' });
  expect(font.headers.get('access-control-allow-origin')).toBe('null');
  expect(font.headers.get('content-type')).toBe('font/woff2');
  // A script could send elsewhere what it reads.
  expect((await load(near('fonts/a.woff2'), { origin: 'null', use: 'empty' })).status).toBe(403);
  // Plain dot segments would be collapsed while the URL is parsed. Encoded, the path is
  // site/fonts/../../secret.txt, which ends at secret.txt, outside site, and no capability covers
  // it.
  expect((await load(near('fonts%2F..%2F..%2Fsecret.txt'))).status).toBe(403);
  // The link's own name lies within the folder, so the capability matches; the refusal comes only
  // when the file is opened, hence 404 and not 403.
  expect((await load(near('link.txt'))).status).toBe(404);
  expect((await load(near('fonts'))).status).toBe(404);
});

test('a page goes without a picture that could not be drawn, so that the rest of it is seen', async () => {
  const sizes = (width: number, height: number) => {
    const png = Buffer.alloc(24);
    // In latin1 \x89 is a single byte. UTF-8 would write two and shift the letters after it.
    png.write('\x89PNG', 'latin1');
    png.writeUInt32BE(width, 16);
    png.writeUInt32BE(height, 20);
    return png;
  };
  // With a segment in front of the frame, the size does not stand at the start of the file, and
  // the reader has to pass over this one to find it.
  const notes = Buffer.from([0xff, 0xe1, 0, 4, 0, 0]);
  const frame = Buffer.from([0xff, 0xc2, 0, 17, 8, 0x4e, 0x20, 0x4e, 0x20, 3]); // 20,000 points each way
  await writeFile(path.join(root, 'huge.png'), sizes(20_000, 20_000));
  await writeFile(path.join(root, 'usual.png'), sizes(4_000, 3_000));
  await writeFile(path.join(root, 'huge.jpg'), Buffer.concat([Buffer.from([0xff, 0xd8]), notes, frame]));
  await writeFile(path.join(root, 'empty.png'), '');
  // No index.html is written; its address only lends its token to the pictures beside it.
  const address = addressOf('index.html', { scope: 'directory' });
  const statusOf = async (name: string) => (await load(address.replace('index.html', name))).status;
  expect(await Promise.all(['huge.png', 'huge.jpg', 'usual.png', 'empty.png'].map(statusOf))).toEqual([
    413, 413, 200, 200,
  ]);
  expect((await load(addressOf('huge.png'))).status).toBe(200); // its own viewer tells why it shows nothing
});

test('only the application may read a single file across origins', async () => {
  await writeFile(path.join(root, 'a.txt'), 'a');
  const address = addressOf('a.txt');
  expect((await load(address, { origin: 'http://marrovek.localhost' })).status).toBe(200);
  for (const origin of ['null', 'http://marrovek-local.localhost', 'https://example.org']) {
    expect((await load(address, { origin })).status).toBe(403);
  }
});

// The addresses are functions because the rows are built before beforeEach has set the root. One
// that does not parse gets 404 before the store is asked; one that parses but matches no
// capability gets 403.
test.each([
  ['a resource identity', () => 'marrovek-local://workspace/1/a.txt', 404],
  ['a query', () => `${addressOf('a.txt')}?x`, 404],
  ['a fragment', () => `${addressOf('a.txt')}#page=2`, 200],
  ['another name', () => addressOf('a.txt').replace('a.txt', 'b.txt'), 403],
  ['an unknown token', () => 'marrovek-local://file/unknown/file-preview/a.txt', 403],
])('an address with %s', async (_case, address, status) => {
  await writeFile(path.join(root, 'a.txt'), 'a');
  expect((await load(address())).status).toBe(status);
});

test('a snapshot is served instead of the file, and a document of the page stays in its sandbox', async () => {
  await writeFile(path.join(root, 'a.html'), 'later');
  // These are seven bytes, of which <p> takes 0 to 2, so a range from 3 yields "then" at 3 to 6.
  // The file on disk says "later", which would betray a read from there.
  const snapshot = { bytes: new TextEncoder().encode('<p>then'), version: 'v1' };
  const preview = await load(addressOf('a.html', { scope: 'directory', snapshot }), { range: 'bytes=3-' });
  expect(preview).toMatchObject({ status: 206, body: 'then', range: 'bytes 3-6/7' });
  expect(preview.headers.get('etag')).toBe('"v1"');

  await writeFile(path.join(root, 'a.xhtml'), 'later');
  const projection = await load(addressOf('a.xhtml', { purpose: 'document-projection', snapshot }));
  expect(projection.body).toBe('<p>then');
  expect(projection.headers.get('content-type')).toBe('text/html; charset=utf-8');
  expect(projection.headers.get('content-security-policy')).toMatch(
    /^sandbox allow-scripts;.* connect-src 'none'/,
  );
});

test('a PDF document must look like one, and is served in ranges', async () => {
  // The mark %PDF- fills bytes 1000 to 1004 here. In bad.pdf it starts at 1020 and its last byte
  // has index 1024, just outside the first 1024 bytes.
  await writeFile(path.join(root, 'good.pdf'), `${' '.repeat(1000)}%PDF-1.7 and more`);
  await writeFile(path.join(root, 'bad.pdf'), `${' '.repeat(1020)}%PDF-1.7`);
  await writeFile(path.join(root, 'huge.pdf'), '%PDF-2.0');
  // Growing the file by truncate gives one byte more than 512 MiB without writing that much data.
  await truncate(path.join(root, 'huge.pdf'), 512 * 2 ** 20 + 1);
  await mkdir(path.join(root, 'folder.pdf'));

  const good = await load(addressOf('good.pdf'), { range: 'bytes=1000-1004' });
  expect(good).toMatchObject({ status: 206, body: '%PDF-' });
  expect((await load(addressOf('bad.pdf'))).status).toBe(415);
  expect((await load(addressOf('folder.pdf'))).status).toBe(415);
  expect(await load(addressOf('huge.pdf'))).toMatchObject({
    status: 413,
    body: 'PDF preview limit exceeded',
  });
});

test('a folder that closes while its file is being opened is not served any more', async () => {
  await writeFile(path.join(root, 'film.mp4'), new Uint8Array(2 ** 21));
  // The handler asks once before it opens the file and once after. Only the second answer is no,
  // so a stream already exists and has to be cancelled.
  isOpenWorkspaceRoot.mockReturnValueOnce(true).mockReturnValue(false);
  expect((await load(addressOf('film.mp4'))).status).toBe(403);
  expect(await countOpenFiles()).toBe(0);
});

test('a large file flows in pieces, and is let go when its reader goes', async () => {
  await writeFile(path.join(root, 'film.mp4'), '');
  await truncate(path.join(root, 'film.mp4'), 3 * 2 ** 30);
  const address = addressOf('film.mp4');
  expect((await load(address)).status).toBe(404); // too large to be asked for as a whole

  // The same file that is refused as a whole is served when a range is named, even one that spans
  // all of it.
  const response = await page.fetch(address, { headers: { range: 'bytes=0-' } });
  expect(response.headers.get('content-length')).toBe(String(3 * 2 ** 30));
  const reader = response.body!.getReader();
  expect((await reader.read()).value!.length).toBeLessThan(2 ** 20);
  await reader.cancel();
  // Closing may finish after cancel has resolved, so the count is repeated until it drops to zero.
  await vi.waitFor(async () => expect(await countOpenFiles()).toBe(0));
});

test('a file that becomes shorter while it is sent ends in an error', async () => {
  const file = path.join(root, 'film.mp4');
  await writeFile(file, new Uint8Array(2 ** 21));
  const response = await page.fetch(addressOf('film.mp4'));
  // The answer has already promised 2 MiB when the file shrinks to ten bytes, so the body cannot
  // be completed and must not end as if it were.
  await truncate(file, 10);
  await expect(response.arrayBuffer()).rejects.toThrow('became shorter');
  expect(await countOpenFiles()).toBe(0);
});

/** How many files of the test's folder the process holds open; only Linux tells. */
async function countOpenFiles(): Promise<number> {
  // Elsewhere the count is 0 without a look, so expectations of zero check nothing there.
  if (process.platform !== 'linux') return 0;
  const descriptors = await readdir('/proc/self/fd');
  // A descriptor may be closed between the listing and readlink, as the one used for the listing
  // is. Its failure counts as no match.
  const targets = await Promise.all(
    descriptors.map((name) => readlink(`/proc/self/fd/${name}`).catch(() => '')),
  );
  return targets.filter((target) => target.startsWith(root)).length;
}
