/*
 * Checks single parts of the interface on test screens in a browser, without starting the desktop
 * application. One browser with one build serves all tests, and each test asks it for pages of its
 * own. Some screens are operated like the real interface, while others measure themselves and only
 * hand over a result. Comparisons of looks read the computed styles, so they hold for what the
 * browser applies.
 */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { AxeResults } from 'axe-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openHarnesses, type HarnessBrowser } from './harness-page.ts';

/**
 * Shared by all tests and set before the first of them.
 */
let harnesses: HarnessBrowser;
// Opening includes a complete build of the screens, so it is done once and not per test.
beforeAll(async () => {
  harnesses = await openHarnesses();
});
afterAll(() => harnesses.close());

/**
 * Five themes in two modes make ten looks, and the last entry, which comes in one mode here, makes
 * eleven.
 */
const LOOKS = [
  ...['neutral', 'warm', 'newspaper', 'github', 'graphite'].flatMap((name) =>
    ['light', 'dark'].map((mode) => ({ style: 'default', theme: `default.${name}`, mode })),
  ),
  { style: 'windows-xp', theme: 'windows-xp.luna-blue', mode: 'light' },
];

test('every look that comes with the application can be read, and large letters fit into its parts', async () => {
  const axe = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');
  // Faults are gathered over all looks and compared once at the end, so one run names everything
  // that is wrong.
  const faults: string[] = [];
  const page = await harnesses.show('appearance');
  await page.locator('[data-appearance-visual-ready]').waitFor();
  // The checker is put into the page once. The looks are then changed without loading the page
  // again, which would remove it.
  await page.evaluate(axe);
  for (const look of LOOKS) {
    const address = `?${new URLSearchParams({ harness: 'appearance', scale: 'large', ...look })}`;
    await page.evaluate((next) => {
      // Replacing the address doesn't raise `popstate` by itself, so the event is sent by hand to
      // make the screen read its new address.
      history.replaceState(null, '', next);
      dispatchEvent(new PopStateEvent('popstate'));
    }, address);
    await page.locator(`main[data-sub-theme-id="${look.theme}"]`).waitFor();
    // Finds parts whose text is taller than their box and is clipped there. Parts with visible
    // overflow lose nothing and are skipped. One pixel is allowed for rounding: in a box of 20, a
    // content height of 21 passes and 22 is reported.
    const cut = await page.evaluate(() =>
      [...document.querySelectorAll('button, label, [role="treeitem"]')]
        .filter((each) => each.checkVisibility() && getComputedStyle(each).overflowY !== 'visible')
        .filter(({ scrollHeight, clientHeight }) => clientHeight > 0 && scrollHeight > clientHeight + 1)
        .map((each) => `cut off: ${each.outerHTML.slice(0, 160)}`),
    );
    const { violations } = await page.evaluate<AxeResults>(`axe.run({ runOnly: ['color-contrast'] })`);
    const pale = violations.flatMap(({ nodes }) => nodes.map(({ html }) => `pale: ${html.slice(0, 160)}`));
    faults.push(...[...cut, ...pale].map((fault) => `${look.theme} ${look.mode} ${fault}`));
  }
  expect(faults).toEqual([]);
});

// The second column goes into the name of the global in which the screen leaves its result, such
// as `__MARROVEK_AGENT_TOOL_STABILITY_SMOKE_RESULT__`. Only the fields listed are compared; a
// result may contain more.
test.each([
  ['agent-tool-stability', 'AGENT_TOOL_STABILITY', { passed: true }],
  ['agent-render-stability', 'AGENT_RENDER_STABILITY', { passed: true, steps: 18 }],
  ['markdown-line-geometry', 'MARKDOWN_LINE_GEOMETRY', { ok: true }],
])('what %s measures is as it should be', async (name, subject, expected) => {
  expect(await harnesses.measure(name, subject)).toMatchObject(expected);
});

test('a theme reaches the text of a document, the tools beside it and their draft', async () => {
  const note = await harnesses.show('markdown-theme');
  const fontOf = () => note.locator('.cm-content').evaluate((text) => getComputedStyle(text).fontFamily);
  const before = await fontOf();
  // The event is sent straight to the element, without the checks for visibility that a real click
  // would make.
  await note.locator('[data-smoke-select-newspaper]').dispatchEvent('click');
  await expect.poll(fontOf).not.toBe(before);

  const tools = await harnesses.show('auxiliary-appearance');
  const draft = tools.getByRole('textbox', { name: 'Message codex' });
  await draft.fill('Draft survives theme changes');
  const canvasOf = () => tools.locator('main').evaluate((main) => getComputedStyle(main).backgroundColor);
  const light = await canvasOf();
  await tools.locator('[data-smoke-toggle-theme]').dispatchEvent('click');
  await expect.poll(canvasOf).not.toBe(light);
  // The draft is read after the colours have changed, so a tool that was built anew for the theme
  // would be found out by its empty field.
  expect(await draft.textContent()).toBe('Draft survives theme changes');
});

test('menus, launchers and groups of terminals answer their user', async () => {
  const menu = await harnesses.show('workspace-menu');
  await menu.getByRole('menuitem', { name: 'Notes' }).waitFor();

  const launcher = await harnesses.show('terminal-launcher', { scenario: 'discovery' });
  // The screen offers this object only once it has loaded, and calling it earlier would fail.
  await launcher.waitForFunction(() => '__launcherDiscoverySmoke' in globalThis);
  await launcher.evaluate(() => Reflect.get(globalThis, '__launcherDiscoverySmoke').setDiscovery(['codex']));
  await launcher.getByRole('button', { name: 'codex' }).first().click();
  await launcher.getByText('agent-chat:codex').waitFor();

  const split = await harnesses.show('terminal-split');
  await split.getByRole('button', { name: 'New tab' }).click();
  // Moves the tab into a group of its own on the right, after which two sessions are presented at
  // the same time.
  await split.getByRole('tab', { name: 'Terminal 2' }).press('Alt+Shift+ArrowRight');
  const output = split.locator('.desktop-terminal-split-smoke-output');
  // Polls the state that the screen prints as JSON.
  await expect
    .poll(async () => JSON.parse((await output.textContent())!))
    .toMatchObject({
      activeGroupId: 'smoke-group-5',
      presentedSessionIds: ['smoke-session-1', 'smoke-session-3'],
    });
});
