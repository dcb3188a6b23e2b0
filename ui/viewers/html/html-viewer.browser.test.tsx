/*
 * Tries out in a real browser how a page is edited as it looks while its text also changes from
 * outside. Each test opens a page through `open`, which waits until the edited page is ready, then
 * presses on a text and types into the field that appears over it. Changes by others come in
 * through `session.reconcileExternalBaseline`. Several tests hold on to the iframe element from
 * before such a change: once it has left the document, the new page has taken its place.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { DocumentSessionBoundary } from '../../documents/editing/document-session-boundary.tsx';
import { createTextStorage, openText } from '../../fixtures/open-text.ts';
import { render } from '../../fixtures/render.tsx';
import type { PresetViewerRenderContext } from '../viewer-contract.ts';
import HtmlViewer from './html-viewer.tsx';

async function open(content: string) {
  // The callback answers each call with success and version '2'; changes from outside carry '3' or
  // '4' in the tests below.
  const storage = createTextStorage(content, async () => ({ ok: true, version: '2' }));
  const { document: opened, session } = await openText(storage, 'page.html');
  const context = {
    document: { path: 'page.html', name: 'page.html', type: 'html' },
    content,
    canEdit: true,
    htmlTrustMode: 'safe',
  } as PresetViewerRenderContext;
  render(
    <div style={{ display: 'flex', width: 700, height: 400 }}>
      <DocumentSessionBoundary document={opened} saveMode="auto">
        <HtmlViewer {...context} />
      </DocumentSessionBoundary>
    </div>,
  );
  // Searches anew at each call, so that polling also finds a page that was taken away and put
  // back.
  const findEdited = () => document.querySelector('.html-edited-page[data-ready="true"]');
  await expect.poll(findEdited).not.toBeNull();
  return { session, findEdited };
}

/** As long as a finger takes: the window hears a moment later that the page has the focus. */
const press = async (text: string, delay = 50) =>
  userEvent.click(page.frameLocator(page.elementLocator(document.querySelector('iframe')!)).getByText(text), {
    delay,
  });

test('a page that a program writes in two steps can be edited as it looks after the second one', async () => {
  const content = '<!doctype html><p>Boats</p>';
  const { session, findEdited } = await open(content);
  // The text breaks off inside a tag, so the page can't be edited, and a notice takes the place of
  // the edited page.
  session.reconcileExternalBaseline(`${content}<ma`, '3');
  await expect.element(page.getByRole('alert')).toBeVisible();
  session.reconcileExternalBaseline(`${content}<main></main>`, '4');
  await expect.poll(findEdited).not.toBeNull();
});

test('of a page that git could not merge one chooses what stays, and goes on writing there', async () => {
  const { session, findEdited } = await open('<!doctype html><p>Boats</p>');
  const sides = '<<<<<<< HEAD\n<p>Oars</p>\n=======\n<p>Sails</p>\n>>>>>>> 1a2b3c4 (Sails)\n';
  session.reconcileExternalBaseline(`<!doctype html>\n${sides}`, '3');
  // There is a button for each side, and `nth` counts from zero: this one keeps Sails and drops
  // Oars.
  await userEvent.click(page.getByRole('button', { name: /^Keep/ }).nth(1));
  await expect.poll(findEdited).not.toBeNull();
  await press('Sails');
  await expect.element(page.getByRole('textbox')).toHaveValue('Sails');
});

test('a click counts also when a program writes to the page before the button is let go', async () => {
  const { session } = await open('<!doctype html><p>Boats</p>');
  const frame = document.querySelector('iframe')!;
  // Not awaited yet: the button stays down for a second, and the change has to arrive within it.
  const pressed = press('Boats', 1_000);
  // The focus on the frame shows that the press has begun. Without this wait the change could come
  // before it.
  await expect.poll(() => document.activeElement).toBe(frame);
  session.reconcileExternalBaseline('<!doctype html><p>Boats</p><p>Oars</p>', '3');
  await pressed;
  await expect.element(page.getByRole('textbox')).toHaveValue('Boats');
  await userEvent.keyboard('{Escape}');
  await expect.poll(() => frame.isConnected).toBe(false);
});

