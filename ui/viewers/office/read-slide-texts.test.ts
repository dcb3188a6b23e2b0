/*
 * Runs small XML texts through extractOpenDocumentText and checks the lines it returns, where it
 * stops, and what it rejects.
 */
import { expect, test } from 'vitest';
import { extractOpenDocumentText } from './read-slide-texts.ts';

/**
 * Pieces of seven characters cut through tags and entities, so the reader has to carry its state
 * from one to the next.
 */
async function readText(content: string) {
  return extractOpenDocumentText({
    async *readPieces() {
      for (let at = 0; at < content.length; at += 7) yield content.slice(at, at + 7);
    },
  });
}

test.each([
  ['<a><p>One <s>and</s>\n two</p><p/><p>One and two</p><p>3 &amp; 4</p></a>', ['One and two', '3 & 4']],
  ['<a:b><a:t>One</a:t><a:t><![CDATA[<two>]]></a:t></a:b>', ['One', '<two>']],
  [
    '<a><tracked-changes><p>Gone</p></tracked-changes><p>Text<note>1<p>A note</p></note> goes on</p></a>',
    ['A note', 'Text1 goes on'],
  ],
  [
    '<a><h>§ 2 Rent</h><p>Main St. 3<line-break/>Town<tab/>1 <annotation><creator>Me</creator><p>?</p></annotation>€</p></a>',
    ['§ 2 Rent', 'Main St. 3 Town 1 €'],
  ],
])('of %s the paragraphs and headings are read, else its runs', async (content, lines) => {
  expect(await readText(content)).toEqual({ lines, truncatedLines: false });
});

test('a long text ends after its first paragraphs, and what is no XML is refused', async () => {
  // The outer element is left open on purpose: reading has to stop at paragraph 401, since going
  // on to the end would throw. The numbers differ, so none is dropped as a repetition.
  const long = `<a>${Array.from({ length: 500 }, (_, index) => `<p>${index}</p>`).join('')}`;
  expect(await readText(long)).toMatchObject({ truncatedLines: true, lines: { length: 400 } });
  await expect(readText('<!DOCTYPE a [<!ENTITY b "c">]><a><p>&b;</p></a>')).rejects.toThrow();
  await expect(readText('<a><p>')).rejects.toThrow();
});
