/*
 * Drives the desktop runtime with a real browser and checks what pages, views and windows do in
 * it. One application folder and one desktop are shared by the tests, apart from the last, which
 * starts a second desktop in a process of its own. A test opens a window through the wrapped
 * `open`, sends script text into its page with `run`, and polls arrays or spies that its listeners
 * fill. Since sessions are shared as well, what a test serves or rules in one is taken back
 * through onTestFinished. Quitting is checked in the teardown, because no test could use the
 * desktop after it.
 */
import { spawn } from 'node:child_process';
import { mkdirSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { countConnections } from '../test-connections.ts';
import { countLiving } from '../test-processes.ts';
import { runtimeCases } from '../test-runtime-cases.ts';
import { createTestApplication, startTestDesktop, type RealDesktop } from './test-desktop.ts';

/**
 * Quitting ends in process.exit(0), which would take the test process with it. The spy lets the
 * code go on and keeps the exit code for the teardown. A start that gives up exits with 1 and so
 * makes that check fail too.
 */
const exit = vi.spyOn(process, 'exit').mockImplementation(() => undefined as never);
let application: Awaited<ReturnType<typeof createTestApplication>>;
let desktop: RealDesktop;

beforeAll(async () => {
  application = await createTestApplication();
  // Left by a browser that was cut off, on a computer that had another name then.
  const profile = path.join(application.folder, 'data/test/browser');
  // No browser has run in this folder yet, so the profile has to be made here before the link can
  // be put into it.
  mkdirSync(profile, { recursive: true });
  // Chromium's lock is a symbolic link whose target is the name of a computer and a process
  // number, here 4711. The target is no file and needs none. The link has to be there before the
  // desktop starts, or the first browser would meet a free profile.
  symlinkSync('other-computer-4711', path.join(profile, 'SingletonLock'));
  const { open, ...others } = await startTestDesktop(application.folder);
  // The other members pass through unchanged. Replacing `open` here covers the shared cases as
  // well as the tests below.
  desktop = { ...others, open: closeAfterTest(open) };
});
afterAll(async () => {
  desktop.runtime.quit();
  // The runtime closes its storage, its browser and its server before it exits. Removing the
  // folder earlier would take it from a browser that may still be writing there.
  await vi.waitFor(() => expect(exit).toHaveBeenCalledExactlyOnceWith(0));
  application.remove();
});

/**
 * The result has to be called while a test runs, since onTestFinished belongs to the running test.
 * If `open` rejects, nothing is registered and there is nothing to close. Waiting for `closed`
 * keeps this window out of the next test.
 */
function closeAfterTest(open: RealDesktop['open']): RealDesktop['open'] {
  return async () => {
    const page = await open();
    onTestFinished(async () => {
      page.window.act('close');
      await vi.waitFor(() => expect(page.window.closed).toBe(true));
    });
    return page;
  };
}

test.each(runtimeCases)('$name', ({ run }) => run(desktop));

test('the bridge is there before the first script of the page', async () => {
  const { run } = await desktop.open();
  // The page itself has to note this at its first script. `run` comes much later and could not
  // tell whether the bridge had been in time.
  expect(await run('bridgeAtFirstScript')).toBe('object');
});

test('neither a page nor its workers can read a file', async () => {
  const { run } = await desktop.open();
  // JSON.stringify turns the address into a quoted literal, so that quotes or backslashes in the
  // path can't break the script text.
  const file = JSON.stringify(`file://${path.join(application.folder, 'package.json')}`);
  // The second function turns a rejected fetch into 'refused'. A fetch that succeeds gives the
  // text of the file instead, and the comparison fails.
  const read = `fetch(${file}).then((answer) => answer.text(), () => 'refused')`;
  // The same expression is quoted once more, because it is now source text inside the worker's own
  // script.
  const worker = `new Worker(URL.createObjectURL(new Blob([${JSON.stringify(`${read}.then(postMessage)`)}])))`;
  const readInWorker = `new Promise((resolve) => { ${worker}.onmessage = ({ data }) => resolve(data); })`;
  expect([await run(read), await run(readInWorker)]).toEqual(['refused', 'refused']);
});

test('neither a page nor a frame in it connects to anybody past the rules for requests', async () => {
  const { run } = await desktop.open();
  // An empty frame has a window with globals of its own, so taking the constructor from the outer
  // window alone would not be enough.
  const frame = `document.body.appendChild(document.createElement('iframe')).contentWindow`;
  expect(await run(`[window, ${frame}].map((each) => typeof each.RTCPeerConnection)`)).toEqual([
    'undefined',
    'undefined',
  ]);
});

test('a page that stores too many cookies for the domain of the windows keeps none of them from opening', async () => {
  const { run } = await desktop.open();
  // A cookie with this domain also goes to the hosts below it, so it would reach other windows too
  // and not just the one that stored it.
  const stored = `for (let name = 0; name < 150; name += 1) {
    document.cookie = name + '=' + 'x'.repeat(4000) + '; domain=marrovek.localhost; max-age=1000';
  }
  document.cookie.length`;
  // 150 values of 4,000 characters make about 600,000. More than 500,000 shows that the browser
  // kept most of them, without which the next opening would prove nothing.
  expect(await run(stored)).toBeGreaterThan(500_000);
  const next = await desktop.open();
  // Polled, since the cookies need not be gone at the very moment when the window opens.
  await expect.poll(() => next.run('document.cookie')).toBe('');
});

test('a frame made of a text connects to nobody whom the rules for requests refuse', async () => {
  const { run } = await desktop.open();
  const outside = await countConnections();
  const picture = `http://127.0.0.1:${outside.port}/restart`;
  const session = desktop.runtime.session('default');
  const noRules = { permission: () => false, download: () => false, request: () => true };
  // Registered before the stricter rule is set, so the shared session lets requests through again
  // even if the test fails.
  onTestFinished(() => session.rule(noRules));
  // Just the one picture is refused. The page and everything else it needs still load.
  session.rule({ ...noRules, request: ({ address }) => address !== picture });
  // The load event of a frame waits for its pictures, whether they arrive or fail. When `run`
  // returns, the request has therefore been decided and the count can be read at once.
  await run(`new Promise((resolve) => {
    const frame = document.createElement('iframe');
    frame.sandbox = '';
    frame.srcdoc = '<img src="${picture}">';
    frame.onload = resolve;
    document.body.append(frame);
  })`);
  expect(outside.count()).toBe(0);
});

test('what a frame without scripts links to has the name that the application gave it', async () => {
  const { run, click, page, window } = await desktop.open();
  // The block of 200 pixels makes the link large enough for the click at 100, 100. The relative
  // address has to be resolved against the frame's own, so page.html leads to next.html.
  const markup = '<a target="_blank" href="next.html"><div style="height: 200px">next';
  const headers = { 'content-type': 'text/html' };
  const session = desktop.runtime.session('default');
  onTestFinished(session.serve('marrovek-local', () => new Response(markup, { headers })));
  const wanted: string[] = [];
  page.on('new-window', ({ address }) => wanted.push(address));
  window.act('show');
  // The frame may open windows but has no scripts, so the runtime can't rely on code inside it to
  // learn of the link.
  await run(`new Promise((resolve) => {
    const frame = document.createElement('iframe');
    frame.sandbox = 'allow-popups';
    frame.style = 'position: fixed; inset: 0';
    frame.onload = resolve;
    frame.src = 'marrovek-local://test/page.html';
    document.body.append(frame);
  })`);
  // The click is repeated until one arrives. Further clicks may add addresses, but the first one
  // is compared, so they don't change the result.
  const follow = async () => {
    await click(100, 100);
    return wanted[0];
  };
  // The browser's own name holds the secret with which every local program could load it.
  await expect.poll(follow).toBe('marrovek-local://test/next.html');
});

test('a frame without scripts puts no error into the log', async () => {
  const { run, page } = await desktop.open();
  const said: string[] = [];
  page.on('console', ({ message }) => said.push(message));
  // The page can reach into this frame, yet no script may run there. A script put into it all the
  // same would make the browser complain in the console.
  await run(`new Promise((resolve) => {
    const frame = document.createElement('iframe');
    frame.sandbox = 'allow-same-origin';
    frame.srcdoc = 'Only text';
    frame.onload = resolve;
    document.body.append(frame);
  })`);
  // That something is absent can't be waited for. This line is written after the frame has loaded,
  // and its arrival marks the time to look.
  await run(`console.log('loaded')`);
  await expect.poll(() => said).toContain('loaded');
  expect(said.filter((message) => message.includes('script'))).toEqual([]);
});

test('no log tells an address under which others could load a file', async () => {
  const { run, page } = await desktop.open();
  const told: string[] = [];
  // An address can show up in the text or as the source of a message, so both are collected.
  page.on('console', ({ message, source }) => told.push(message, source));
  await run(`new Image().src = 'marrovek-local://file/gone'`);
  // The function gives the page the address in the form that the browser can load. In the log it
  // has to be back in the application's form, and toContain compares the whole entry, so nothing
  // may be added to it.
  await run(`console.log('See ' + marrovekLoadableAddress('marrovek-local://file/a'))`);
  await expect.poll(() => told).toContain('marrovek-local://file/gone');
  expect(told).toContain('See marrovek-local://file/a');
});

test('a press on a view can be taken from it and given to the page below', async () => {
  const { run, click, page, window } = await desktop.open();
  const { runtime } = desktop;
  const markup = `<!doctype html><body style="background: lime"><script>
    addEventListener('click', ({ clientX }) => console.log('clicked at', clientX))</script>`;
  const headers = { 'content-type': 'text/html' };
  onTestFinished(runtime.session('seen').serve('marrovek-local', () => new Response(markup, { headers })));
  const view = runtime.openView({ session: 'seen' });
  const said: string[] = [];
  view.page.on('console', ({ message }) => said.push(message));
  view.page.on('pointer', (input) => {
    // The view begins at 100, so the click at 150 in the window is 50 here and is taken away. The
    // later one at 160 is 60 and stays with the view.
    if (input.x !== 50) return;
    input.refuse();
    // 400 lies to the right of the view, which ends at 300. In `pressed` it tells a press that was
    // passed on from one that hit the page directly at 150.
    page.pointer({ ...input, x: 400 });
  });
  window.addView(view);
  view.place({ x: 100, y: 100, width: 200, height: 200 });
  view.show(true);
  window.act('show');
  await view.page.load('marrovek-local://test/view.html');

  await run(`globalThis.pressed = []; addEventListener('mousedown', ({ clientX }) => pressed.push(clientX))`);
  const press = async () => {
    await click(150, 150); // reaches the page itself until the view has been drawn
    return run('pressed');
  };
  // Early presses may have left entries of 150 in the list, hence a search for 400 and no exact
  // comparison.
  await expect.poll(press).toContain(400);
  await click(160, 150);
  await expect.poll(() => said).toContain('clicked at 60'); // the next press is the view's own
  const picture = await view.page.capture({ x: 0, y: 0, width: 200, height: 200 }, { width: 50, height: 50 });
  expect(Buffer.from(picture!).readUInt32BE(16)).toBe(50); // the width in the header of a PNG file
});

test('a view neither takes the keyboard from the page below nor connects to anybody unasked', async () => {
  const { run, click, type, window } = await desktop.open();
  const { runtime } = desktop;
  const outside = await countConnections();
  // The page asks for the focus every 10 milliseconds, for its window and its field, which makes
  // about fifty attempts before it says 'has tried'. The preconnect opens a connection without any
  // request, so connections are what is counted.
  const markup = `<!doctype html><link rel="preconnect" href="http://127.0.0.1:${outside.port}"><input>
    <script>setInterval(() => { focus(); document.querySelector('input').focus() }, 10);
    setTimeout(() => console.log('has tried'), 500);
    addEventListener('focus', () => console.log('has the keyboard'));
    addEventListener('keydown', () => console.log('has a key'));</script>`;
  const headers = { 'content-type': 'text/html' };
  onTestFinished(runtime.session('greedy').serve('marrovek-local', () => new Response(markup, { headers })));
  const view = runtime.openView({ session: 'greedy' });
  const said: string[] = [];
  view.page.on('console', ({ message }) => said.push(message));
  window.addView(view);
  view.place({ x: 100, y: 100, width: 200, height: 200 });
  view.show(true);
  window.act('show');
  // The text field begins at 400, beside the view, and has the keyboard before the view loads. The
  // view would have to take it away.
  await run(`{
    const text = document.body.appendChild(document.createElement('textarea'));
    text.style = 'position: fixed; left: 400px; top: 100px; height: 200px';
    text.focus();
  }`);
  await view.page.load('marrovek-local://test/view.html');

  await expect.poll(() => said).toContain('has tried');
  expect(await run('document.activeElement.localName')).toBe('textarea');
  expect(said).not.toContain('has the keyboard');
  expect(outside.count()).toBe(0);
  // 250, 250 lies inside the view. A press by the user does give it the keyboard, which also
  // proves that its listener works and that the silence before meant something.
  await expect.poll(() => click(250, 250).then(() => said)).toContain('has the keyboard');
  // From the next press in the page on, the view has no more right to it than before.
  await click(450, 150);
  // 43 characters five times make 215. The view goes on asking for the focus meanwhile, so if it
  // got the keyboard even briefly, characters would be missing from the field.
  const typed = 'What is typed here is for this page alone. '.repeat(5);
  await type(typed);
  expect(await run(`document.querySelector('textarea').value`)).toBe(typed);
  expect(said).not.toContain('has a key');
});

test('a view that hangs stops no view of another session', async () => {
  const { window } = await desktop.open();
  const { runtime } = desktop;
  const headers = { 'content-type': 'text/html' };
  const show = async (session: string, script: string) => {
    const markup = `<!doctype html><script>${script}</script>`;
    onTestFinished(runtime.session(session).serve('marrovek-local', () => new Response(markup, { headers })));
    const view = runtime.openView({ session });
    window.addView(view);
    await view.page.load('marrovek-local://test/view.html');
    return view.page;
  };
  const stopped = vi.fn<() => void>();
  // The endless loop begins in a timer, so that the load that `show` waits for can finish first.
  (await show('hangs', 'setTimeout(() => { for (;;); })')).on('stopped', stopped);
  // If both views shared a process, this load could not go on before the browser had ended the one
  // that hangs.
  await show('works', '');
  expect(stopped).not.toHaveBeenCalled(); // else it had to wait for that
});

test('a view that sends its window messages without end goes before the window stands still', async () => {
  const { window, run } = await desktop.open();
  const { runtime } = desktop;
  // A message holds 10,000 strings of 100 characters, about a million in all. With 200 messages in
  // each round of the timer, the window can't keep up.
  const markup = `<!doctype html><script>
    const large = new Array(1e4).fill('x'.repeat(100));
    setInterval(() => { for (let count = 0; count < 200; count += 1) parent.postMessage(large, '*') });
  </script>`;
  const headers = { 'content-type': 'text/html' };
  onTestFinished(runtime.session('flood').serve('marrovek-local', () => new Response(markup, { headers })));
  const view = runtime.openView({ session: 'flood' });
  const ended = vi.fn<(event: { reason: string }) => void>();
  // Listened to before the load, because the view may be ended while it is still loading.
  view.page.on('crashed', ended);
  window.addView(view);
  await view.page.load('marrovek-local://test/view.html').catch(() => {}); // it may have gone already
  await expect.poll(() => ended).toHaveBeenCalledWith({ reason: 'disturbed the window' });
  expect(await run('1 + 1')).toBe(2);
});

// Each row wraps the flood in one more worker. The text is quoted again at each level, so the
// innermost script still arrives as it was.
test.each([
  ['a view', (flood: string) => flood],
  ['a worker of a view', startWorker],
  ['a worker of that worker', (flood: string) => startWorker(startWorker(flood))],
])('%s that writes to its console without end does not hold up its window', async (_, run) => {
  const { window, run: runInWindow } = await desktop.open();
  const { runtime } = desktop;
  // Each of the 30,000 turns writes twice, by log and by count, which makes 60,000 messages. The
  // last line comes after a pause and shows that the console is still heard after the flood.
  const flood = run(`for (let line = 0; line < 3e4; line += 1) console.count(console.log(line));
    setTimeout(() => console.log('the end'), 1_500)`);
  const markup = `<!doctype html><script>${flood}</script>`;
  const headers = { 'content-type': 'text/html' };
  onTestFinished(runtime.session('chatty').serve('marrovek-local', () => new Response(markup, { headers })));
  const view = runtime.openView({ session: 'chatty' });
  const said: string[] = [];
  view.page.on('console', ({ message }) => said.push(message));
  window.addView(view);
  await view.page.load('marrovek-local://test/view.html');
  // Asked without polling: a window that is held up would not answer in time.
  expect(await runInWindow('1')).toBe(1);
  await expect.poll(() => said).toContain('the end');
  // Fewer than 5,000 of the 60,000 may get through, so most have to be dropped on the way.
  expect(said.length).toBeLessThan(5_000);
});

/**
 * The result is itself an expression, which is why it can be passed in again. It ends up inside a
 * script element, and JSON.stringify does not escape a closing script tag, so the script must not
 * contain one.
 */
function startWorker(script: string): string {
  return `new Worker(URL.createObjectURL(new Blob([${JSON.stringify(script)}])))`;
}

test('what a page has written to its console can be forgotten', async () => {
  const { run } = await desktop.open();
  // The object is made in a timer, so that no variable of this script keeps it. The registry
  // counts once it has been collected, which can't happen while the console still holds it.
  await run(`globalThis.forgotten = 0;
    const registry = new FinalizationRegistry(() => { forgotten += 1; });
    setTimeout(() => {
      const written = { large: true };
      registry.register(written);
      console.log(written);
      for (let line = 0; line < 1000; line += 1) console.count(); // the browser could show so many again
    });`);
  // Filling ten million entries at each poll gives the browser a reason to collect garbage. The
  // length is not zero, so the expression gives the counter.
  await expect.poll(() => run('new Array(1e7).fill(0).length && forgotten')).toBe(1);
});

test('only a part of a view may be seen, and the wheel over it reaches the page below', async () => {
  const { run, click, wheel, page, window } = await desktop.open();
  const { runtime } = desktop;
  const headers = { 'content-type': 'text/html' };
  const answer = () => new Response('<!doctype html><body>Short', { headers });
  onTestFinished(runtime.session('part').serve('marrovek-local', answer));
  const view = runtime.openView({ session: 'part' });
  view.page.on('pointer', (input) => {
    // The view counts from its own corner at 100, 100. Adding that gives the place in the page,
    // for instance 150 from 50.
    if (input.kind === 'wheel') page.pointer({ ...input, x: input.x + 100, y: input.y + 100 });
  });
  window.addView(view);
  // The first rectangle is the place of the view, the second the part that is seen, both in the
  // window's coordinates. The view reaches down to 300 but is seen to 200 only.
  view.place({ x: 100, y: 100, width: 200, height: 200 }, { x: 100, y: 100, width: 200, height: 100 });
  view.show(true);
  window.act('show');
  await view.page.load('marrovek-local://test/view.html');
  // Events made by a script are not trusted. A wheel event that isn't trusted is thus one that was
  // passed on, while one straight from the user is trusted.
  await run(`{
    globalThis.pressed = [];
    addEventListener('mousedown', ({ clientY }) => pressed.push(clientY));
    document.body.innerHTML = '<div style="position: fixed; inset: 0; overflow: auto"><p style="height: 9999px">';
    const scroller = document.querySelector('div');
    scroller.addEventListener('wheel', ({ isTrusted }) => (globalThis.isFromView = !isTrusted));
  }`);
  // Both are asked for, since an event made by a script does not scroll anything by itself. The
  // page has to do that too.
  const scroll = async () => {
    await wheel(150, 150, 40);
    return run(`globalThis.isFromView && document.querySelector('div').scrollTop > 0`);
  };
  await expect.poll(scroll).toBe(true); // until the view has been drawn, the page has the wheel itself
  // This is within the place of the view but below its seen part, so the press has to reach the
  // page at 250.
  await click(150, 250);
  expect(await run('pressed')).toEqual([250]);
});

test('a picture shows the part of the page that was asked for', async () => {
  const { page, window, run } = await desktop.open();
  window.act('show');
  // The color changes sharply at 60. The picture begins at 40 and is 40 wide, so the edge is at 20
  // in it, and at 5 once it is reduced to a width of 10. Pixel 2 is then red and pixel 7 blue.
  await run(`document.body.style.background = 'linear-gradient(to right, red 60px, blue 60px) fixed'`);
  const picture = await page.capture({ x: 40, y: 20, width: 40, height: 80 }, { width: 10, height: 20 });
  const colors = await run(`(async () => {
    const bytes = Uint8Array.fromBase64('${Buffer.from(picture!).toString('base64')}');
    const image = await createImageBitmap(new Blob([bytes]));
    const canvas = new OffscreenCanvas(image.width, image.height).getContext('2d');
    canvas.drawImage(image, 0, 0);
    const at = (x) => [...canvas.getImageData(x, 10, 1, 1).data].join();
    return [image.width, image.height, at(2), at(7)];
  })()`);
  expect(colors).toEqual([10, 20, '255,0,0,255', '0,0,255,255']);
});

test('when the browser dies, its windows come back, also one that was nearly out of sight', async () => {
  const { page, window, drag } = await desktop.open();
  window.act('show');
  const resize = async () => {
    await drag({ x: 1400, y: 100, width: 700, height: 500 });
    return window.state().size.width;
  };
  await expect.poll(resize).toBe(700);
  const told: string[] = [];
  page.on('crashed', () => told.push('crashed'));
  page.on('loaded', () => told.push('loaded'));
  const [browser] = await desktop.browserProcesses();
  // Another one is just opening. Whoever waits for it must not wait for ever.
  const opening = desktop.open().catch(() => {});
  // Gives the second window time to get under way, so that the kill comes in the middle of its
  // opening.
  await delay(300);
  process.kill(browser!, 'SIGKILL');
  // The exact comparison also rules out a second crash or a second load.
  await expect.poll(() => told).toEqual(['crashed', 'loaded']);
  expect(window.closed).toBe(false);
  await opening;
});

test('no process is left when the main process is killed', async () => {
  const second = await createTestApplication();
  // The desktop needs a process of its own, because the one that is killed can't be the one that
  // runs the test. It prints its browser's process numbers as JSON for the test to read.
  const script = `
    import { startTestDesktop } from ${JSON.stringify(path.join(import.meta.dirname, 'test-desktop.ts'))};
    const desktop = await startTestDesktop(${JSON.stringify(second.folder)});
    await desktop.open();
    console.log(JSON.stringify(await desktop.browserProcesses()));`;
  const main = spawn(process.execPath, ['--input-type=module', '--eval', script], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  onTestFinished(() => void main.kill('SIGKILL'));
  // An early end rejects, so the test doesn't wait for output that can't come. The exit after the
  // kill below changes nothing, as the promise is settled by then.
  const processes = await new Promise<number[]>((resolve, reject) => {
    main.stdout.once('data', (text) => resolve(JSON.parse(String(text))));
    main.once('exit', () => reject(new Error('The main process has ended by itself.')));
  });
  // Without a living process here, the zero below would mean nothing.
  expect(countLiving(processes)).toBeGreaterThan(0);
  // SIGKILL can't be caught, so no code of the main process gets to clean up. The browser has to
  // end without its help.
  main.kill('SIGKILL');
  await expect.poll(() => countLiving(processes)).toBe(0);
  second.remove();
});
