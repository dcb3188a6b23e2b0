/*
 * Runs the whole markdown editor in a real browser and checks what HTML in a document does there:
 * how it looks, what it may load or run, how it is copied and how it is typed. Each test opens its
 * own text through one helper, which renders the live preview and hands back the editor view.
 * Media and layout settle later than the drawing, so such checks poll or wait for a frame.
 */
import { EditorView } from '@codemirror/view';
import { expect, onTestFinished, test } from 'vitest';
import { cdp, userEvent } from 'vitest/browser';
import { DocumentModelOwner } from '../../../../documents/models/document-model-owner.ts';
import { EditedTextProvider } from '../../../../documents/open-document-context.tsx';
import type { EditedText } from '../../../../documents/open-document.ts';
import { render } from '../../../../fixtures/render.tsx';
import '../../../../kit/styles/index.css';
import { MarkdownEditor } from '../../editor/markdown-editor.tsx';

const frame = () => new Promise(requestAnimationFrame);

/**
 * Gives the editor focus and waits one frame, so tests can press keys at once and find the preview
 * drawn.
 */
async function open(content: string) {
  // Only the models are supplied; the cast stands for the rest of the context's value.
  const text = { models: new DocumentModelOwner() } as EditedText;
  render(
    <div style={{ display: 'flex', width: 900, height: 700 }}>
      <EditedTextProvider value={text}>
        <MarkdownEditor content={content} readOnly={false} livePreview />
      </EditedTextProvider>
    </div>,
  );
  // The view is looked up from the DOM because the component doesn't hand it out here.
  const view = EditorView.findFromDOM(document.querySelector('.cm-editor')!)!;
  view.focus();
  await frame();
  return view;
}

test('a link that is written as HTML looks as its tag says', async () => {
  await open('a <a href="https://b.example" style="color: red" lang="de" title="c">d</a>');
  const link = document.querySelector<HTMLElement>('.cm-md-syntax-link')!;
  // The title is the address the link leads to and not the "c" that was authored, so a tag can't
  // hide where it goes. Colour and language are kept.
  expect([link.style.color, link.lang, link.title]).toEqual(['red', 'de', 'https://b.example/']);
});

/**
 * The first drawn block in the page, or null while none is drawn.
 */
const surface = () => document.querySelector<HTMLElement>('.cm-md-html-rendered-surface');

/** Pictures may come from https alone. */
const EVIL = 'http://evil.test/x';
/**
 * Would cover the whole window if it were let through; the test below looks for that at the
 * heading.
 */
const COVER = 'position:fixed;inset:0;z-index:99;background:red';

