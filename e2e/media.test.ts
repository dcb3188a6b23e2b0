/*
 * Fills a project folder with generated files, some sound and some torn or misnamed, and opens
 * them one after another in a single window. The steps build on each other: the sound that is left
 * at half a second later shows that its place is kept while a PDF is open, and the dialog listener
 * is set before the first PDF opens and asked after the last. The helpers below build the bytes by
 * hand, so that what each file holds is known to the byte.
 */
import { mkdirSync, renameSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { crc32, deflateSync } from 'node:zlib';
import sharp from 'sharp';
import type { Dialog } from 'playwright';
import { expect, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { PDF_VIEWER_ORIGIN } from '#runtime/engine-pages.ts';
import { WAIT_MS } from '../scripts/patience.ts';
import { startApplication } from './application.ts';

test('pictures, sound and PDF open, and what the browser cannot show is offered to other programs', async () => {
  const folder = makeTestFolder();
  const project = path.join(folder, 'project');
  mkdirSync(project);
  const write = (name: string, bytes: Uint8Array | string) => writeFileSync(path.join(project, name), bytes);
  const picture = { width: 40, height: 30, channels: 3, background: 'green' } as const;
  write('beach.png', await sharp({ create: picture }).png().toBuffer());
  write('poster.png', makeHugePicture());
  write('birds.wav', makeSilence());
  write('plan.pdf', makePdf(9));
  // The field covers the whole page of 612 by 792 points, so a click anywhere on the page hits it.
  write('form.pdf', makePdf(1, '<< /Subtype /Widget /FT /Tx /T (Name) /Rect [0 0 612 792] /P 3 0 R >>'));
  // Sixty characters keep the PDF header but end within the first object, so this still passes for
  // a PDF, while words.pdf has no such header at all.
  write('torn.pdf', makePdf().slice(0, 60));
  write('words.pdf', 'These are words.');
  write('film.mp4', 'no film');
  write('heard.mp4', makeSilence()); // as a film whose pictures can't be decoded
  const application = await startApplication({ folder, arguments: [project] });
  const page = await application.window();
  const open = (name: string) => page.getByRole('treeitem', { name }).click();

  await open('beach');
  const image = page.getByRole('img', { name: 'beach.png' });
  await expect.poll(() => image.evaluate((each: HTMLImageElement) => each.naturalWidth)).toBe(40);
  // Nothing is clicked after this: the width goes from 40 to 50 only if the open preview notices
  // the new content by itself.
  write(
    'beach.png',
    await sharp({ create: { ...picture, width: 50 } })
      .png()
      .toBuffer(),
  );
  await expect.poll(() => image.evaluate((each: HTMLImageElement) => each.naturalWidth)).toBe(50);
  renameSync(path.join(project, 'beach.png'), path.join(project, 'coast.png'));
  await page.getByRole('img', { name: 'coast.png' }).waitFor();

  await open('poster');
  await page.getByText('MarroVek can’t show this picture.').waitFor(); // drawing it would end the window

  await open('birds');
  const sound = page.locator('audio');
  // The duration is NaN until the header has been read; then 8,000 samples at 8,000 a second make
  // 1.
  await expect.poll(() => sound.evaluate(({ duration }: HTMLAudioElement) => duration)).toBe(1);
  // Moving the position fires its event later, so a listener that is added after the assignment
  // still hears it. The sound isn't played and therefore stays at 0.5.
  await sound.evaluate((player: HTMLAudioElement) => {
    player.currentTime = 0.5;
    return new Promise((resolve) => player.addEventListener('timeupdate', resolve, { once: true }));
  });

  // Once a dialog has a listener, Playwright no longer dismisses it by itself, and an open one
  // would block the page. So the mock dismisses what it counts.
  const greet = vi.fn<(dialog: Dialog) => Promise<void>>((dialog) => dialog.dismiss());
  page.on('dialog', greet);
  await open('plan');
  const shown = page.locator('.pdf-preview[data-preview-state="embedded"][aria-busy="false"]');
  const frame = page.locator('.pdf-preview iframe');
  // Goes to the last page, leaves for the sound and returns. The address of the new frame then
  // tells at which page the PDF opens again.
  const comeBack = async () => {
    await shown.waitFor();
    await frame.click();
    await page.keyboard.press('End');
    await delay(200);
    await open('birds');
    await expect.poll(() => sound.evaluate(({ currentTime }: HTMLAudioElement) => currentTime)).toBe(0.5);
    await open('plan');
    return frame.getAttribute('src');
  };
  // A missing address counts as not there yet. The loop has no limit of its own, only that of the
  // test.
  while (!(await comeBack())?.endsWith('&page=9')); // a busy computer is slow to get there

  await open('form');
  // The selector for a finished preview would also match the plan that was open before, so the
  // frame of the form has to be there first.
  await page.locator('iframe[src*="form"]').waitFor();
  await shown.waitFor();
  // Each attempt clicks again and gives the notice two seconds, since a click before the form is
  // drawn is lost.
  await vi.waitFor(async () => {
    await frame.click(); // a busy computer may not have drawn the form yet
    await page.getByText('What you fill in here isn’t saved.').waitFor({ timeout: 2_000 });
  }, WAIT_MS);

  await open('torn');
  // The viewer is a frame within a frame: its own address has the viewer's origin, and only that
  // of its parent names the file. Both are asked for, so that the viewer of the form isn't taken
  // for this one.
  const viewer = await vi.waitUntil(() =>
    page
      .frames()
      .find((each) => each.url().startsWith(PDF_VIEWER_ORIGIN) && each.parentFrame()?.url().includes('torn')),
  );
  await viewer.getByRole('button', { name: 'Reload' }).click();
  // Reloading replaces the frame, so the one found above has to leave the page.
  await expect.poll(() => viewer.isDetached()).toBe(true);
  await open('words');
  await page.getByText('This file isn’t a PDF.').waitFor();
  expect(greet).not.toHaveBeenCalled();

  await open('heard');
  await page.locator('video').waitFor();
  await page.getByText('MarroVek can’t show this video.').waitFor();
  await open('film');
  // The same sentence still stands there for heard.mp4. Once the video element has gone, the
  // sentence can only be about film.mp4.
  await page.locator('video').waitFor({ state: 'detached' });
  await page.getByText('MarroVek can’t show this video.').waitFor();
  await page.getByRole('button', { name: 'Open in default app' }).click();
  await vi.waitUntil(() => application.opened().some(({ target }) => target.endsWith('film.mp4')));
});

/** A small file with 400 million points, all black. */
function makeHugePicture(): Uint8Array {
  const side = 20_000;
  // The last four bytes stay zero, which means greyscale without interlacing, so that a zero bit
  // is a black point.
  const header = Buffer.alloc(13);
  header.writeUInt32BE(side, 0);
  header.writeUInt32BE(side, 4);
  header[8] = 1; // bit for each point
  // Each row has a filter byte and 20,000 / 8 = 2,500 bytes of points. 20,000 rows of 2,501 bytes
  // are some 50 MB of zeros, which deflate to very little. The order of the keys is the order in
  // the file: IHDR must come first and IEND last.
  const parts = {
    IHDR: header,
    IDAT: deflateSync(Buffer.alloc(side * (1 + side / 8))),
    IEND: Buffer.alloc(0),
  };
  // A chunk is length, name, content and checksum. The length counts the content alone, while the
  // checksum covers the name as well; the empty IEND thus has length 0 and takes 12 bytes.
  const written = Object.entries(parts).map(([name, content]) => {
    const part = Buffer.concat([Buffer.alloc(4), Buffer.from(name), content, Buffer.alloc(4)]);
    part.writeUInt32BE(content.length);
    part.writeUInt32BE(crc32(part.subarray(4, -4)), part.length - 4);
    return part;
  });
  // As UTF-8, the first character would become two bytes and spoil the signature.
  return Buffer.concat([Buffer.from('\x89PNG\r\n\x1A\n', 'latin1'), ...written]);
}

/** A second of a sound file. */
function makeSilence(): Uint8Array {
  const rate = 8_000;
  const header = Buffer.alloc(44);
  header.write('RIFF');
  // The size leaves out the first eight bytes: 44 + 8,000 - 8 = 8,036.
  header.writeUInt32LE(36 + rate, 4);
  header.write('WAVEfmt ', 8);
  // Four numbers at 16, 20, 24 and 28. The second holds two fields of 16 bits, both 1: plain
  // samples and one channel.
  [16, 0x1_0001, rate, rate].forEach((value, index) => header.writeUInt32LE(value, 16 + 4 * index));
  // Again two fields: 1 byte for each sample, and 8 bits in it.
  header.writeUInt32LE(0x8_0001, 32);
  header.write('data', 36);
  header.writeUInt32LE(rate, 40);
  // Samples of 8 bits have no sign, so silence is the middle, 128, and not 0.
  return Buffer.concat([header, Buffer.alloc(rate, 128)]);
}

/** Of empty pages, or with a field to fill in. It has a script that would greet its reader. */
function makePdf(pages = 1, field = 'null'): string {
  // The place in this list gives an object its number, which the references rely on: the field
  // must stay fourth. All pages are the same object 3, named as often as there are pages.
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [4 0 R] >> /OpenAction << /S /JavaScript /JS (app.alert("Hello")) >> >>',
    `<< /Type /Pages /Count ${pages} /Kids [${'3 0 R '.repeat(pages)}] >>`,
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 612 792] /Annots [4 0 R] >>',
    field,
  ];
  const body = objects.map((object, index) => `${index + 1} 0 obj ${object} endobj`).join('\n');
  return `%PDF-1.7\n${body}\ntrailer << /Size 5 /Root 1 0 R >>\n%%EOF\n`;
}
