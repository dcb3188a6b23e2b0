/*
 * Each row gives `decodeForeignText` raw bytes and the text they must become, one for each way an
 * encoding is settled.
 */
import { expect, test } from 'vitest';
import { decodeForeignText } from './foreign-text.ts';

// Byte 0x80 turns into "€" by the fallback to windows-1252; in the second row the readable "ö"
// rules that fallback out.
test.each([
  ['one byte for each letter', Buffer.from('Größe: 5 \x80', 'latin1'), 'utf-8', 'Größe: 5 €'],
  ['a slip in UTF-8', Buffer.concat([Buffer.from('Größe '), Buffer.from([0xfc])]), 'utf-8', 'Größe \uFFFD'],
  [
    'an encoding that it names',
    Buffer.from('<a charset=sjis>\x93\xfa', 'latin1'),
    'utf-8',
    '<a charset=sjis>日',
  ],
  ['two bytes for each letter', Buffer.from('\uFEFFGröße', 'utf16le'), 'utf-16le', 'Größe'],
] as const)('a text with %s can be read', (_, bytes, encoding, text) => {
  expect(decodeForeignText(bytes, encoding)).toBe(text);
});