/** Whatever a document may try to run, to load, or to lay over the window. */
const HOSTILE: readonly string[] = [
  `<script>document.title = 'evil'</script>`,
  `<p><img src=x onerror="document.title='evil'"></p>`,
  `<div onclick="document.title='evil'" onmouseover="document.title='evil'" style="${COVER}">a</div>`,
  `<div style="background:url(${EVIL})">a</div>`,
  `<div style="back\\67round:\\75 rl(${EVIL})">a</div>`,
  `<div style="background:image-set('${EVIL}' 1x);border-image:url(${EVIL})">a</div>`,
  `<div style="background:var(--x, url(${EVIL}))">a</div>`,
  `<div style="color:red}*{background:url(${EVIL})">a</div>`,
  `<p style="margin:-900px;transform:scale(99)">a</p>`,
  `<p style="font-size:64em"><b style="font-size:64em"><i style="font-size:64em">a</i></b></p>`,
  `<p style="color:${'('.repeat(100_000)}">a</p>`,
  `<style>@import '${EVIL}'; * { background: url(${EVIL}) }</style>`,
  `<div><style>* { background: url(${EVIL}) }</style></div>`,
  `<div><link rel="stylesheet" href="${EVIL}"><base href="${EVIL}"><meta http-equiv="refresh" content="0;url=${EVIL}"></div>`,
  `<p><img src="${EVIL}" srcset="${EVIL} 1x" loading="eager" width="9"></p>`,
  `<p><video src="${EVIL}" poster="${EVIL}" autoplay preload="auto"><source src="${EVIL}"></video></p>`,
  `<p><audio src="${EVIL}" autoplay></audio></p>`,
  `<div><picture><source srcset="${EVIL}"><img src="${EVIL}"></picture></div>`,
  `<iframe src="${EVIL}"></iframe>`,
  `<iframe srcdoc="<script>top.document.title='evil'</script>"></iframe>`,
  `<div><object data="${EVIL}"></object><embed src="${EVIL}"></div>`,
  `<div><svg onload="document.title='evil'"><image href="${EVIL}"/><use href="${EVIL}#a"/></svg></div>`,
  `<div><svg><style><img src=x onerror="document.title='evil'"></style></svg></div>`,
  `<div><math><mtext><img src="${EVIL}" onerror="document.title='evil'"></mtext></math></div>`,
  `<div><math href="javascript:document.title='evil'">a</math></div>`,
  `<div><noscript><p title="</noscript><img src=x onerror=document.title='evil'>"></p></noscript></div>`,
  `<p><a href="javascript:document.title='evil'">a</a></p>`,
  `<p><a href="java&#x09;script:document.title='evil'">a</a></p>`,
  `<p><a href="data:text/html,<script>1</script>" ping="${EVIL}">a</a></p>`,
  `<form action="${EVIL}"><button autofocus>a</button></form>`,
  `<div><template shadowrootmode="open"><img src="${EVIL}"></template></div>`,
  `<dialog open style="${COVER}">a</dialog>`,
  `<div popover id="root" class="cm-editor mv-modal" style="${COVER}">a</div>`,
  `<constructor>a</constructor>`,
  `| <b style="${COVER}" onclick="document.title='evil'">a</b> <img src="${EVIL}"> |\n|---|`,
  `<table><tr><td background="${EVIL}">a</td></tr></table>`,
  `<p>a <b onclick="document.title='evil'" style="${COVER}">b</b> <img src="${EVIL}"> <span style="background-color:url(${EVIL})">c</span></p>`,
  `text <b style="${COVER}" onclick="document.title='evil'">b</b> <img src="${EVIL}" onerror="document.title='evil'"> <a href="javascript:1">c</a>`,
  `<b style="font-size:64em;line-height:0">W <b style="font-size:64em;line-height:0">W</b></b>`,
  `text <span style="background:url(${EVIL})" id="root">b</span> <style>*{background:url(${EVIL})}</style> <script>document.title='evil'</script>`,
];

// Every fragment is opened between a heading and a paragraph, clicked, and then checked for three
// things: the heading is still on top, no forbidden element or attribute is left, and the page's
// title is unchanged. Requests are gathered over all fragments and judged once at the end.
test('HTML that is hostile runs nothing, loads nothing and stays in its place', async () => {
  const requests: string[] = [];
  const devTools = cdp() as unknown as {
    send(method: string): Promise<void>;
    on(event: string, listener: (details: { request: { url: string } }) => void): void;
  };
  // Listens before the events are switched on, so that none is missed. The browser's own protocol
  // reports requests from styles and media, too, which a replaced fetch would not see.
  devTools.on('Network.requestWillBeSent', ({ request }) => void requests.push(request.url));
  await devTools.send('Network.enable');
  // What it tells after this page has gone would end the whole run.
  onTestFinished(() => devTools.send('Network.disable'));
  // A request made on purpose. Whether it succeeds doesn't matter, but it has to turn up in the
  // list: otherwise the list could be empty at the end just because nothing was watched.
  await fetch('/watched').catch(() => {});
  await expect.poll(() => requests.some((url) => url.endsWith('/watched'))).toBe(true);

  const title = document.title;
  for (const fragment of HOSTILE) {
    await open(`# Above\n\n${fragment}\n\nBelow`);
    // Sets off click handlers and script addresses that might have survived, which would change
    // the title.
    for (const element of document.querySelectorAll<HTMLElement>('.cm-content :is(a, b, div, p, img)')) {
      element.click();
    }
    await frame();
    const above = document.querySelector('.cm-md-heading')!;
    const { left, top } = above.getBoundingClientRect();
    // Asks the browser what lies uppermost at a point within the heading's row. Anything laid over
    // the window or enlarged out of its place would be found there instead.
    expect(above.contains(document.elementFromPoint(left + 200, top + 10)), fragment).toBe(true);
    // Not even a harmless href or src may be left in the content, as none of these fragments has
    // an address that may be loaded.
    expect(
      document.querySelector('.cm-content :is(script, style, iframe, svg, form, [href], [src])'),
      fragment,
    ).toBeNull();
    expect(document.title, fragment).toBe(title);
  }
  // Gives requests that start late the time to be reported before the list is judged.
  await new Promise((resolve) => setTimeout(resolve, 300));
  // A player draws its buttons from addresses that begin with "data:".
  expect(requests.filter((url) => !url.startsWith('data:') && !url.startsWith(location.origin))).toEqual([]);
});

