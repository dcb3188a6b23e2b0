/*
 * Puts a desktop runtime through a table of named cases, from closing windows to crashed pages. A
 * case gets a running runtime, opens pages through it, and drives them from both sides: through
 * the runtime's own objects and through calls that act as the user or the page. Listeners note
 * what they hear in a local array, which is polled until it equals the expected sequence, so order
 * and surplus events count as well. Clean-up is handed to onTestFinished, so the cases must run
 * inside a vitest test. Cases share sessions and channel names, which is why rules and handlers
 * have to be taken back.
 */
import { expect, onTestFinished } from 'vitest';
import type { AppWindow, DesktopRuntime, Page, Wire } from './port.ts';

/** A runtime whose engine runs, and a way into its pages. */
export interface TestDesktop {
  readonly runtime: DesktopRuntime;
  /** The bridge script of the test page; it sends its arguments as "test:started". */
  readonly bridge: string;
  /** A window whose page has loaded the test page, with a bridge that hears "news" and takes a port on "port". */
  open(): Promise<TestPage>;
}
export interface TestPage {
  readonly window: AppWindow;
  readonly page: Page;
  /** The user closes the window. */
  close(): Promise<unknown>;
  /**
   * The file is resolved against the address of the present document, as the navigation case
   * expects.
   */
  followLink(file: string): Promise<unknown>;
  /**
   * Rejects when the handler on the runtime's side throws, and also when the channel has no
   * handler.
   */
  request(channel: string, payload?: Wire): Promise<Wire>;
  requestFromSubFrame(channel: string): Promise<Wire>;
  send(channel: string, payload: Wire): Promise<unknown>;
  /** The payloads that arrived as "news" in the present document. */
  news(): Promise<readonly Wire[]>;
  readonly port: {
    start(): Promise<unknown>;
    post(message: Wire): Promise<unknown>;
    close(): Promise<unknown>;
    /** What arrived at the page's port, "closed" for its end. */
    heard(): Promise<readonly Wire[]>;
  };
  /** True when the picture could be shown. */
  showPicture(address: string): Promise<boolean>;
  /** Fetches, reads the first piece of the answer and gives up the rest. */
  readStart(address: string): Promise<string>;
}

/**
 * The functions stand further down; being function declarations, they are hoisted and can be named
 * here already.
 */
export const runtimeCases: readonly { name: string; run(desktop: TestDesktop): Promise<void> }[] = [
  { name: 'a window closes when nobody refuses, also when its page was never touched', run: closeWindow },
  { name: 'a quit closes the other windows and ends at the one that refuses', run: refuseQuit },
  { name: 'a refused navigation leaves the page as it was', run: navigate },
  { name: 'a sub-frame cannot ask in the name of the page', run: askFromSubFrame },
  { name: 'requests carry values, bytes and failures', run: request },
  { name: 'messages arrive in the order sent, in both directions', run: sendInOrder },
  { name: 'a port holds its messages until it is started, and both ends close together', run: usePort },
  { name: 'a port ends with the document that holds it', run: losePort },
  { name: 'an answer that the page gives up ends its stream', run: cancelStream },
  { name: 'the rules of a session hear of every request, and can cancel it', run: filterRequests },
  { name: 'a view has its own page and session, and ends with the document below it', run: layView },
  { name: 'a page without a window works unseen and can be ended', run: useHiddenPage },
  { name: 'a crashed page tells, drops messages and can be loaded again', run: crash },
];

/**
 * Reads again every 10 ms until the matcher passes or vitest's time limit is reached. The result
 * must be awaited, or the check is not part of the test. It stops at the first match, so a later
 * surplus entry shows only in the next comparison of the same array.
 */
function eventually<Value>(read: () => Value) {
  return expect.poll(read, { interval: 10 });
}

