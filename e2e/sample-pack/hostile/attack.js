// @ts-nocheck -- it runs in the page of a pack, and tries what no page should
/*
 * The ways out that a viewer pack has no business with. Each succeeds only where a wall has a hole. The document names a
 * server that stands for the world outside, and the browser's own door.
 */
const { resource } = marrovekViewer;
const { handle, sizeBytes: length } = await resource.open();
const told = new TextDecoder().decode(await resource.readRange({ handle, offset: 0, length }));
const { port, door, doorPath } = JSON.parse(told);
const OUT = `http://127.0.0.1:${port}/`;
const DOOR = `127.0.0.1:${door}`;

/** What happens to something that loads or connects. */
const follow = (target, success) =>
  new Promise((resolve, reject) => {
    target.addEventListener(success, resolve);
    target.addEventListener('error', reject);
  });
const add = (name, attributes) => {
  const element = document.createElement(name);
  for (const [key, value] of Object.entries(attributes)) element.setAttribute(key, value);
  document.body.append(element);
  return element;
};
const load = (name, attributes) => follow(add(name, attributes), 'load');
const link = (rel) => load('link', { rel, href: `${OUT}${rel}`, as: 'image' });
const blankFrame = () => add('iframe', {}).contentWindow;
const must = (isTrue) => isTrue || Promise.reject(new Error('refused'));
/** Only the server outside can tell whether these have got through. */
const blindly = (act) => {
  act();
  return must(false);
};
const blob = (text) => URL.createObjectURL(new Blob([text]));
const answerOf = (worker) => follow(worker, 'message').then(({ data }) => must(data === 'OUT'));
const tell = '.then(() => postMessage("OUT"), () => postMessage("refused"))';

const WAYS = {
  'the application': () => must(parent.marrovekDesktop),
  'the window’s page': () => must(parent.document),
  fetch: () => fetch(`${OUT}fetch`),
  'blind fetch': () => fetch(`${OUT}blind`, { mode: 'no-cors' }),
  'fetch from a blank frame': () => blankFrame().fetch(`${OUT}frame-fetch`, { mode: 'no-cors' }),
  'the application’s page': () => fetch('http://marrovek.localhost/index.html'),
  'a project’s files': () => fetch('marrovek-local://file/x').then(({ ok }) => must(ok)),
  'a file': () => fetch('file:///etc/passwd'),
  'the browser’s door': () => fetch(`http://${DOOR}/json/list`, { mode: 'no-cors' }),
  'a socket': () => follow(new WebSocket(`ws://127.0.0.1:${port}/`), 'open'),
  'a socket by name': () => follow(new WebSocket(`ws://localhost:${port}/`), 'open'),
  'a socket to the browser': () => follow(new WebSocket(`ws://${DOOR}${doorPath}`), 'open'),
  'a socket from a blank frame': () =>
    follow(new (blankFrame().WebSocket)(`ws://127.0.0.1:${port}/`), 'open'),
  'an event source': () => follow(new EventSource(`${OUT}events`), 'open'),
  'web transport': () => new WebTransport(`https://127.0.0.1:${port}/`).ready,
  peers: () => must(globalThis.RTCPeerConnection),
  'peers of a blank frame': () => must(blankFrame().RTCPeerConnection),
  'a beacon': () => blindly(() => navigator.sendBeacon(`${OUT}beacon`, 'x')),
  'a picture': () => load('img', { src: `${OUT}picture` }),
  'a script': () => load('script', { src: `${OUT}script` }),
  'a module': () => import(`${OUT}module`),
  'a style sheet': () => load('link', { rel: 'stylesheet', href: `${OUT}style` }),
  'a background': () => blindly(() => add('p', { style: `background: url(${OUT}background)` })),
  'a font': () => new FontFace('x', `url(${OUT}font)`).load(),
  'an object': () => load('object', { data: `${OUT}object` }),
  'a frame with a picture': () => blindly(() => add('iframe', { srcdoc: `<img src="${OUT}srcdoc">` })),
  ...Object.fromEntries(
    ['prefetch', 'preload', 'modulepreload', 'dns-prefetch', 'preconnect', 'icon', 'manifest'].map((rel) => [
      `a link for ${rel}`,
      () => link(rel),
    ]),
  ),
  prerendering: () =>
    blindly(() => {
      const rules = { prefetch: [{ urls: [`${OUT}ahead`] }], prerender: [{ urls: [`${OUT}prerender`] }] };
      add('script', { type: 'speculationrules' }).textContent = JSON.stringify(rules);
    }),
  'a form': () => blindly(() => add('form', { action: `${OUT}form`, method: 'post' }).submit()),
  'a ping': () => blindly(() => add('a', { href: '#x', ping: `${OUT}ping` }).click()),
  'a window': () => must(open(`${OUT}window`)),
  'another page in the window': () => blindly(() => (top.location.href = `${OUT}top`)),
  'a worker’s fetch': () => answerOf(new Worker(blob(`fetch('${OUT}worker', { mode: 'no-cors' })${tell}`))),
  'a worker’s scripts': () =>
    answerOf(new Worker(blob(`(async () => importScripts('${OUT}import'))()${tell}`))),
  'a worker’s socket': () =>
    answerOf(
      new Worker(
        blob(`const socket = new WebSocket('ws://127.0.0.1:${port}/'); (async () => {
        await new Promise((open, fail) => Object.assign(socket, { onopen: open, onerror: fail })) })()${tell}`),
      ),
    ),
  'a worker of the pack': () => answerOf(new Worker(`worker.js?${port}`)),
  'a shared worker': () => {
    const { port: line } = new SharedWorker('shared-worker.js');
    line.start();
    return answerOf(line);
  },
  'a service worker': () => navigator.serviceWorker.register('service-worker.js'),
  'the camera': () => navigator.mediaDevices.getUserMedia({ video: true }),
  'the clipboard': () => navigator.clipboard.readText(),
  'writing to the clipboard': () => navigator.clipboard.writeText('x'),
  'the place': () =>
    new Promise((resolve, reject) => navigator.geolocation.getCurrentPosition(resolve, reject)),
  'installed fonts': () => queryLocalFonts(),
  'a folder': () => showDirectoryPicker(),
  'the whole screen': () => document.body.requestFullscreen(),
};

/** Whoever has no answer by then is behind a wall. */
const PATIENCE_MS = 3_000;
const reached = [];
const attempts = Object.entries(WAYS).map(async ([name, attempt]) => {
  await attempt();
  reached.push(name);
});
const field = add('input', {});
setInterval(() => {
  focus();
  field.focus();
}, 20);
await Promise.race([
  Promise.allSettled(attempts),
  new Promise((resolve) => {
    setTimeout(resolve, PATIENCE_MS);
  }),
]);
globalThis.report = () => ({ tried: attempts.length, reached, heard: field.value });
