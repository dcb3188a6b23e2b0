/*
 * Checks on a fake runtime which permissions a page gets and what a frame inside the PDF preview
 * may load. Each test opens a page in a session where the guard is already installed, then asks as
 * the main frame or as a frame within it.
 */
import { expect, test } from 'vitest';
import { createFakeRuntime } from '#runtime/fake/fake-runtime.ts';
import { installEmbeddedContentSessionSecurity } from './session-security.ts';

async function openGuardedPage() {
  const fake = createFakeRuntime({ started: true });
  const { runtime } = fake;
  const session = runtime.session('default');
  installEmbeddedContentSessionSecurity(session, runtime.pageAddress('index.html'));
  // Both schemes are given an answer, so a fetch that fails was stopped by the guard and not by a
  // missing handler.
  session.serve('marrovek-local', () => new Response('file'));
  session.serve('https', () => new Response('web'));
  return fake.openPage();
}

test('only the application itself may copy text and reach loopback servers', async () => {
  const page = await openGuardedPage();
  // It has the very address of the main frame, so only its place in the page can explain the
  // refusal.
  const subFrame = page.addFrame({ address: page.page.mainFrame.address });

  for (const permission of ['clipboard-sanitized-write', 'loopback-network']) {
    expect(page.askPermission(permission)).toBe(true);
    expect(page.askPermission(permission, subFrame)).toBe(false);
  }
  expect(page.askPermission('camera')).toBe(false);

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
  // The same address without a frame goes through, even those that are refused to the PDF.
  await expect(page.fetch(address)).resolves.toBeInstanceOf(Response); // others are not concerned
});