async function closeWindow({ runtime, open }: TestDesktop): Promise<void> {
  const { window, page, close, request: ask } = await open();
  const told: string[] = [];
  const endRefusal = window.on('closing', (event) => event.refuse());
  // Covers a failure before the refusal is ended below; otherwise the window would go on refusing
  // to close. On success the function is therefore called twice.
  onTestFinished(endRefusal);
  window.on('closing', () => told.push('closing'));
  window.on('closed', () => told.push('closed'));
  page.on('destroyed', () => told.push('destroyed'));
  onTestFinished(runtime.requests.handle('test:echo', (_event, payload) => payload));

  await close();
  await eventually(() => told).toEqual(['closing']);
  // An answer from the page shows that the refused close left both the document and its connection
  // working.
  expect(await ask('test:echo', 'still here')).toBe('still here');

  endRefusal();
  await close();
  // The array is never emptied, so the first "closing" is the refused attempt and the second the
  // one that succeeds. The page has to end before its window reports "closed".
  await eventually(() => told).toEqual(['closing', 'closing', 'destroyed', 'closed']);
  expect([window.closed, page.destroyed]).toEqual([true, true]);
  expect([runtime.windowOf(page), runtime.findPage(page.id)]).toEqual([null, null]);
  // Sending to a destroyed page must do nothing; an exception here would fail the case.
  page.send('news', 'too late');
}

async function refuseQuit({ runtime, open }: TestDesktop): Promise<void> {
  const [first, refusing, last] = await Promise.all([open(), open(), open()]);
  const told: string[] = [];
  for (const name of ['quit-asked', 'last-window-closed', 'quitting'] as const) {
    onTestFinished(runtime.on(name, () => told.push(name)));
  }
  onTestFinished(refusing.window.on('closing', (event) => event.refuse()));
  runtime.quit();
  // Polled because quit() does not wait for the windows. Both others must go, whichever side of
  // the refusing one they were opened on.
  await eventually(() => runtime.windows()).toEqual([refusing.window]);
  expect([first.window.closed, last.window.closed]).toEqual([true, true]);
  // One window is left, so neither "last-window-closed" nor "quitting" may have been told.
  expect(told).toEqual(['quit-asked']);
}

async function navigate({ open }: TestDesktop): Promise<void> {
  const { page, followLink } = await open();
  // A frame object belongs to one document. Holding the first one lets the end of the case see it
  // gone while page.mainFrame has become another.
  const start = page.mainFrame;
  const told: string[] = [];
  page.on('navigate', ({ address, frame, redirect }) => {
    told.push(`${frame === page.mainFrame ? 'page' : 'frame'}${redirect ? ' redirected' : ''} to ${address}`);
  });
  page.on('navigating', ({ sameDocument }) => told.push(sameDocument ? 'moving within' : 'leaving'));
  page.on('loaded', ({ address }) => told.push(`loaded ${address}`));
  const endRefusal = page.on('navigate', (event) => event.refuse());

  const next = new URL('second.html', start.address).href;
  await followLink('second.html');
  // A refused navigation stops after "navigate": no "leaving" and no "loaded" may follow.
  await eventually(() => told).toEqual([`page to ${next}`]);
  endRefusal();
  await followLink('second.html');
  // The first entry is still that of the refused attempt; the other three are the steps of the one
  // let through.
  await eventually(() => told).toEqual([`page to ${next}`, `page to ${next}`, 'leaving', `loaded ${next}`]);
  expect([start.gone, page.mainFrame.gone, page.mainFrame.address]).toEqual([true, false, next]);
}

async function askFromSubFrame({ runtime, open }: TestDesktop): Promise<void> {
  const { page, request: ask, requestFromSubFrame } = await open();
  onTestFinished(
    runtime.requests.handle('test:secret', ({ page: sender, frame }) => {
      // The sub-frame belongs to the same page, so comparing pages alone would let it in; the
      // frame has to be compared too.
      if (sender !== page || frame !== page.mainFrame) throw new Error('Not for you.');
      return 'secret';
    }),
  );
  expect(await ask('test:secret')).toBe('secret');
  // Any reason will do, so a runtime may turn the request away before it reaches the handler.
  await expect(requestFromSubFrame('test:secret')).rejects.toThrow();
}