test.each(['transform: translate(50%, 50%)', 'transform: scale(1.1)', 'scale: 1.05'])(
  'a text with %s can be written on',
  async (style) => {
    // Moved or enlarged text is drawn elsewhere than its layout box alone would say; the field
    // must open for it all the same.
    await open(`<!doctype html><h1 style="${style}">Boats</h1>`);
    await press('Boats');
    await expect.element(page.getByRole('textbox')).toHaveValue('Boats');
  },
);

// In some fonts, letters lie half a pixel higher.
test.each([
  ['display: grid; place-content: center', /^(?:41\.5|42)px 0px 0px 1\d\d/],
  ['direction: rtl; border: 10px solid', /^(?:9\.5|10)px 10px 0px$/],
  ['line-height: 40px; padding: 5px; text-align: center', /^(?:4\.5|5)px 5px 0px$/],
])('a text stays where it is while it is written: %s', async (style, padding) => {
  // With a box of 100 px and a line of 16 px, centring leaves (100 - 16) / 2 = 42 px above the
  // text, the first padding expected. In the other two rows the border of 10 px and the padding of
  // 5 px must turn up as padding of the field.
  await open(
    `<!doctype html><p style="margin: 0; width: 400px; height: 100px; font: 16px/16px monospace; ${style}">Boat</p>`,
  );
  await press('Boat');
  const field = page.getByRole('textbox');
  await expect.element(field).toBeVisible();
  expect(getComputedStyle(field.element()).padding).toMatch(padding);
});

test('a paragraph that was emptied can be written on again', async () => {
  // An empty paragraph has no text to be found by, so the title serves to find it.
  await open('<!doctype html><p title="Oars"></p>');
  const frame = page.frameLocator(page.elementLocator(document.querySelector('iframe')!));
  await userEvent.click(frame.getByTitle('Oars'));
  await expect.element(page.getByRole('textbox')).toHaveValue('');
});

test('what is searched for is not written into the page', async () => {
  await open('<!doctype html><p>Boats</p>');
  await press('Boats');
  await expect.element(page.getByRole('textbox')).toHaveFocus();
  // The focus must be back in the frame after these keys, so that no text field is there to take
  // what is typed next.
  await userEvent.keyboard('{Control>}f{/Control}');
  expect(document.activeElement?.localName).toBe('iframe');
});

test('whoever presses Tab, and types on, writes on, and gets no other font size', async () => {
  await open('<!doctype html><p>Boats</p>');
  await press('Boats');
  await expect.element(page.getByRole('combobox')).toBeVisible();
  // The combobox shows the font size. If Tab led there, "24 oars" would go into it instead of the
  // text, and 16px might not stay.
  await userEvent.keyboard('{End}{Tab}24 oars');
  await expect.element(page.getByRole('textbox')).toHaveValue('Boats24 oars');
  await expect.element(page.getByRole('combobox')).toHaveValue('16px');
});

test('whoever presses beside a button of the tools over a text writes on there', async () => {
  await open('<!doctype html><p>Boats</p>');
  await press('Boats');
  const tools = page.getByRole('toolbar');
  // Makes a strip without buttons along the edge, so that the point 1, 1 hits the toolbar itself.
  (tools.element() as HTMLElement).style.padding = '4px';
  await userEvent.click(tools, { position: { x: 1, y: 1 } });
  await userEvent.keyboard('{End}, oars');
  await expect.element(page.getByRole('textbox')).toHaveValue('Boats, oars');
});

test('whoever looks at another window while writing writes on in the same text, and sees what changes there', async () => {
  const { session } = await open('<!doctype html><p>Boats</p>');
  await press('Boats');
  await userEvent.keyboard('{End}');
  // The browser tells it so; the field stays the active one.
  page
    .getByRole('textbox')
    .element()
    .dispatchEvent(new FocusEvent('focusout', { bubbles: true }));
  await userEvent.keyboard(', oars');
  await expect.element(page.getByRole('textbox')).toHaveValue('Boats, oars');

  // Makes the document say that another window has the focus, while `document.activeElement` stays
  // what it was. The mock is undone when the test finishes, even if an expectation fails.
  vi.spyOn(document, 'hasFocus').mockReturnValue(false);
  onTestFinished(() => void vi.restoreAllMocks());
  // Puts the caret before the last letter. The `k` typed later must give "oarks", which shows that
  // the caret outlived the change of frames.
  await userEvent.keyboard('{ArrowLeft}');
  const frame = document.querySelector('iframe')!;
  session.reconcileExternalBaseline('<!doctype html><p>Boats, oars</p><p>Sails</p>', '3');
  await expect.poll(() => frame.isConnected).toBe(false);
  await expect.element(page.getByRole('textbox')).toHaveFocus();
  await userEvent.keyboard('k');
  await expect.element(page.getByRole('textbox')).toHaveValue('Boats, oarks');
  await press('Sails');
  await expect.element(page.getByRole('textbox')).toHaveValue('Sails');
});

