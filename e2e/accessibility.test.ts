/*
 * Walks through the running application twice and lets axe judge the page at its stops: first from
 * an empty start to the ways of making a project, then through an open project, its menus, the
 * settings and the list of projects. Both walks share one check, which looks at the page as it
 * stands, so each step has to bring up its menu or dialog before the check is called.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import path from 'node:path';
import type { AxeResults } from 'axe-core';
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';

/**
 * Read as text, because it is evaluated inside the page, where Node's modules cannot be imported.
 */
const axe = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');

/** An open menu takes the focus and says what it is: it needs no landmark around it. */
const everything = `rules: { region: { enabled: !document.querySelector('[role="menu"]') } }`;
/**
 * Dark differs from light in its colours, so the second pass repeats just this rule.
 */
const contrast = `runOnly: ['color-contrast']`;

/** What a screen reader or somebody with weak eyes would stumble over, in light and in dark. */
async function expectNoBarriers(window: Page): Promise<void> {
  // Collected over both schemes, so that one failing run lists everything at once.
  const barriers: string[] = [];
  // The script leaves a global behind, which a reload would take away; asking the page itself
  // stays right in both cases.
  if (!(await window.evaluate(`'axe' in globalThis`))) await window.evaluate(axe); // large: once for each page
  for (const [colorScheme, checks] of [['light', everything] as const, ['dark', contrast] as const]) {
    // A colour that still fades is not the one that people read.
    await window.emulateMedia({ colorScheme, reducedMotion: 'reduce' });
    // The chosen checks are pasted into the options as source: for dark this reads `axe.run({
    // resultTypes: ['violations'], runOnly: ['color-contrast'] })`.
    const { violations } = await window.evaluate<AxeResults>(
      `axe.run({ resultTypes: ['violations'], ${checks} })`,
    );
    for (const { id, nodes } of violations) {
      for (const { html, failureSummary } of nodes) {
        barriers.push(`${colorScheme} ${id}: ${html.slice(0, 160)} ${failureSummary}`);
      }
    }
  }
  expect(barriers).toEqual([]);
}

test('the way from the first start to a project has no barriers', async () => {
  const application = await startApplication();
  const window = await application.window();
  await window.getByRole('button', { name: 'Create project' }).waitFor();
  // An inert section cannot be reached, so the check waits for one that is in use.
  await window.locator('section:not([inert])').first().waitFor();
  await expectNoBarriers(window);

  await window.getByRole('button', { name: 'Create project' }).click();
  await expectNoBarriers(window);
  // The dialog has to go before the button for the import can be clicked.
  await window.keyboard.press('Escape');
  await window.getByRole('button', { name: 'Import' }).click();
  await expectNoBarriers(window);
  await window.getByRole('button', { name: 'GitHub' }).click();
  await expectNoBarriers(window);
});

test('a project, its menus and dialogs, the settings and both homes have no barriers', async () => {
  const project = path.join(makeTestFolder(), 'garden');
  mkdirSync(path.join(project, 'plans'), { recursive: true });
  // Ninety lines, each with keywords, a string and a comment, so that the colours of the
  // highlighting are judged too.
  writeFileSync(path.join(project, 'bloom.ts'), 'export const month = "May"; // the best one\n'.repeat(90));
  writeFileSync(path.join(project, 'soil.txt'), 'Chalk\n');
  const application = await startApplication({ arguments: [project] });
  const window = await application.window();
  const row = (name: string) => window.getByRole('treeitem', { name });
  // Goes from the open project to the list of all projects and back, with a check at the menu and
  // at the list. It ends when the row `bloom` is there again, so the next step finds the project
  // loaded.
  const home = async () => {
    await window.getByRole('button', { name: /^Project menu/ }).click();
    await expectNoBarriers(window);
    await window.getByRole('menuitem', { name: 'All projects' }).click();
    const projects = window.getByRole('region', { name: 'Projects' });
    await projects.waitFor();
    await expectNoBarriers(window);
    await projects
      .getByRole('button', { name: /garden/ })
      .first()
      .click();
    await row('bloom').waitFor();
  };
  await row('bloom').click();
  await window.locator('.cm-content').waitFor();
  // Dropped well below the top left corner of the text; the next line needs an editor labelled
  // `soil.txt` to come of it.
  await row('soil').dragTo(window.locator('.cm-content'), { targetPosition: { x: 10, y: 300 } });
  await window.locator('[data-editor-label="soil.txt"] .cm-content').click();
  await window.keyboard.press('ControlOrMeta+f');
  // The keys go to whatever has the focus, so typing waits until the search is open.
  await window.getByRole('search').waitFor();
  await window.keyboard.type('Chalk');
  await expectNoBarriers(window);

  await row('bloom').click({ button: 'right' });
  await expectNoBarriers(window);
  await window.getByRole('menuitem', { name: 'Rename' }).click();
  await expectNoBarriers(window);
  await window.keyboard.press('Escape');
  await home();

  await window.getByRole('button', { name: 'Settings' }).click();
  const dialog = window.getByRole('dialog');
  // Sections that are disabled cannot be clicked, and are left out.
  const sections = dialog.getByRole('navigation').getByRole('button', { disabled: false });
  // `all()` takes what is there at that moment without waiting, and with no section yet the loop
  // would check nothing.
  await sections.first().waitFor();
  for (const section of await sections.all()) {
    await section.click();
    await expectNoBarriers(window);
  }
  await sections.getByText('Models').click();
  await dialog.getByRole('button', { name: 'Add', exact: true }).click();
  await dialog.getByText('Ollama').click();
  await expectNoBarriers(window);
  await dialog.getByRole('button', { name: 'Save connection' }).click();
  await dialog.getByRole('button', { name: 'Remove connection' }).click();
  await expectNoBarriers(window);
  await sections.getByText('Experimental').click(); // with the project bar, and the projects as cards
  // `check()` leaves a box alone that is already ticked, where a click would clear it.
  for (const choice of await dialog.getByRole('checkbox').all()) await choice.check();
  await window.keyboard.press('Escape');
  await home();
});
