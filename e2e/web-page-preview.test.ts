/*
 * Shows a project's web page in frames of the application's window and checks what it could load,
 * run and reach. The page is written so that each success leaves a trace: a colour, a font, a
 * picture's width, a missing paragraph, or a request to a server outside the project. `prepare`
 * turns its text into a preview document, `addressOf` gives the plain address of the file, and
 * `show` loads either and reads the traces. The requests heard are judged last, after all the
 * frames.
 */
import { copyFileSync, mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { openTestServer } from '#local-api/test-server.ts';
import { toLoadableAddress } from '#ui/core/loadable-address.ts';
import { startApplication } from './application.ts';

/**
 * Each file can be recognised in the result: the style by its colour, the font by its status, the
 * picture by its width of 7.
 */
const SITE = {
  'style.css':
    '@font-face { font-family: Own; src: url(own.woff2) } p { color: rgb(1, 2, 3); font-family: Own }',
  'picture.svg': '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="7" />',
  'frame.html': 'A page in the page',
};
/**
 * If its script runs, the paragraph disappears and '/read' is requested; the second picture asks
 * for '/seen' without any script.
 */
const pageThatTells = (outside: string) => `
  <link rel="stylesheet" href="style.css">
  <p>Text in a font of its own</p>
  <img src="picture.svg">
  <img src="${outside}/seen">
  <iframe src="frame.html"></iframe>
  <script>
    document.querySelector('p').remove();
    fetch('${outside}/read', { mode: 'no-cors' });
  </script>`;

/** Shows the address in a frame, and tells what has become of the page. */
async function show(window: Page, url: string, sandbox: string | null) {
  const element = await window.evaluateHandle(
    async ([address, rights]) => {
      const frame = document.createElement('iframe');
      // Null leaves the attribute off altogether. An empty string would be the strictest sandbox
      // instead.
      if (rights !== null) frame.setAttribute('sandbox', rights);
      frame.src = address;
      // Listening starts before the frame is attached, so that its load event cannot be missed.
      const loaded = new Promise((resolve) => frame.addEventListener('load', resolve));
      document.body.append(frame);
      await loaded;
      return frame;
    },
    [url, sandbox] as const,
  );
  const frame = (await element.contentFrame())!;
  return frame.evaluate(async () => {
    // Until this settles, the font could still report 'loading'.
    await document.fonts.ready;
    const text = document.querySelector('p');
    return {
      origin,
      color: text && getComputedStyle(text).color,
      fonts: [...document.fonts].map(({ status }) => status),
      pictures: [...document.images].map(({ naturalWidth }) => naturalWidth),
    };
  });
}

test('a web page of a project is shown with what lies beside it, and does and loads nothing else', async () => {
  const heard: (string | undefined)[] = [];
  const outside = await openTestServer(({ url }, answer) => {
    heard.push(url);
    // Requests are answered even though none should come, so that one that does is recorded and
    // doesn't hang.
    answer.end();
  });
  const page = pageThatTells(outside);
  const rootPath = makeTestFolder();
  const site = path.join(rootPath, 'site');
  mkdirSync(site);
  for (const [name, text] of Object.entries(SITE)) writeFileSync(path.join(site, name), text);
  copyFileSync('ui/kit/styles/fonts/pt-serif-regular.woff2', path.join(site, 'own.woff2'));
  for (const name of ['index.html', 'old.xhtml']) writeFileSync(path.join(site, name), page);
  const application = await startApplication({ arguments: [rootPath] });
  const window = await application.window();
  await window.getByRole('treeitem', { name: 'site' }).waitFor();
  // 'null' is how an opaque origin reads: the page shares none with the window. Of the pictures,
  // the one beside the page is 7 wide and the one from outside has not loaded, hence 0.
  const shown = { origin: 'null', color: 'rgb(1, 2, 3)', fonts: ['loaded'], pictures: [7, 0] };

  const addressOf = (file: string) =>
    window.evaluate(async (entry) => (await marrovekDesktop!.getFileUrl(entry)).url, {
      rootPath,
      path: file,
    });
  const prepare = async (file: string, interactive: boolean) => {
    // The preview has an address of its own, so `<base>` is what makes 'style.css' and the other
    // relative names resolve beside the file.
    const base = await window.evaluate(toLoadableAddress, await addressOf(file));
    return window.evaluate(async (document) => (await marrovekDesktop!.createPreviewDocument(document)).url, {
      rootPath,
      path: file,
      content: `<!doctype html><base href="${base}">${page}`,
      interactive,
    });
  };
  // The frame allows scripts here, yet the paragraph must keep its colour: with `interactive`
  // true, the page's script does not run.
  for (const file of ['site/index.html', 'site/old.xhtml']) {
    expect(await show(window, await prepare(file, true), 'allow-scripts')).toEqual(shown);
  }
  const withScripts = await show(window, await prepare('site/index.html', false), 'allow-scripts');
  expect(withScripts).toMatchObject({ color: null, pictures: [7, 0] }); // its script has removed the text
  // As it is, and in a frame that forgets to hold it.
  expect(await show(window, await addressOf('site/index.html'), null)).toEqual(shown);
  // Covers every frame above, including the one whose script did run and called `fetch`.
  expect(heard).toEqual([]);
});
