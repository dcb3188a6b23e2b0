/*
 * Pins down which remote addresses and names are refused, and with which message.
 */
import { expect, test } from 'vitest';
import { normalizeGitRemoteName, normalizeGitRemoteUrl } from './cloud-remote-address.ts';

// The rows follow the order of the checks. Each address passes the checks before the one it names,
// so moving a check can change the message.
test.each([
  [undefined, 'Remote URL is required.'],
  ['cloud', 'Remote URL is invalid.'],
  ['ssh://cloud.example/git/p1.git', 'Remote URL must use http or https.'],
  ['https://ada@cloud.example/git/p1.git', 'Remote URL must not contain credentials or query data.'],
  ['https://cloud.example/git/p1.git?a', 'Remote URL must not contain credentials or query data.'],
  ['https://git.example/git/notes.git', 'Remote URL is not a MarroVek Git endpoint.'],
  ['http://localhost/git/a/b.git', 'Remote URL is not a MarroVek Git endpoint.'],
  ['http://localhost/git/ap/key.git', 'Remote URL is not a MarroVek Git endpoint.'],
])('the address %j is refused', (url, message) => {
  expect(() => normalizeGitRemoteUrl(url)).toThrow(message);
});

test('a remote has a name that git cannot misread', () => {
  // A leading dash would read as an option to git; 41 letters are one more than allowed.
  for (const name of ['-x', '', 'a b', 'a'.repeat(41)]) {
    expect(() => normalizeGitRemoteName(name), name).toThrow('Remote name is invalid.');
  }
});