const PICTURE =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

test('a block is drawn over its blank lines, with its pictures and with words for those that are missing', async () => {
  // Three blank lines lie within the div, and one surface has to show what stands between them.
  await open(
    `<div align="center">\n\n<img src="${PICTURE}" width="120">\n\n<p><img src="none.png" alt="Logo"> <b>Fast</b></p>\n\n</div>\n\ntext`,
  );
  // The width comes from the attribute, and it is polled because pictures are loaded after the
  // block is drawn.
  await expect.poll(() => surface()?.querySelector('img')?.offsetWidth).toBe(120);
  // The second picture can't be loaded, so its alt text takes its place in front of the bold word.
  await expect.poll(() => surface()?.textContent.trim()).toBe('Logo Fast');
});

test('a long line in HTML leaves the text as wide as it is', async () => {
  const view = await open(`text\n\n<pre>${'long '.repeat(200)}</pre>`);
  // The 1000 characters stay on one line, which is wider than the editor: it is the pre that has
  // to scroll.
  expect(surface()!.querySelector('pre')!.scrollWidth).toBeGreaterThan(2000);
  // Were the long line to stretch the content, all other text would wrap at that width as well.
  expect(view.contentDOM.offsetWidth).toBeLessThanOrEqual(view.scrollDOM.clientWidth);
});

test('of a drawn block, the words that are selected are copied alone', async () => {
  const view = await open('Above \n\n<p>one <b>two</b></p>');
  await userEvent.click(surface()!);
  // Selects through the DOM, inside the widget, where the editor's own selection doesn't reach.
  getSelection()!.selectAllChildren(surface()!.querySelector('b')!);
  await userEvent.keyboard('{Control>}c{/Control}');
  view.focus();
  // The first line is "Above" and a space, so 6 is its end.
  view.dispatch({ selection: { anchor: 6 } });
  await userEvent.keyboard('{Control>}v{/Control}');
  // Only the selected word arrives, and its bold tag has become markdown. Had the editor copied
  // its own selection, the text around it would be here.
  expect(view.state.doc.line(1).text).toBe('Above **two**');
});

test('HTML is typed by hand: letters follow in order', async () => {
  const view = await open('');
  for (const keys of [
    '<p align="center">Hi</p>',
    '<details>\n<summary>a</summary>\nb\n</details>',
    'a <kbd>Ctrl</kbd> b',
  ]) {
    // Each sample starts from an empty document, as what the one before left would change how its
    // tags are read.
    view.dispatch({ changes: { from: 0, to: view.state.doc.length } });
    await userEvent.keyboard(keys.replaceAll('\n', '{Enter}'));
    // Line breaks are typed as Enter, so an added indent or a caret that jumps while the preview
    // redraws would show up here.
    expect(view.state.doc.toString()).toBe(keys);
    // Leaves the block over a blank line and corrects a letter there: the caret must still be
    // behind the HTML, and deleting must take the "c" alone.
    await userEvent.keyboard('{Enter}{Enter}c{Backspace}d');
    expect(view.state.doc.toString()).toBe(`${keys}\n\nd`);
  }
});
