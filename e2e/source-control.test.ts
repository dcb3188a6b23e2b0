import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright';
import { expect, test, vi } from 'vitest';
import { runTestGit } from '#local-api/git/test-git.ts';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { makeWordDocument } from '#ui/fixtures/word-document.ts';
import { TEST_MS } from '../scripts/patience.ts';
import { startApplication } from './application.ts';

test('what is typed is in the commit that follows, and goes with the changes that are discarded or put aside', async () => {
  const project = makeTestFolder();
  const git = (...args: readonly string[]) => runTestGit(project, args);
  const file = path.join(project, 'notes.md');
  git('init', '--quiet');
  git('config', 'user.name', 'Ada');
  git('config', 'user.email', 'ada@example.test');
  writeFileSync(file, 'Notes\n');
  git('add', '--all');
  git('commit', '--quiet', '--message', 'Start');

  const application = await startApplication({ arguments: [project] });
  const window = await application.window();
  await window.locator('.desktop-titlebar-changes').click();
  const pane = window.getByRole('region', { name: 'Changes' });
  const text = window.locator('.cm-content').first();
  await window.getByRole('treeitem', { name: 'notes' }).click();
  async function type(words: string): Promise<void> {
    await text.click();
    await window.keyboard.press('ControlOrMeta+End');
    await window.keyboard.type(words);
    await pane.getByRole('button', { name: 'notes.md', exact: true }).waitFor();
  }

  await type('one');
  await text.click();
  await window.keyboard.press('ControlOrMeta+End');
  await window.keyboard.type(' two');
  await pane.getByRole('button', { name: 'Commit all' }).click();
  await pane.getByText('No changes').waitFor();
  expect(git('show', 'HEAD:notes.md')).toBe('Notes\none two');

  await type(' discarded');
  await pane.getByRole('button', { name: /^Discard the changes in/ }).click();
  await window.getByRole('alertdialog').getByRole('button', { name: 'Discard' }).click();
  await pane.getByText('No changes').waitFor();
  await vi.waitFor(async () => expect(await text.innerText()).not.toContain('discarded'));

  await type(' aside');
  await pane.getByRole('button', { name: 'More actions' }).click();
  await window.getByRole('menuitem', { name: 'Put all changes aside' }).click();
  await pane.getByText('No changes').waitFor();
  await vi.waitFor(async () => expect(await text.innerText()).not.toContain('aside'));
  await pane.getByRole('button', { name: 'Bring back what was put aside' }).click();
  await vi.waitFor(async () => expect(await text.innerText()).toContain('one two aside'));
  expect(readFileSync(file, 'utf8')).toBe('Notes\none two aside');
});

test('a changed Word document reads like prose, with its changes in it', async () => {
  const project = makeTestFolder();
  const git = (...args: readonly string[]) => runTestGit(project, args);
  const write = async (...paragraphs: readonly string[]) =>
    writeFileSync(path.join(project, 'plan.docx'), await makeWordDocument(paragraphs));
  git('init', '--quiet');
  await write('The garden', 'We water the roses every morning.', 'The pond is empty.');
  git('add', '--all');
  git('-c', 'user.name=Ada', '-c', 'user.email=ada@example.test', 'commit', '--quiet', '--message', 'Start');
  await write('The garden', 'We water the roses every evening.', 'The pond is empty.', 'Frogs are welcome.');

  const application = await startApplication({ arguments: [project] });
  const window = await application.window();
  await window.locator('.desktop-titlebar-changes').click();
  const pane = window.getByRole('region', { name: 'Changes' });
  await pane.getByRole('button', { name: 'plan.docx', exact: true }).click();
  await pane.getByText('4 words added, 1 word removed, in 2 paragraphs.').waitFor();
  expect(await pane.locator('del').allInnerTexts()).toEqual(['morning']);
  expect(await pane.locator('ins').allInnerTexts()).toEqual(['evening', 'Frogs are welcome.']);
});

/** Of somebody whose git knows no name yet, and does not make one up, as it would on some computers. */
function makeNewHome(): Record<string, string> {
  const home = makeTestFolder();
  writeFileSync(path.join(home, '.gitconfig'), '[user]\n\tuseConfigOnly = true\n');
  return { HOME: home, XDG_CONFIG_HOME: home, GIT_CONFIG_NOSYSTEM: '1' };
}

async function enterAuthor(window: Page): Promise<void> {
  await window.getByLabel('Your name').fill('Ada');
  await window.getByLabel('Your email address').fill('ada@example.test');
  await window.keyboard.press('Enter');
}

