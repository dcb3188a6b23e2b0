import { expect, test } from 'vitest';
import { createFakeRuntime } from '#runtime/fake/fake-runtime.ts';
import { installEmbeddedContentSessionSecurity } from './session-security.ts';

async function openGuardedPage() {
  const fake = createFakeRuntime({ started: true });
  const { runtime } = fake;
  const session = runtime.session('default');
  installEmbeddedContentSessionSecurity(session, runtime.pageAddress('index.html'));
  session.serve('marrovek-local', () => new Response('file'));
  for (const scheme of ['http', 'https']) session.serve(scheme, () => new Response('web'));
  return fake.openPage();
}

test('only the application itself may copy text, and it gets nothing else', async () => {
  const page = await openGuardedPage();
  const subFrame = page.addFrame({ address: page.page.mainFrame.address });

  expect(page.askPermission('clipboard-sanitized-write')).toBe(true);
  expect(page.askPermission('clipboard-sanitized-write', subFrame)).toBe(false);
  for (const other of ['camera', 'loopback-network']) expect(page.askPermission(other)).toBe(false);

  await page.navigate('https://example.org/');
  expect(page.askPermission('clipboard-sanitized-write')).toBe(false);
});

test.each([
  ['marrovek-local://file/token/file-preview/Plan.PDF#toolbar=0', true],
  ['marrovek-local://file/token/file-preview/Plan.PDF?all', false],
  ['marrovek-local://file:8080/token/file-preview/Plan.PDF', false],
  ['marrovek-local://file/token/document-projection/Plan.PDF', false],
  ['marrovek-local://file/token/file-preview/more/Plan.PDF', false],
  ['https://example.org/plan.pdf', false],
])('what a PDF document shows may load %s: %j', async (address, allowed) => {
  const page = await openGuardedPage();
  const outer = page.addFrame({ name: 'marrovek-pdf-preview', address: 'about:blank' });
  const frame = page.addFrame({ address: 'about:blank', parent: outer });

  const answer = page.fetch(address, { frame });
  await (allowed ? expect(answer).resolves.toBeInstanceOf(Response) : expect(answer).rejects.toThrow());
  await expect(page.fetch(address)).resolves.toBeInstanceOf(Response); // others are not concerned
});

test.each([
  ['https://example.org/flower.png', true],
  ['http://marrovek.localhost/assets/flower.png', true],
  ['http://192.168.1.1/restart', false],
  ['http://localhost:8080/delete', false],
  ['https://localhost/delete', false],
])('a picture in a document may come from %s, also when its server says so: %j', async (address, allowed) => {
  const page = await openGuardedPage();
  const preview = page.addFrame({ address: 'marrovek-local://file/token/document-projection/page.html' });
  const longPreview = page.addFrame({ address: 'about:srcdoc' });
  for (const from of [
    { kind: 'image' },
    { kind: 'style', frame: preview },
    { kind: 'image', frame: longPreview },
  ] as const) {
    const answer = page.fetch(address, from);
    await (allowed ? expect(answer).resolves.toBeInstanceOf(Response) : expect(answer).rejects.toThrow());
  }
  // An app has its own.
  const frame = page.addFrame({ address: 'http://localhost:8080/' });
  await expect(page.fetch(address, { kind: 'image', frame })).resolves.toBeInstanceOf(Response);
});
