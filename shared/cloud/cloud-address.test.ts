import { expect, test } from 'vitest';
import {
  cloudApiBaseUrlFromRemote,
  formatCloudApiHost,
  isCloudRepository,
  normalizeCloudApiBaseUrl,
  setCloudAddresses,
} from './cloud-address.ts';

const normalize = (value: unknown) => normalizeCloudApiBaseUrl(value, 'cloud.example');

test.each([
  ['https://cloud.example/api/v1/?a=1#b', 'https://cloud.example/api/v1'],
  [' HTTPS://API.Cloud.Example:443/api/v1// ', 'https://api.cloud.example/api/v1'],
  ['HTTP://LocalHost:4400/', 'http://localhost:4400'],
])('%j is written %j', (given, expected) => expect(normalize(given)).toBe(expected));

test.each([
  'http://cloud.example/api/v1', // anybody on the way could read along
  'https://mycloud.example/api/v1',
  'https://cloud.example.elsewhere.test/api/v1',
  'https://ada:secret@cloud.example/api/v1',
  'http://[::1]:4400/api/v1',
  'ftp://cloud.example',
  '',
  7,
])('%j is no address of the cloud', (given) => expect(normalize(given)).toBeNull());

test('a remote leads to the service on its host', () => {
  const find = (remote: string) => cloudApiBaseUrlFromRemote(remote, 'cloud.example');
  expect(find('https://git.cloud.example/git/ap/key.git')).toBe('https://git.cloud.example/api/v1');
  expect(find('https://elsewhere.test/git/ap/key.git')).toBeNull();
  expect(find('git@cloud.example:garden.git')).toBeNull();
});

test.each([
  [null, 'https://git.cloud.example/git/p1.git', true],
  [null, 'https://team.test/git/p1.git', false],
  [null, 'http://localhost:4402/git/p1.git', true],
  [null, 'http://localhost:4401/git/p1.git', false], // whatever else runs here
  ['https://api.cloud.example/api/v1', 'https://git.cloud.example/git/p1.git', true],
  ['http://localhost:4400/api/v1', 'http://localhost:4402/git/p1.git', true],
  ['http://localhost:4400/api/v1', 'https://git.cloud.example/git/p1.git', false],
  ['http://localhost:4400/api/v1', 'https://repositories.test/git/p1.git', true], // named by whoever runs the service
  [null, 'http://repositories.test/git/p1.git', false],
])('of the service %j, the repository %s is one: %j', (apiBase, address, isOne) => {
  const elsewhere = ['https://repositories.test', 'http://repositories.test'];
  setCloudAddresses(['http://localhost:4400/api/v1', 'http://localhost:4402', '', ...elsewhere]);
  expect(isCloudRepository(address, apiBase, 'cloud.example')).toBe(isOne);
});

test('the service is named by its host', () => {
  expect(formatCloudApiHost('http://localhost:4400/api/v1')).toBe('localhost:4400');
  expect(formatCloudApiHost('https://elsewhere.test')).toBe('Cloud');
});