test('whoever leaves for another window while writing sees there what was changed before', async () => {
  const { session } = await open('<!doctype html><p>Boats</p>');
  await press('Boats');
  await expect.element(page.getByRole('textbox')).toHaveFocus();
  const frame = document.querySelector('iframe')!;
  session.reconcileExternalBaseline('<!doctype html><p>Boats</p><p>Sails</p>', '3');
  vi.spyOn(document, 'hasFocus').mockReturnValue(false);
  onTestFinished(() => void vi.restoreAllMocks());
  // The change came in while the text was being written on. The window's blur is the signal after
  // which the new page must appear, with the focus still in the field.
  dispatchEvent(new FocusEvent('blur'));
  await expect.poll(() => frame.isConnected).toBe(false);
  await expect.element(page.getByRole('textbox')).toHaveFocus();
});

test('whoever has gone on from a text to its tools keeps the keys there while the page changes', async () => {
  const { session } = await open('<!doctype html><p>Boats</p>');
  await press('Boats');
  await expect.element(page.getByRole('combobox')).toBeVisible();
  // From here on the tools have the focus, not the text. When the new page comes, the field must
  // not return and catch the "!".
  (page.getByRole('combobox').element() as HTMLElement).focus();
  vi.spyOn(document, 'hasFocus').mockReturnValue(false);
  onTestFinished(() => void vi.restoreAllMocks());
  const frame = document.querySelector('iframe')!;
  session.reconcileExternalBaseline('<!doctype html><p>Boats</p><p>Sails</p>', '3');
  await expect.poll(() => frame.isConnected).toBe(false);
  await userEvent.keyboard('!');
  await expect.element(page.getByRole('textbox')).not.toBeInTheDocument();
});

test('whoever writes while git changes the files writes on in the same text', async () => {
  const { session } = await open('<!doctype html><p>Boats</p>');
  await press('Boats');
  await userEvent.keyboard('{End}');
  // Holds the session until `release` is called, as an operation on the files does.
  const release = await session.prepareOperation();
  // The field has lost the focus by now, so ", oars" is typed with the focus on the body. It must
  // still end up in the text, ahead of the ", sails" that follows the release.
  await expect.poll(() => document.activeElement).toBe(document.body);
  await userEvent.keyboard(', oars');
  release();
  await userEvent.keyboard(', sails');
  await expect.element(page.getByRole('textbox')).toHaveValue('Boats, oars, sails');
});

test('whoever takes back what others have written further down the page sees it go', async () => {
  // Sixty paragraphs are far taller than the view of 400 px, so Day 50 starts out of sight.
  const days = Array.from({ length: 60 }, (_, day) => `<p>Day ${day}</p>`).join('');
  const { session } = await open(`<!doctype html>${days}`);
  await press('Day 0');
  await userEvent.keyboard('!');
  session.reconcileExternalBaseline(`<!doctype html>${days.replace('Day 50', 'Day 50, with rain')}`, '3');
  const frame = document.querySelector('iframe')!;
  await userEvent.keyboard('{Control>}z{/Control}');
  await expect.poll(() => frame.isConnected).toBe(false);
  const next = document.querySelector('iframe')!;
  // Day 50 can lie 8 px above the lower edge only if the page has scrolled there. Its value
  // without ", with rain" shows that the change by others was taken back.
  await userEvent.click(next, { position: { x: 30, y: next.clientHeight - 8 } });
  await expect.element(page.getByRole('textbox')).toHaveValue('Day 50');
});
