/*
 * Makes projects in three ways, from a template, by cloning and as a slide deck, mostly by calling
 * the desktop interface from within the window instead of clicking. What comes back is compared
 * with what then lies on the disk. The deck is also opened from its file in a separate browser,
 * because it has to work without the application.
 */
import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { chromium } from 'playwright';
import { expect, onTestFinished, test } from 'vitest';
import { findBrowser } from '#runtime/chromium/find-browser.ts';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';

test('a new project is made in the documents and opens in its window', async () => {
  const folder = makeTestFolder();
  const application = await startApplication({ folder });
  const window = await application.window();
  // The place is named by a grant that the application has handed out, not by a path.
  const created = await window.evaluate(async () => {
    const { grantId } = await marrovekDesktop!.getDefaultLocalProjectLocation();
    return marrovekDesktop!.createLocalProject({
      name: 'Garden',
      operationId: crypto.randomUUID(),
      source: {
        kind: 'template',
        ref: { sourceId: 'builtin', id: 'marrovek.project.getting-started', version: 1 },
      },
      locationGrantId: grantId,
      locale: 'de',
    });
  });
  const project = path.join(folder, 'documents/Marrovek/Garden');
  expect(created).toMatchObject({
    initialization: { path: project, initialOpenPath: 'README.md' },
    opening: { status: 'opened', result: { path: project } },
  });
  // The German heading shows that the locale has chosen the text.
  expect(readFileSync(path.join(project, 'README.md'), 'utf8')).toContain('# Erste Schritte');
});

test('a repository is cloned into the folder that the user picks', async () => {
  const folder = makeTestFolder();
  const origin = path.join(folder, 'ada/notes.git');
  const git = (...args: readonly string[]) => execFileSync('git', args, { cwd: folder });
  git('init', '--quiet', origin);
  // The name and address are given here, so that the commit doesn't depend on the git settings of
  // the computer. It is the one that commitCount counts below.
  git(
    '-C',
    origin,
    '-c',
    'user.name=Ada',
    '-c',
    'user.email=ada@example.org',
    'commit',
    '--quiet',
    '--allow-empty',
    '-m',
    'One',
  );
  const config = path.join(folder, 'gitconfig');
  writeFileSync(config, `[url "${folder}/"]\n  insteadOf = https://github.com/\n`);

  const application = await startApplication({ folder, environment: { GIT_CONFIG_GLOBAL: config } });
  const window = await application.window();
  const clone = () =>
    window.evaluate(() =>
      marrovekDesktop!.cloneRepository({ repositoryUrl: 'https://github.com/ada/notes' }),
    );
  expect(await clone()).toBeNull(); // the user has cancelled the dialog
  application.answerDialog(path.join(folder, 'documents'));
  expect(await clone()).toMatchObject({
    status: 'opened-current',
    path: path.join(folder, 'documents/notes'),
    workspace: { name: 'notes', commitCount: 1 },
  });
  // The clone is all that lies there: neither the cancelled attempt nor the cloning has left
  // anything behind.
  expect(readdirSync(path.join(folder, 'documents'))).toEqual(['notes']);
});

test('a slide deck is created, and can be presented and edited', async () => {
  const rootPath = makeTestFolder();
  const application = await startApplication({ arguments: [rootPath] });
  const window = await application.window();
  // The function runs in the page and can't see the variables of the test, so the folder is passed
  // as an argument. The ampersand, the space and the apostrophe in the name have to survive in
  // file names, addresses and HTML.
  const deck = await window.evaluate(async (folder) => {
    await marrovekDesktop!.getInitialWorkspace(); // from now on the window may change its folder
    return marrovekDesktop!.instantiateTemplate({
      rootPath: folder,
      templateId: 'slides.default',
      parentPath: null,
      name: "Ada & Bob's",
    });
  }, rootPath);
  expect(deck.openPath).toBe("Ada & Bob's/Ada & Bob's.marrovekapp");

  const browser = await chromium.launch({ executablePath: findBrowser() });
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  await page.goto(`file://${encodeURI(path.join(rootPath, deck.rootPath, 'index.html'))}`);
  // Returns the current slide, the progress and the title. With five slides, the first stands at
  // 20%.
  const shown = () =>
    page.evaluate(() => [
      document.querySelector('.is-active')?.getAttribute('aria-labelledby'),
      document.querySelector<HTMLElement>('.mv-progress > *')!.style.width,
      document.title,
    ]);
  expect(await shown()).toEqual(['slide-1-title', '20%', "Ada & Bob's"]);
  // Loading gives an empty list if no style sheet declares the font, so 1 means that the deck
  // brings it along.
  expect(await page.evaluate(() => document.fonts.load('1em Geist').then((fonts) => fonts.length))).toBe(1);
  // Each key starts from the slide that the one before has reached: left from 1 goes round to 5,
  // and Space from there to 1 again.
  for (const [key, slide] of [
    ['ArrowLeft', 5], // before the first comes the last
    ['Space', 1],
    ['End', 5],
    ['Home', 1],
    ['PageDown', 2],
  ] as const) {
    await page.keyboard.press(key);
    expect((await shown())[0], key).toBe(`slide-${slide}-title`);
  }
  // The deck is at slide 2. Space must only press the focused button and lead to 1; if it also
  // turned the page forward, the deck would be back at 2.
  await page.getByRole('button', { name: 'Previous slide' }).focus();
  await page.keyboard.press('Space');
  expect((await shown())[0]).toBe('slide-1-title');

  // A drag has to be longer than 60 pixels to turn the page. The first one must therefore leave
  // slide 1 in place, from which the second starts.
  for (const [distance, slide] of [
    [60, 1],
    [61, 2],
  ] as const) {
    await page.mouse.move(400, 300);
    await page.mouse.down();
    await page.mouse.move(400 - distance, 300);
    await page.mouse.up();
    expect((await shown())[0], `${distance} px to the left`).toBe(`slide-${slide}-title`);
  }

  const edited = await browser.newPage({ javaScriptEnabled: false }); // as in the window
  await edited.goto(page.url());
  // A click needs an element that is visible and not covered, so this slide has to be within reach
  // without any script.
  await edited.getByText('The plan').click({ timeout: 5000 });
});
