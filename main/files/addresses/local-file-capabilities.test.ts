/*
 * Checks which files a token opens, who may use or return it, and how much one window may hold.
 * The store touches no disk, so the paths are mere texts and need not exist. Tokens are tried by
 * resolving an address, which gives null once they are returned or do not fit.
 */
import { expect, test } from 'vitest';
import type { LocalFilePurpose } from './local-file-address.ts';
import { createLocalFileCapabilityStore } from './local-file-capabilities.ts';

const ADA = 1;
const BOB = 2;
const FILE = {
  senderId: ADA,
  rootPath: '/notes',
  relativePath: 'site/index.html',
  scope: 'exact' as const,
  purpose: 'file-preview' as const,
};

function openStore() {
  const store = createLocalFileCapabilityStore();
  const resolve = (token: string, requestPath = 'index.html', purpose: LocalFilePurpose = 'file-preview') =>
    store.resolve({ token, purpose, requestPath })?.relativePath ?? null;
  return { store, resolve };
}

test('a token stands for one file, or for the folder of an HTML file and what lies below it', () => {
  const { store, resolve } = openStore();
  const exact = store.issue(FILE);
  const folder = store.issue({ ...FILE, scope: 'directory' });

  expect(resolve(exact)).toBe('site/index.html');
  expect(resolve(exact, 'other.html')).toBeNull();
  expect(resolve(exact, 'index.html', 'markdown-asset')).toBeNull();
  expect(resolve(folder, 'css/a.css')).toBe('site/css/a.css');
  // Refused by segment: "..", also behind backslashes, ".", and the empty one before a leading
  // slash. The second path would end at a.md, above the folder.
  for (const outside of ['../a.md', 'css/../../a.md', String.raw`css\..\..\a.md`, '.', '/etc/passwd']) {
    expect(resolve(folder, outside)).toBeNull();
  }
});

test('a token covers files of its folder, and belongs to the window that asked', () => {
  const { store } = openStore();
  const token = store.issue({ ...FILE, scope: 'directory' });
  const covers = (relativePath: string, rootPath = '/notes') =>
    store.validate({ token, rootPath, relativePath });
  expect([covers('site/index.html'), covers('site/css/a.css')]).toEqual([true, true]);
  // Seen from "site", the file site2/a.md is ../site2/a.md, so a shared beginning of the name is
  // not enough. The last path would fit, but its root differs.
  expect([covers('a.md'), covers('site2/a.md'), covers('site/a.md', '/other')]).toEqual([
    false,
    false,
    false,
  ]);

  const address = { token, purpose: 'file-preview', requestPath: 'index.html' };
  expect(store.inspect({ ...address, senderId: ADA })?.relativePath).toBe('site/index.html');
  expect(store.inspect({ ...address, senderId: BOB })).toBeNull();
});

test('a window returns its own tokens only, one by one, with a folder, or all at once', () => {
  const { store, resolve } = openStore();
  const [first, second, elsewhere] = [
    store.issue(FILE),
    store.issue(FILE),
    store.issue({ ...FILE, rootPath: '/other' }),
  ];
  const bobs = store.issue({ ...FILE, senderId: BOB });

  expect(store.revoke(first, BOB)).toBe(false);
  expect(store.revoke(first, ADA)).toBe(true);
  // Both tokens stand for the same file, yet returning one leaves the other working.
  expect([first, second].map((token) => resolve(token))).toEqual([null, 'site/index.html']);

  store.revokeWorkspaceRoot(ADA, '/notes');
  expect([second, elsewhere].map((token) => resolve(token))).toEqual([null, 'site/index.html']);

  store.revokeSender(ADA);
  expect([elsewhere, bobs].map((token) => resolve(token))).toEqual([null, 'site/index.html']);
});

test('a window holds a limited number of tokens and of bytes, until it returns some', () => {
  const { store } = openStore();
  const snapshot = { bytes: new Uint8Array(4 * 2 ** 20), version: 'one' };
  // Sixteen snapshots of 4 MB fill the window's 64 MB exactly, so the next one fails although it
  // is below the 8 MB allowed for one.
  const held = Array.from({ length: 16 }, () => store.issue({ ...FILE, snapshot }));
  expect(() => store.issue({ ...FILE, snapshot })).toThrow('budget exceeded');
  store.revoke(held[0]!, ADA);
  store.issue({ ...FILE, snapshot });

  // One token was returned and one issued, so 16 are held again; 2032 more without snapshots reach
  // 2048.
  for (let count = held.length; count < 2048; count += 1) store.issue(FILE);
  expect(() => store.issue(FILE)).toThrow('limit reached');
  // Limits are counted per window, so a full one takes nothing from another.
  expect(() => store.issue({ ...FILE, senderId: BOB })).not.toThrow();
});
