/*
 * Checks who gets an answer, on a runtime in memory with pages that can gain frames and move to
 * other addresses. A refused request rejects at the sender, while a refused message has no answer
 * and leaves only a warning. The last test compares addresses directly, without a page.
 */
import { expect, test, vi } from 'vitest';
import { createFakeRuntime } from '#runtime/fake/fake-runtime.ts';
import { createTrustedIpcMain, isTrustedApplicationFrameUrl } from './trusted-ipc.ts';

test('answers only the main frame of a page that shows the application', async () => {
  const fake = createFakeRuntime();
  const address = fake.runtime.pageAddress('index.html');
  const logger = { warn: vi.fn() };
  const ipc = createTrustedIpcMain(fake.runtime.requests, address, logger);
  const heard: unknown[] = [];
  ipc.handle('notes:read', ({ page }, name) => ({ name, page: page.id }));
  ipc.on('notes:changed', (_event, name) => heard.push(name));

  const page = await fake.openPage();
  expect(await page.request('notes:read', 'today')).toEqual({ name: 'today', page: page.page.id });
  page.send('notes:changed', 'today');

  // It has the very address of the application, so only its not being the main frame can shut it
  // out.
  const subFrame = page.addFrame({ address });
  await expect(page.request('notes:read', 'today', subFrame)).rejects.toThrow(
    'IPC is allowed only from the application main frame.',
  );
  page.send('notes:changed', 'from a sub-frame', subFrame);

  // Now the frame is the right one and the address is wrong, which is the second of the two
  // checks.
  await page.navigate('http://elsewhere.example/');
  await expect(page.request('notes:read', 'today')).rejects.toThrow(
    'IPC sender URL is not the trusted application URL.',
  );
  // Only the first message reached the listener. The two refused requests are not in the log, so
  // one warning is all there is.
  expect(heard).toEqual(['today']);
  expect(logger.warn).toHaveBeenCalledExactlyOnceWith(
    'Blocked untrusted IPC event on notes:changed:',
    new Error('IPC is allowed only from the application main frame.'),
  );
});

test('an invalid trust root or channel stops the start', () => {
  const { requests } = createFakeRuntime().runtime;
  // A bare file name has no scheme and cannot be parsed as a URL.
  expect(() => createTrustedIpcMain(requests, 'index.html')).toThrow('Application URL is invalid.');
  const ipc = createTrustedIpcMain(requests, 'http://marrovek.localhost/');
  expect(() => ipc.handle('  ', () => null)).toThrow('IPC channel is required.');
});

// Only the part after # is left out of the comparison. A query, another document, scheme, port,
// host or a user name makes a different address, and so does a blob of the same origin.
test.each([
  ['http://marrovek.localhost/index.html#part', true],
  ['http://marrovek.localhost/index.html?query', false],
  ['http://marrovek.localhost/mermaid-renderer.html', false],
  ['https://marrovek.localhost/index.html', false],
  ['http://marrovek.localhost:8080/index.html', false],
  ['http://marrovek.localhost.example/index.html', false],
  ['http://someone@marrovek.localhost/index.html', false],
  ['blob:http://marrovek.localhost/c0ffee', false],
  ['index.html', false],
])('counts %s as the application: %j', (address, trusted) => {
  expect(isTrustedApplicationFrameUrl(address, 'http://marrovek.localhost/index.html')).toBe(trusted);
});
