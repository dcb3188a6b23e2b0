/*
 * Tests pictures, films and embedded pages in the whole editor, in a browser. `open` builds a
 * workspace whose files are made in memory and whose resolver holds every answer back until
 * `arrive` is called, so that a test can look at the page before and after. `add` puts one more
 * file into the workspace and draws the editor again. Layout is measured on the page itself, in a
 * box of 800 by 500 pixels.
 */
import { EditorView } from '@codemirror/view';
import { expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { commitEditorLayout } from '../../../surface/editor-layout.ts';
import { render } from '../../../../fixtures/render.tsx';
import '../../../../kit/styles/index.css';
import {
  EMPTY_MARKDOWN_WORKSPACE_ENVIRONMENT,
  type MarkdownWorkspaceEnvironment,
} from '../../../markdown-workspace.ts';
import { connectWebEmbeds } from '../../embeds/web-embeds.ts';
import { MarkdownEditor } from '../../editor/markdown-editor.tsx';
import { createMarkdownLinkGraph, EMPTY_MARKDOWN_LINK_GRAPH_INDEX } from '../../links/link-graph.ts';

/** Files that come when the test says so. */
async function open(content: string, ...names: readonly string[]) {
  // Each bitmap in these tests is 300 by 200, so a width of 120 makes it 80 high.
  const canvas = new OffscreenCanvas(300, 200);
  // Some browsers refuse to make a blob of a canvas that has never had a context.
  canvas.getContext('2d');
  const picture = URL.createObjectURL(await canvas.convertToBlob());
  // Has proportions of 4 to 1 but neither width nor height, for the test of drawings without a
  // size.
  const shapes = '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 400 100" />';
  const drawing = URL.createObjectURL(new Blob([shapes], { type: 'image/svg+xml' }));
  // One promise for all files: once it is resolved, later requests are answered without waiting.
  const arrival = Promise.withResolvers<void>();
  const openExternalUrl = vi.fn<(href: string) => void>();
  // The revision is the number of files, so the graph drawn after `add` has a higher one than the
  // first.
  const draw = (...files: readonly string[]) => {
    const environment: MarkdownWorkspaceEnvironment = {
      ...EMPTY_MARKDOWN_WORKSPACE_ENVIRONMENT,
      linkCommands: commands,
      linkGraph: createMarkdownLinkGraph(
        files.map((path) => ({ path, name: path.split('/').at(-1)! })),
        EMPTY_MARKDOWN_LINK_GRAPH_INDEX,
        { revision: files.length },
      ),
      assetUrlResolver: resolver,
    };
    return (
      <div style={{ display: 'flex', width: 800, height: 500 }}>
        <MarkdownEditor
          content={content}
          documentPath="notes/a.md"
          readOnly={false}
          livePreview
          environment={environment}
        />
      </div>
    );
  };
  const commands = { openExternalUrl };
  const known = new Set(names);
  // Addresses are noted before the wait, so requests without an answer count too.
  const asked: string[] = [];
  const resolver = async (_: string, href: string) => {
    asked.push(href);
    await arrival.promise;
    if (!known.has(href)) return null;
    // The bytes are no picture, so the file is found but the browser can't show it.
    if (href.endsWith('.heic')) return URL.createObjectURL(new Blob(['of another program']));
    return href.endsWith('.svg') ? drawing : picture;
  };
  const redraw = render(draw(...names));
  const view = EditorView.findFromDOM(document.querySelector('.cm-editor')!)!;
  return {
    view,
    asked,
    openExternalUrl,
    arrive: () => arrival.resolve(),
    add(path: string) {
      // The embed names only the file, and the graph finds it in its folder. Its address then
      // starts at the root of the workspace, hence the slash.
      known.add(`/${path}`);
      redraw(draw(...names, path));
    },
  };
}

const pictures = () => document.querySelectorAll<HTMLImageElement>('.cm-md-image-widget img');
const top = (text: string) => page.getByText(text).element().getBoundingClientRect().top;

test('the line that somebody reads stays where it is when the pictures above it arrive', async () => {
  const above = Array.from({ length: 6 }, (_, index) => `![${index}](a.png)\n\n`).join('');
  const { view, arrive } = await open(`${above}The line\n\n${'below\n\n'.repeat(60)}`, 'a.png');
  const waiting = () => document.querySelectorAll('.is-loading').length;
  await expect.poll(waiting).toBe(6); // a slow parser shows their source first
  // Set up before the scrolling starts, or the event could pass unheard.
  const settled = new Promise((resolve) => {
    view.scrollDOM.addEventListener('scrollend', resolve, { once: true });
  });
  view.scrollDOM.scrollTop = top('The line') - view.scrollDOM.getBoundingClientRect().top - 40;
  await settled;
  const before = top('The line');
  arrive();
  await expect.poll(waiting).toBe(0);
  expect(pictures().length).toBeGreaterThan(0);
  await new Promise(requestAnimationFrame); // the text is moved before anybody sees it
  expect(Math.abs(top('The line') - before)).toBeLessThan(2);
  // The position from the editor's own record of heights, compared with the one on the page.
  const known = view.lineBlockAt(view.state.doc.toString().indexOf('The line')).top;
  expect(Math.abs(top('The line') - view.documentTop - known)).toBeLessThan(2); // or presses would mean other lines

  // The change of height follows at once, so the editor has to keep the line by the new scroll
  // position, not by the one it last heard of.
  view.scrollDOM.scrollTop -= 20;
  const scrolled = top('The line');
  const last = [...pictures()].at(-1)!;
  commitEditorLayout(view.dom, () => last.style.setProperty('height', '4000px')); // before the event of scrolling
  expect(Math.abs(top('The line') - scrolled)).toBeLessThan(2);
  commitEditorLayout(view.dom, () => last.remove()); // less is left than was above the line
  expect(Math.abs(top('The line') - scrolled)).toBeLessThan(2);
});

test('writing above, below and beside a picture leaves it as it is', async () => {
  const { view, arrive } = await open('one\n\n![a](a.png)\n\ntwo', 'a.png');
  arrive();
  await vi.waitFor(() => expect(pictures()).toHaveLength(1));
  const [picture] = pictures();
  for (const position of [0, view.state.doc.length, view.state.doc.line(3).to]) {
    view.focus();
    view.dispatch({ selection: { anchor: position } });
    await userEvent.keyboard('more');
    // Compares the element itself, not its looks: a picture that was drawn anew would fail here
    // even with the same address.
    expect(pictures()[0]).toBe(picture);
  }
  expect(view.state.doc.toString()).toContain('![a](a.png)more');
  // The place right behind the source, before the typed word. The side of -1 asks for the edge of
  // the picture, not of the text, so the caret must stand at its right edge.
  const caret = view.coordsAtPos(view.state.doc.line(3).to - 'more'.length, -1);
  expect(caret?.left).toBeCloseTo(picture!.getBoundingClientRect().right, 0);
});

test('a drawing without a size of its own is as wide as the text, or as the browser draws it within a line', async () => {
  // The same file twice: alone on its line it is displayed as a block, with words beside it
  // inline.
  const { arrive } = await open('![](a.svg)\n\nin ![](a.svg) a line', 'a.svg');
  arrive();
  await vi.waitFor(() => expect(pictures()).toHaveLength(2));
  const [alone, within] = Array.from(pictures(), (picture) => picture.getBoundingClientRect().width);
  expect(alone).toBeGreaterThan(600);
  expect(within).toBeGreaterThan(100);
  expect(within).toBeLessThan(500);
});

test('a picture in a link opens the link, and any other one its source', async () => {
  const { view, openExternalUrl, arrive } = await open(
    '[![a](a.png)](https://example.org/x)\n\n![b c](<a.png> "t")',
    'a.png',
  );
  arrive();
  await vi.waitFor(() => expect(pictures()).toHaveLength(2));
  const [linked, plain] = pictures();
  await userEvent.click(linked!);
  expect(openExternalUrl).toHaveBeenCalledWith('https://example.org/x');
  await userEvent.click(plain!);
  // Enter opens the source with the caret behind `![`, so the typed word becomes the start of the
  // alternative text.
  await userEvent.keyboard('{Enter}new ');
  expect(view.state.doc.line(3).text).toBe('![new b c](<a.png> "t")');
});

test('what is missing says so, and is shown as soon as it is there', async () => {
  // Three ways to be missing: a file that is no picture, one that the workspace doesn't know, and
  // a film. The last two are named by their file name or their label.
  const { arrive, add } = await open('![](scan.heic) ![[rose.png|120]]\n\n![[clip.mp4|A talk]]', 'scan.heic');
  arrive();
  await expect.element(page.getByText(/^Picture can’t be shown/)).toBeVisible();
  await expect.element(page.getByText('rose.png')).toBeVisible();
  await expect.element(page.getByText('A talk')).toBeVisible();
  add('pictures/rose.png');
  await vi.waitFor(() =>
    expect(pictures()[0]?.getBoundingClientRect()).toMatchObject({ width: 120, height: 80 }),
  );
});

test('storage that does not answer is asked for eight pictures at a time, and their words appear after a while', async () => {
  // Only these two are replaced. Animation frames and the rest of the clock go on, as the editor
  // needs them to draw.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const pictureOf = (index: number) => `![picture ${index}](${index}.png) `;
  // No file is known and `arrive` is never called, so each request stays open.
  const { view, asked } = await open(Array.from({ length: 12 }, (_, index) => pictureOf(index)).join(''));
  await expect.poll(() => asked.length).toBe(8);
  // Deleting the first picture ends its wait, and one more can be asked for. Eleven of the twelve
  // are left, all still loading.
  view.dispatch({ changes: { from: 0, to: pictureOf(0).length } }); // which makes room for the next
  await expect.poll(() => asked.length).toBeGreaterThan(8);
  expect(document.querySelectorAll('.is-loading')).toHaveLength(11);
  await vi.advanceTimersByTimeAsync(15_000);
  // The eight that had been asked for now show their words. The other three were still waiting for
  // their turn, so their time hasn't run out.
  await expect.poll(() => document.querySelectorAll('.is-loading').length).toBe(3);
  await expect.element(page.getByText('picture 2')).toBeVisible();
});

test('a page of this network is not offered, and its source is a click away', async () => {
  // The address is from a range kept for private networks, so the embed is blocked and offers its
  // source instead of a button to load it.
  const { view } = await open('one\n\n<iframe src="https://192.168.1.1/"></iframe>');
  await expect.element(page.getByText(/192.168.1.1/)).toHaveAttribute('data-embed-state', 'blocked');
  await page.getByRole('button', { name: 'Show the HTML' }).click();
  await expect.poll(() => view.contentDOM.textContent).toContain('<iframe');
});

test('a page of the web is loaded by a click, follows its place, and ends with it', async () => {
  // Resolved by the test when the page is to end, with an object that carries its id.
  const ended = Promise.withResolvers<{ readonly id: string }>();
  // Stands in for the part of the program that shows web pages, and records what it is asked to
  // do.
  const port = {
    create: vi.fn<(given: { readonly id: string }) => Promise<unknown>>().mockResolvedValue(undefined),
    setBounds: vi.fn<() => void>(),
    destroy: vi.fn<() => void>(),
    onEnded: (listener: (event: { readonly id: string }) => void) => {
      void ended.promise.then(listener);
      return () => {};
    },
  };
  connectWebEmbeds(port);
  // The connection isn't tied to this editor, so it is taken back for the tests that follow.
  onTestFinished(() => connectWebEmbeds(undefined));
  const { view } = await open('one\n\n<iframe src="https://films.example/1"></iframe>\n\ntwo');
  const load = page.getByRole('button', { name: /films.example/ });
  await load.click();
  await vi.waitFor(() => expect(port.create).toHaveBeenCalledOnce());
  // Text above moves the embed down. The page must be given new bounds, not be ended and created
  // again.
  view.dispatch({ changes: { from: 0, insert: 'above\n\n' } });
  await vi.waitFor(() => expect(port.setBounds).toHaveBeenCalled());
  expect(port.destroy).not.toHaveBeenCalled();

  // The first argument of the last `create` carries the id of the page, so this reports the end of
  // that very page. The button is then there for another try.
  ended.resolve(port.create.mock.lastCall![0]);
  // Only the next attempt fails. The one after it succeeds, which makes three calls in all.
  port.create.mockRejectedValueOnce(new Error('offline'));
  await load.click();
  await vi.waitFor(() => expect(load.element().parentElement?.textContent).toContain('couldn’t be loaded'));
  await load.click();
  await vi.waitFor(() => expect(port.create).toHaveBeenCalledTimes(3));
  // Forgets earlier calls, so that the check below sees only what deleting the text brings about.
  port.destroy.mockClear();
  view.dispatch({ changes: { from: 0, to: view.state.doc.length } });
  // Checked right after the deletion without waiting: the page must end together with its place,
  // and it must be the one created last.
  expect(port.destroy).toHaveBeenCalledWith({ id: port.create.mock.lastCall![0].id });
});
