/*
 * Checks that pictures whose references multiply are told from those that are merely long or refer
 * to themselves. The builders write SVG text in which each part refers ten times to the one
 * before, so the depth decides how much there is to draw. That text goes to the check directly, or
 * wrapped in images, styles and theme CSS, which the search has to see through. The last test
 * passes an address instead, and lets the reading fail.
 */
import { expect, test, vi } from 'vitest';
import { hasEndlessPicture, isEndlessPicture, unfoldsWithoutEnd } from './endless-picture.ts';

const draw = (content: string): string =>
  `<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink">${content}</svg>`;

/** Each part has ten elements that refer to the one before. */
const nest = (depth: number, makePart: (id: string, before: string) => string): string =>
  draw(Array.from({ length: depth }, (_, index) => makePart(`p${index + 1}`, `p${index}`)).join(''));

const ten = (element: string): string => element.repeat(10);
/**
 * The first part refers to "p0", which nothing defines, so the chain ends there. Three parts
 * unfold to 10 × 10 × 10 = 1,000 references, nine to 1,000,000,000.
 */
const copies = (id: string, before: string) => `<g id="${id}">${ten(`<use href="#${before}"/>`)}</g>`;

test.each<[string, (id: string, before: string) => string]>([
  ['copies', copies],
  ['copies of an older kind', (id, before) => copies(id, before).replaceAll('href', 'xlink:href')],
  ['masks', (id, before) => `<mask id="${id}">${ten(`<rect mask="url(#${before})"/>`)}</mask>`],
  [
    'patterns',
    (id, before) => `<pattern id="${id}">${ten(`<a style="fill: url('#${before}')"/>`)}</pattern>`,
  ],
  [
    'clips by class',
    (id, before) =>
      `<style>@media all{.x,.${id}{clip-path:url(#${before})}}</style><clipPath id="${id}">${ten(`<rect class="${id}"/>`)}</clipPath>`,
  ],
  [
    'masks by element',
    (id, before) =>
      `<style>g > [x] ,#${id} rect{mask:url(#${before})}</style><mask id="${id}">${ten('<rect/>')}</mask>`,
  ],
])('%s of copies have no end', (_, makePart) => {
  expect([3, 9].map((depth) => unfoldsWithoutEnd(nest(depth, makePart)))).toEqual([false, true]);
});

// Size alone is no reason: 20,000 copies of ten elements are 200,000, and pass. In the last row
// nothing branches, but each of the 50,000 copies draws all before it, about 1.25 billion steps
// together.
test.each([
  ['no picture', 'none', false],
  ['one that refers to itself', draw(`<g id="a">${ten('<use href="#a"/>')}</g>`), false],
  [
    'many copies of one part',
    draw(`<g id="a">${ten('<b/>')}</g>${'<use href="#a"/>'.repeat(20_000)}`),
    false,
  ],
  ['one within another', draw(`<image href='data:image/svg+xml;base64,${btoa(nest(9, copies))}'/>`), true],
  [
    'one within another, in other letters',
    draw(`<image href="da&#10;ta&#58;image/svg+xml;of='me;base64,${btoa(nest(9, copies))}"/>`),
    true,
  ],
  [
    'one in the style of another',
    draw(`<style>a{background:url("data:image/svg+xml;base64,${btoa(nest(9, copies))}")}</style>`),
    true,
  ],
  [
    'one in the style of another, without quotation marks',
    draw(`<style>a{background:url( data:image/svg+xml;base64,${btoa(nest(9, copies))} )}</style>`),
    true,
  ],
  [
    'copies without number in each other',
    nest(50_000, (id, before) => `<use id="${id}" href="#${before}"/>`),
    true,
  ],
])('%s: %#', (_, svg, isEndless) => {
  expect(unfoldsWithoutEnd(svg)).toBe(isEndless);
});

// Each function writes what follows the media type. The zero after each character makes the text
// UTF-16, low byte first; "\22 " is the CSS escape of a quotation mark, which would otherwise end
// the quoted address.
test.each([
  ['a file', (svg: string) => `;base64,${btoa(svg)}`],
  ['a file in UTF-16', (svg: string) => `;base64,${btoa(svg.replaceAll(/./gs, '$&\0'))}`],
  ['text', (svg: string) => `;utf8,${svg.replaceAll('"', String.raw`\22 `)}`],
  ['an address', (svg: string) => `;charset=utf-8,${encodeURIComponent(svg)}`],
])('a theme with a picture from %s', (_, write) => {
  const css = (svg: string) =>
    `:root { --mv-text: red; --mv-canvas: url("data:image/svg+xml${write(svg)}"); }`;
  expect([3, 9].map((depth) => hasEndlessPicture(css(nest(depth, copies))))).toEqual([false, true]);
});

test('a file that changes while it is read is left to whoever shows it', async () => {
  // The response itself arrives, and only reading its body fails. The answer is then false, not an
  // exception.
  const body = new ReadableStream({
    pull: (controller) => controller.error(new Error('It is shorter now.')),
  });
  vi.spyOn(globalThis, 'fetch').mockResolvedValueOnce(new Response(body));
  expect(await isEndlessPicture('marrovek-local://file/token/file-preview/rose.svg')).toBe(false);
});
