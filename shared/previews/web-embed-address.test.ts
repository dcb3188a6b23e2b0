/*
 * Checks which addresses a document may embed, at two levels. The first table runs whole URLs
 * through the parser and expects the normalised address or null; the second gives bare IP
 * addresses straight to the range check, which the first reaches only for hosts that are IP
 * addresses.
 */
import { expect, test } from 'vitest';
import { isPublicAddress, parseWebEmbedAddress } from './web-embed-address.ts';

test.each([
  ['HTTPS://Example.org', 'https://example.org/'],
  ['https://1.2.3.4/a?b#c', 'https://1.2.3.4/a?b#c'],
  ['https://[2400::1]/', 'https://[2400::1]/'],
  ['http://example.org/', null],
  ['https://me@example.org/', null],
  ['//example.org/', null],
  ['https://localhost./', null],
  ['https://printer.local/', null],
  ['https://2130706433/', null], // 127.0.0.1
  ['https://0x7f.1/', null],
  ['https://[::1]/', null],
  ['https://[::ffff:127.0.0.1]/', null],
  [null, null],
])('%j becomes %j', (address, loaded) => {
  expect(parseWebEmbedAddress(address)).toBe(loaded);
});

test.each([
  ['8.8.8.8 100.63.255.255 100.128.0.0 172.15.0.1 172.32.0.1 198.17.0.1 223.255.255.255', true],
  ['2001:3::1 2003::1 ::ffff:1.2.3.4 2606:4700:0:1::6810:84e5', true],
  ['0.0.0.0 10.1.1.1 100.64.0.0 127.0.0.1 169.254.1.1 172.16.0.1 192.168.1.1 198.19.0.1 224.0.0.1', false],
  [
    ':: ::1 fe80::1%eth0 fd00::1 ff02::1 2001:db8::1 2001::1 2002:7f00:1::1 64:ff9b::1 ::ffff:10.0.0.1',
    false,
  ],
  ['1.2.3 1.2.3.256 example.org 1::2::3', false],
])('public addresses: %s', (addresses, isPublic) => {
  // The address is passed as the message too, so that a failure names the one of its row.
  for (const address of addresses.split(' ')) expect(isPublicAddress(address), address).toBe(isPublic);
});