async function request({ runtime, open }: TestDesktop): Promise<void> {
  const { request: ask } = await open();
  const heard: Wire[] = [];
  const off = runtime.requests.handle('test:values', (_event, payload) => {
    heard.push(payload);
    // The code is a property added to the error, so it arrives only if failures carry more than
    // their message. U+2028 may stand raw in JSON but ended a line in older JavaScript, so text
    // carried as script source could break on it.
    if (payload === 'fail') throw Object.assign(new Error('The file "a\u2028b" is gone.'), { code: 'GONE' });
    return payload;
  });
  onTestFinished(off);
  // Since 251 does not divide a power of two, pieces put together wrongly would show: byte 0 is 0,
  // but byte 256 is 5 and byte 65,536 is 25.
  const bytes = Uint8Array.from({ length: 70_000 }, (_byte, index) => index % 251);
  const value = {
    text: 'ä\u2028\ud83d\ude00',
    list: [1.5, null, [bytes]],
    deep: { empty: new Uint8Array(0), yes: true },
  };
  expect(await ask('test:values', value)).toEqual(value);
  // Compared before the next request, which adds its own payload to the array.
  expect(heard).toEqual([value]);
  // A missing payload must come back as undefined and not turn into null.
  expect(await ask('test:values')).toBeUndefined();
  const failure = { message: 'The file "a\u2028b" is gone.', code: 'GONE' };
  await expect(ask('test:values', 'fail')).rejects.toMatchObject(failure);
  off();
  await expect(ask('test:values')).rejects.toThrow('test:values');
}

async function sendInOrder({ runtime, open }: TestDesktop): Promise<void> {
  const { page, news, send } = await open();
  const numbers = Array.from({ length: 200 }, (_item, index) => index);
  // Large and small ones take turns, so that a way of its own for large messages would show.
  const payloads = numbers.map((number) => (number % 20 ? number : [number, new Uint8Array(100_000)]));
  // Nothing waits between the sends, so all 200 are under way together; the numbers 0, 20 and so
  // on up to 180 are the ten large ones.
  for (const payload of payloads) page.send('news', payload);
  await eventually(async () => (await news()).length).toBe(payloads.length);
  expect((await news()).map(numberOf)).toEqual(numbers);

  const heard: Wire[] = [];
  onTestFinished(runtime.requests.on('test:count', (_event, payload) => heard.push(payload)));
  await Promise.all(payloads.map((payload) => send('test:count', payload)));
  // A finished send() is not taken as proof of arrival, so the count is polled before the order is
  // compared.
  await eventually(() => heard.length).toBe(payloads.length);
  expect(heard.map(numberOf)).toEqual(numbers);
}

/**
 * Undoes the wrapping of the large payloads: [20, bytes] gives 20, and a plain 7 stays 7.
 */
function numberOf(payload: Wire): Wire {
  return Array.isArray(payload) ? payload[0] : payload;
}

async function usePort({ runtime, open }: TestDesktop): Promise<void> {
  const { page, port, news } = await open();
  const [kept, sent] = runtime.joinedPorts();
  const heard: Wire[] = [];
  kept.on('message', (message) => heard.push(message));
  kept.on('closed', () => heard.push('closed'));
  kept.post('early');
  page.send('port', null, [sent]);
  // Messages keep their order, so once this one is heard the port sent before it has arrived too.
  page.send('news', 'the port is there');
  await eventually(news).toEqual(['the port is there']);
  await port.post('from the page');
  kept.post(undefined); // nothing is a message too
  kept.post(new Uint8Array([1, 2]));
  // Both ends have been posted to, but neither is started, so both must still be holding their
  // messages.
  expect(await port.heard()).toEqual([]);
  expect(heard).toEqual([]);

  await port.start();
  await eventually(async () => (await port.heard()).length).toBe(3);
  // The middle message is the undefined one; it is counted above, but its form in the list is left
  // open.
  const [first, , last] = await port.heard();
  expect([first, last]).toEqual(['early', new Uint8Array([1, 2])]);
  kept.start();
  await eventually(() => heard).toEqual(['from the page']);
  await port.post('last');
  await port.close();
  // The end of the port must not overtake a message posted just before it.
  await eventually(() => heard).toEqual(['from the page', 'last', 'closed']);
}

