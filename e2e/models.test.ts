/*
 * Saves a connection with a key, lets an agent answer through it, and then looks for the key
 * wherever it could have been left: in the page, its storage, the console, the log and the files.
 * The application is ended before its files are read, so that what it writes while quitting is
 * searched, too. A second start on the same folder shows that the connection has outlived the
 * first.
 */
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';
import { startVerifiableModel } from './connect-model.ts';

const KEY = 'sk-meadow-0123456789';

test('an agent works with a key that is found in no file, no log and no page', async () => {
  // The server is closed when the test ends, even if it fails.
  await using server = await startVerifiableModel(() => ({ text: 'In the lower plot.' }), KEY);
  const folder = makeTestFolder();
  const project = path.join(folder, 'Garden');
  mkdirSync(project);
  const options = { folder, arguments: [project] };
  const first = await startApplication(options);
  const window = await first.window();
  // Listening starts before the key is typed, so that no message about it is missed.
  const said: string[] = [];
  window.on('console', (message) => said.push(message.text()));
  await window.getByRole('button', { name: 'Settings' }).click();
  await window.getByRole('button', { name: 'Models' }).click();
  await window.getByRole('button', { name: 'Add', exact: true }).click();
  await window.getByRole('textbox', { name: 'Name' }).fill('Village office');
  await window.getByRole('textbox', { name: 'Key' }).fill(KEY);
  await window.getByRole('textbox', { name: 'Address' }).fill(server.baseUrl);
  await window.getByRole('button', { name: 'Save connection' }).click();
  await window.getByRole('button', { name: 'Verify' }).click();
  await window.getByText('Verified', { exact: true }).waitFor();
  await window.getByRole('dialog').getByRole('button', { name: 'Close' }).click();

  await window.getByRole('button', { name: 'Agents and terminals' }).click();
  await window.getByRole('button', { name: 'Built-in Agent' }).click();
  await window.getByRole('textbox', { name: /^Message/ }).fill('Where do the beans go?');
  await window.keyboard.press('Enter');
  await window.getByText('In the lower plot.').waitFor();

  await window.getByRole('button', { name: 'Settings' }).click();
  await window.getByRole('button', { name: 'Village office' }).click();
  await window.getByRole('button', { name: 'Edit' }).click();
  // Taken while the connection is open for editing, where the key would most likely show. What has
  // been typed into a field isn't part of the HTML, so the values are read separately.
  const page = await window.evaluate(() =>
    [
      document.documentElement.outerHTML,
      ...Array.from(document.querySelectorAll('input'), ({ value }) => value),
      ...[localStorage, sessionStorage].flatMap((storage) => Object.values(storage)),
    ].join('\n'),
  );
  await first.end();

  expect([page, first.log(), ...said].filter((text) => text.includes(KEY))).toEqual([]);
  const files = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => path.join(parentPath, name));
  // Compares bytes instead of decoded text, so databases and other binary files are searched as
  // well.
  const filesWith = (...texts: (string | Buffer)[]) =>
    files.filter((file) => {
      const bytes = readFileSync(file);
      return texts.some((text) => bytes.includes(text));
    });
  // Shows that the search does find what has been saved; without this, the empty result below
  // would prove little.
  expect(filesWith('Village office').join()).toContain('connections.json');
  // The key is looked for as UTF-8, as UTF-16 and as Base64. The padding is cut off, so that
  // Base64 written without it is found, too.
  expect(filesWith(KEY, Buffer.from(KEY, 'utf16le'), btoa(KEY).replace(/=+$/u, ''))).toEqual([]);

  const second = await startApplication(options);
  const reopened = await second.window();
  await reopened.getByRole('button', { name: 'Settings' }).click();
  await reopened.getByRole('button', { name: 'Models' }).click();
  await reopened.getByRole('button', { name: 'Village office' }).click();
  // Nobody has pressed Verify in this run, so the result comes from what was saved.
  await reopened.getByText('Verified', { exact: true }).waitFor();
});
