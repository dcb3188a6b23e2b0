import { expect, test, vi } from 'vitest';
import { createFakeRuntime } from '#runtime/fake/fake-runtime.ts';
import { createExternalNavigationService } from '../platform/external-navigation.ts';
import { installWindowNavigationSecurity } from './window-navigation-security.ts';

async function openGuardedPage() {
  const fake = createFakeRuntime();
  const address = fake.runtime.pageAddress('index.html');
  const logger = { warn: vi.fn() };
  const externalNavigation = createExternalNavigationService(fake.runtime.system, logger);
  const page = await fake.openPage();
  installWindowNavigationSecurity(page.page, address, externalNavigation);
  return { fake, page, logger, externalNavigation, opened: () => fake.opened.map(({ target }) => target) };
}

test.each([
  ['http://marrovek.localhost/index.html#settings', 'stays'],
  ['http://marrovek.localhost/notes.md', 'refused'],
  ['https://EXAMPLE.org', 'https://example.org/'],
  ['https://example.org/a b', 'https://example.org/a%20b'],
  ['mailto:ada@example.org', 'mailto:ada@example.org'],
  ['mailto:', 'refused'],
  ['https://user:secret@example.org/', 'refused'],
  ['http://someone@marrovek.localhost/', 'refused'],
  ['https://example.org/%0Aheader', 'refused'],
  ['https://example.org/%7f', 'refused'],
  ['https://exam\nple.org/', 'refused'],
  ['data:text/html,hello', 'refused'],
  ['file:///etc/passwd', 'refused'],
  ['blob:http://marrovek.localhost/c0ffee', 'refused'],
  ['marrovek-local://file/token/file-preview/a.pdf', 'refused'],
])('a link of the page to %j: %s', async (target, outcome) => {
  const { page, opened } = await openGuardedPage();
  const left = outcome === 'stays' || outcome === 'refused' ? [] : [outcome];

  expect(await page.navigate(target)).toBe(outcome === 'stays');
  expect(opened()).toEqual(left);
  page.openWindow(target);
  expect(opened()).toEqual([...left, ...left]);
});

test.each([
  ['preview', 'http://localhost:5173/login', true],
  ['preview', 'about:srcdoc', true],
  ['preview', 'http://someone@marrovek.localhost/', false],
  ['preview', 'http://marrovek.localhost:5173/', false],
  ['preview', 'blob:http://marrovek.localhost/c0ffee', false],
  ['marrovek-pdf-preview', 'marrovek-local://file/token/file-preview/Plan.PDF#page=2', true],
  ['marrovek-pdf-preview', 'https://example.org/plan.pdf', false],
])('the frame %j may go to %s: %j', async (name, target, allowed) => {
  const { page, opened } = await openGuardedPage();
  const frame = page.addFrame({ name, address: 'about:blank' });

  expect(await page.navigate(target, { frame })).toBe(allowed);
  expect(await page.navigate(target, { frame, redirect: true })).toBe(allowed);
  expect(opened()).toEqual([]); // embedded content opens nothing on its own
});

test.each([
  ['https://example.org/', 'https://www.example.org/', true],
  ['https://example.org/', 'http://192.168.1.1/restart', false],
  ['https://example.org/', 'http://leads-inside.example/', false],
  ['http://localhost:3000/', 'http://localhost:8080/login', true],
])('an app at %s may begin at %s: %j', async (address, next, allowed) => {
  const { page } = await openGuardedPage();
  const frame = page.addFrame({ address: 'about:blank' });
  expect(await page.navigate(address, { frame })).toBe(true);
  expect(await page.navigate(next, { frame, redirect: true })).toBe(allowed);
});

test('a system that cannot open an address fails those who wait, and is logged for the others', async () => {
  const { fake, externalNavigation, logger } = await openGuardedPage();

  fake.refuseNextOpening('No browser.');
  await expect(externalNavigation.open('https://example.org')).rejects.toThrow('No browser.');
  await expect(externalNavigation.open('file:///etc/passwd')).rejects.toThrow(
    'External URL protocol is not allowed.',
  );
  expect(logger.warn).not.toHaveBeenCalled();

  fake.refuseNextOpening('No browser.');
  expect(externalNavigation.openDetached('https://example.org')).toBe(true);
  await vi.waitFor(() => expect(logger.warn).toHaveBeenCalledOnce());
});