async function losePort({ runtime, open }: TestDesktop): Promise<void> {
  const { page, port, news, window } = await open();
  const told: string[] = [];
  const [first, second] = [runtime.joinedPorts(), runtime.joinedPorts()];
  // Takes the first port of each pair, which stays on this side, and notes its end under the name
  // of the pair.
  for (const [name, [kept]] of Object.entries({ first, second })) {
    kept.on('closed', () => told.push(name));
    kept.start();
  }
  page.send('port', null, [first[1]]);
  page.send('news', 'the port is there');
  await eventually(news).toEqual(['the port is there']);
  await port.start();
  first[0].close();
  await eventually(port.heard).toEqual(['closed']);

  page.send('port', null, [second[1]]);
  await page.load(page.mainFrame.address);
  // Loading the same address still replaces the document, and with it the holder of the second
  // port. "first" must be missing: the end that calls close() itself is not told.
  await eventually(() => told).toEqual(['second']);

  const [late, dropped] = runtime.joinedPorts();
  late.on('closed', () => told.push('late'));
  late.start();
  window.act('close');
  // The port below has to be sent after the page has ended, so that nobody can receive it; its
  // partner must then hear "closed" instead of waiting forever.
  await eventually(() => page.destroyed).toBe(true);
  page.send('port', null, [dropped]);
  await eventually(() => told).toEqual(['second', 'late']);
}

async function cancelStream({ runtime, open }: TestDesktop): Promise<void> {
  const { readStart } = await open();
  const told: string[] = [];
  let pieces = 0;
  onTestFinished(
    runtime.session('default').serve('marrovek-local', (asked) => {
      asked.signal.addEventListener('abort', () => told.push('request cancelled'));
      const body = new ReadableStream<Uint8Array>({
        // Runs whenever the stream wants more and never closes it, so only the reader's giving up
        // can end it. Each piece is 65,536 times the letter "a", which is byte 97.
        pull: (stream) => {
          pieces += 1;
          stream.enqueue(new Uint8Array(65_536).fill(97));
        },
        cancel: () => void told.push('stream cancelled'),
      });
      return new Response(body, { headers: { 'access-control-allow-origin': '*' } });
    }),
  );
  expect(await readStart('marrovek-local://test/endless')).toMatch(/^a+$/);
  // Both must be told, but in either order, hence the sorting.
  await eventually(() => told.toSorted()).toEqual(['request cancelled', 'stream cancelled']);
  expect(pieces).toBeLessThan(2000); // 128 MiB: the stream followed its reader
}

async function filterRequests({ runtime, open }: TestDesktop): Promise<void> {
  const { page, showPicture } = await open();
  const session = runtime.session('default');
  const asked: unknown[] = [];
  const noRules = { permission: () => false, download: () => false, request: () => true };
  // The default session serves other cases too, so the recording rule must not stay on it.
  onTestFinished(() => session.rule(noRules));
  session.rule({
    ...noRules,
    // Being async, this rule also requires the runtime to wait for a promise before it lets the
    // request go.
    async request({ address, kind, frame, referrer }) {
      asked.push([address, kind, frame === page.mainFrame, referrer]);
      return !address.endsWith('secret.svg');
    },
  });
  onTestFinished(
    session.serve('marrovek-local', () => {
      const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="1" height="1"/>';
      return new Response(picture, { headers: { 'content-type': 'image/svg+xml' } });
    }),
  );
  const addresses = ['open', 'secret'].map((name) => `marrovek-local://test/${name}.svg`);
  // One picture after the other, so that the order of the recorded requests is fixed. The first is
  // shown, the second is not.
  for (const address of addresses) expect(await showPicture(address)).toBe(address === addresses[0]);
  expect(asked).toEqual(addresses.map((address) => [address, 'image', true, runtime.pageAddress('')]));
}

