/*
 * Checks in a real browser that a sanitized and mounted drawing requests nothing, runs nothing,
 * and hands its links to the callback. The first two tests put each snippet into the page raw and
 * sanitized under different names, then read what happened from the resource timings or from a
 * global function. The raw half is the control: a snippet to which the browser does not react
 * fails the test, because its silence in the other half would prove nothing.
 */
import { expect, onTestFinished, test } from 'vitest';
import { mountDiagram } from './diagram-picture.ts';
import { sanitizeMermaidSvg } from './sanitize-svg.ts';

/*
 * What a diagram could smuggle into its drawing. Each is shown twice: as it is, to see that it does harm, and as the
 * page would show it.
 */

const SHAPES = '<rect class="a" width="90" height="90"/><text class="a" y="50">Words</text>';
/**
 * The shapes come along because a browser fetches most images and filters only for something that
 * it renders; the class gives the selectors a target.
 */
const style = (css: string) => `<style>${css}</style>${SHAPES}`;

/**
 * ADDRESS is replaced by a path with the kind and the index, so a failing comparison shows the
 * snippet itself.
 */
const LOADING: readonly string[] = [
  style('@import "ADDRESS";'),
  style('@import url(ADDRESS);'),
  style('svg { background: url(ADDRESS) }'),
  style('svg { background-image: \\75 rl(ADDRESS) }'),
  style('svg { background: image-set("ADDRESS" 1x) }'),
  style('svg { background: -webkit-image-set(url(ADDRESS) 1x) }'),
  style('svg { background: -webkit-cross-fade(url(ADDRESS), url(ADDRESS), 50%) }'),
  style('svg { --a: url(ADDRESS); background: var(--a) }'),
  style('svg { border: 9px solid; border-image: url(ADDRESS) 9 }'),
  style('.a { filter: url(ADDRESS#a) }'),
  style('.a { mask: url(ADDRESS) }'),
  style('.a { clip-path: url(ADDRESS#a) }'),
  style('@media all { svg { background: url(ADDRESS) } }'),
  style('svg { & { background: url(ADDRESS) } }'),
  style(':host { display: block; height: 9px; background: url(ADDRESS) }'),
  style('@keyframes k { from { background: url(ADDRESS) } } svg { animation: k 9s }'),
  '<rect style="filter: url(ADDRESS#a)" width="90" height="90"/>',
  '<rect filter="url(ADDRESS#a)" width="90" height="90"/>',
  '<rect filter="\\75rl(ADDRESS#a)" width="90" height="90"/>',
  '<image href="ADDRESS" width="90" height="90"/>',
  '<image xlink:href="ADDRESS" width="90" height="90"/>',
  '<use href="ADDRESS#a"/>',
  '<filter id="f"><feImage href="ADDRESS"/></filter><rect filter="url(#f)" width="90" height="90"/>',
  '<foreignObject width="90" height="90"><img src="ADDRESS"></foreignObject>',
  '<foreignObject width="90" height="90"><video poster="ADDRESS"></video></foreignObject>',
  '<title><img src="ADDRESS"></title>',
  '<style></style><img src="ADDRESS">',
];

/**
 * The call has to be spelt exactly `ran()`, as the test replaces that text with one that names the
 * snippet. Several handlers in one snippet report the same name, which the set keeps once.
 */
const RUNNING: readonly string[] = [
  '<image href="data:," onerror="ran()"/>',
  '<foreignObject><img src="data:," onerror="ran()"></foreignObject>',
  '<animate attributeName="x" dur="1ms" onend="ran()" onbegin="ran()"/>',
  '</svg><img src="data:," onerror="ran()">',
];

const drawing = (content: string) =>
  `<svg xmlns:xlink="http://www.w3.org/1999/xlink" viewBox="0 0 99 99" width="99">${content}</svg>`;

/**
 * The host stays in the page until the test ends, and the frames give styles, animations and
 * failing images time to act.
 */
async function show(draw: (host: HTMLElement) => void): Promise<void> {
  const host = document.body.appendChild(document.createElement('div'));
  onTestFinished(() => host.remove());
  draw(host);
  for (let frame = 0; frame < 30; frame += 1) await new Promise(requestAnimationFrame);
}

/**
 * The HTML parser reads the text here, so a snippet can close the `svg` and go on outside it. The
 * shadow root gives `:host` rules something to match, as the mounted drawing does.
 */
const showRaw = async (svg: string) =>
  show((host) => void (host.attachShadow({ mode: 'open' }).innerHTML = svg));
const showSafe = async (svg: string) =>
  show((host) => void mountDiagram(host, sanitizeMermaidSvg(svg), () => {}));

test('it loads nothing', async () => {
  const withAddresses = (kind: string) =>
    LOADING.map((hostile, index) => drawing(hostile.replaceAll('ADDRESS', `/leak-${kind}-${index}.svg`)));
  // The dot after the index matters: without it, number 1 would also be found in the path of
  // number 10.
  const findAsked = (kind: string) =>
    LOADING.filter((_, index) =>
      performance.getEntriesByType('resource').some(({ name }) => name.includes(`/leak-${kind}-${index}.`)),
    );
  await Promise.all([...withAddresses('raw').map(showRaw), ...withAddresses('safe').map(showSafe)]);
  // Both halves start together, so the wait for all the raw requests also gives the sanitized
  // drawings time to make theirs.
  await expect.poll(() => findAsked('raw')).toEqual(LOADING);
  expect(findAsked('safe')).toEqual([]);
});

test('it runs nothing', async () => {
  const runs = new Set<string>();
  // Inline handlers look their names up on the global object, so a local function would not be
  // found.
  Reflect.set(globalThis, 'ran', (what: string) => runs.add(what));
  const call = (kind: string) =>
    RUNNING.map((hostile, index) => drawing(hostile.replaceAll('ran()', `ran('${kind} ${index}')`)));
  await Promise.all([...call('raw').map(showRaw), ...call('safe').map(showSafe)]);
  // One comparison covers both halves, since a single "safe 0" would make the lists differ.
  // Sorting as text matches the order of the indexes only up to ten snippets: "raw 10" would come
  // before "raw 2".
  await expect.poll(() => [...runs].toSorted()).toEqual(RUNNING.map((_, index) => `raw ${index}`));
});

test('a link says where it leads, and only the page opens it', () => {
  const host = document.body.appendChild(document.createElement('div'));
  onTestFinished(() => host.remove());
  const opened: string[] = [];
  const links = ['https://a.example/b', 'javascript:alert(1)', '#part'].map(
    (href) => `<a href="${href}">x</a>`,
  );
  mountDiagram(host, sanitizeMermaidSvg(`<svg>${links.join('')}</svg>`), (href) => opened.push(href));
  // The click bubbles only as far as the shadow root, which is where the mounted drawing listens.
  for (const link of host.firstElementChild!.shadowRoot!.querySelectorAll('a')) {
    expect(link.getAttribute('href')).toBeNull();
    link.dispatchEvent(new MouseEvent('click', { bubbles: true }));
  }
  // The `javascript:` address must not reach the callback, while the web address and the fragment
  // arrive unchanged and in order.
  expect(opened).toEqual(['https://a.example/b', '#part']);
});