test('a pull asks for the name that its commits need; a conflict is resolved in the document, and open work comes back', async () => {
  const [server, project, colleague] = [makeTestFolder(), makeTestFolder(), makeTestFolder()];
  const git = (folder: string, ...args: readonly string[]) => runTestGit(folder, args);
  const commit = (folder: string, text: string): void => {
    writeFileSync(path.join(folder, 'notes.md'), `${text}\n`);
    git(folder, 'add', '--all');
    git(folder, 'commit', '--quiet', '--message', text);
  };
  git(server, 'init', '--quiet', '--bare');
  git(project, 'clone', '--quiet', server, '.');
  writeFileSync(path.join(project, 'open.md'), 'Open');
  commit(project, 'Start');
  git(project, 'push', '--quiet');
  git(colleague, 'clone', '--quiet', server, '.');
  commit(colleague, 'Theirs');
  git(colleague, 'push', '--quiet');
  commit(project, 'Mine');
  git(project, 'fetch', '--quiet');

  const application = await startApplication({ arguments: [project], environment: makeNewHome() });
  const window = await application.window();
  await window.locator('.desktop-titlebar-changes').click();
  const pane = window.getByRole('region', { name: 'Changes' });
  await window.getByRole('treeitem', { name: 'open' }).click();
  const text = window.locator('.cm-content').first();
  await vi.waitFor(async () => expect(await text.innerText()).toBe('Open'));
  await text.click();
  await window.keyboard.press('ControlOrMeta+End');
  await window.keyboard.type(' work');
  await pane.getByRole('button', { name: 'Pull', exact: true }).click();
  await enterAuthor(window);
  await pane.getByText('come back at the end').waitFor();
  await window.getByRole('button', { name: /main.* \(unfinished\)/ }).waitFor();

  const conflict = pane.getByRole('button', { name: 'notes.md', exact: true });
  await conflict.click();
  await window.getByRole('button', { name: 'Keep mine' }).click();
  await conflict.hover();
  await pane.getByRole('button', { name: /^Mark .* as resolved/ }).click();
  await pane.getByRole('button', { name: 'Continue' }).click();
  await pane.getByRole('button', { name: 'open.md', exact: true }).waitFor();
  expect(git(project, 'log', '--format=%s')).toBe('Mine\nTheirs\nStart');
  expect(readFileSync(path.join(project, 'notes.md'), 'utf8')).toBe('Mine\n');
  expect(readFileSync(path.join(project, 'open.md'), 'utf8')).toBe('Open work');
});

test('on a new computer, somebody starts a history, tells their name once, and exchanges commits', async () => {
  const [server, project, colleague] = [makeTestFolder(), makeTestFolder(), makeTestFolder()];
  const git = (folder: string, ...args: readonly string[]) => runTestGit(folder, args);
  const write = (folder: string, name: string, text: string) => writeFileSync(path.join(folder, name), text);
  git(server, 'init', '--quiet', '--bare');
  write(project, 'notes.md', 'Mine\n');

  const application = await startApplication({ arguments: [project], environment: makeNewHome() });
  const window = await application.window();
  await window.locator('.desktop-titlebar-changes').click();
  const pane = window.getByRole('region', { name: 'Changes' });
  await pane.getByRole('button', { name: 'Start a history' }).click();
  await pane.getByRole('button', { name: 'Commit all' }).click();
  await enterAuthor(window);
  await pane.getByText('No changes').waitFor({ timeout: 0 });

  git(project, 'remote', 'add', 'origin', server);
  await pane.getByRole('button', { name: 'Publish' }).click();
  await pane.getByText('No changes').waitFor({ timeout: 0 });
  git(colleague, 'clone', '--quiet', server, '.');
  write(colleague, 'theirs.md', 'Theirs\n');
  git(colleague, 'add', '--all');
  git(colleague, 'commit', '--quiet', '--message', 'Theirs');
  git(colleague, 'push', '--quiet');

  write(project, 'notes.md', 'Mine, too\n');
  await pane.getByRole('button', { name: 'Commit all' }).click();
  await pane.getByRole('button', { name: 'Push' }).click();
  await pane.getByText('Pull them first').waitFor({ timeout: 0 });
  await pane.getByRole('button', { name: 'Pull', exact: true }).click();
  await vi.waitFor(
    () => expect(readFileSync(path.join(project, 'theirs.md'), 'utf8')).toBe('Theirs\n'),
    TEST_MS,
  );
  await pane.getByRole('button', { name: 'Push' }).click();
  await pane.getByText('No changes').waitFor({ timeout: 0 });
  expect(git(server, 'log', '--format=%s, %an, %cn')).toBe(
    'Update notes.md, Ada, Ada\nTheirs, Ada, Ada\nUpdate notes.md, Ada, Ada',
  );
});