async function crash({ runtime, open }: TestDesktop): Promise<void> {
  const { page, window, news, request: ask } = await open();
  onTestFinished(runtime.requests.handle('test:echo', (_event, payload) => payload));
  const told: string[] = [];
  page.on('crashed', () => told.push('crashed'));
  page.on('loaded', () => told.push('loaded'));
  const { mainFrame } = page;
  page.kill();
  await eventually(() => told).toEqual(['crashed']);
  // A crash ends the document only; page and window stay, which is what makes loading again
  // possible.
  expect([mainFrame.gone, page.destroyed, window.closed]).toEqual([true, false, false]);
  page.send('news', 'nobody is there');

  await page.load(mainFrame.address);
  // Checked without polling: load() may not resolve before "loaded" has been told.
  expect(told).toEqual(['crashed', 'loaded']);
  page.send('news', 'back');
  // Only "back" may be there; the message sent to the crashed page must not be kept for the next
  // document.
  await eventually(news).toEqual(['back']);
  expect(await ask('test:echo', 'back')).toBe('back');
}

/** A page of a private session, which the application answers itself. */
function openPrivateView({ runtime, bridge }: TestDesktop) {
  const started: unknown[] = [];
  onTestFinished(
    runtime.requests.on('test:started', ({ page, frame }, payload) => {
      // Other pages with this bridge send on the same channel, so the rest is filtered out. The
      // view is declared further down, which works because the listener runs only after openView()
      // has returned.
      if (page === view.page) started.push([frame === page.mainFrame, frame.address, payload]);
    }),
  );
  onTestFinished(
    runtime
      .session('private')
      .serve(
        'marrovek-local',
        () => new Response('<!doctype html>', { headers: { 'content-type': 'text/html' } }),
      ),
  );
  // Opened last, when the listener and the answering session are ready for its first load.
  const view = runtime.openView({ session: 'private', bridge, bridgeArguments: ['--private'] });
  return { view, started };
}

async function layView(desktop: TestDesktop): Promise<void> {
  const { runtime } = desktop;
  const { page, window } = await desktop.open();
  const { view, started } = openPrivateView(desktop);
  window.addView(view);
  view.place({ x: 10, y: 20, width: 300, height: 200 });
  view.show(true);
  await view.page.load('marrovek-local://test/view.html');
  await eventually(() => started).toEqual([[true, 'marrovek-local://test/view.html', ['--private']]]);
  expect(view.area()).toEqual({ x: 10, y: 20, width: 300, height: 200 });
  // The page can be found by its id, yet it has no window of its own even while its view lies in
  // one.
  expect([runtime.findPage(view.page.id), runtime.windowOf(view.page)]).toEqual([view.page, null]);

  await page.load(page.mainFrame.address);
  // No polling here: the view must already have ended when the load of the document below it
  // resolves.
  expect([view.page.destroyed, view.page.mainFrame.gone]).toEqual([true, true]);
}

async function useHiddenPage(desktop: TestDesktop): Promise<void> {
  await desktop.open();
  // The view is never added to a window, so its page has to load and run its bridge without being
  // shown.
  const { view, started } = openPrivateView(desktop);
  const told: string[] = [];
  view.page.on('crashed', () => told.push('crashed'));
  view.page.on('destroyed', () => told.push('destroyed'));
  await view.page.load('marrovek-local://test/hidden.html');
  await eventually(() => started).toEqual([[true, 'marrovek-local://test/hidden.html', ['--private']]]);
  view.page.kill();
  // Killing the page's process does not destroy the page; "destroyed" comes only after close().
  await eventually(() => told).toEqual(['crashed']);
  view.page.close();
  await eventually(() => told).toEqual(['crashed', 'destroyed']);
  // A load on an ended page must reject, not stay pending.
  await expect(view.page.load('marrovek-local://test/hidden.html')).rejects.toThrow();
}
