import { globSync, mkdirSync, readFileSync, statSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startTestServer } from '../main/agents/models/test-model-servers.ts';
import { startApplication } from './application.ts';

const KEY = 'sk-meadow-0123456789';

test('a key that was saved is found in no file, no log and no page, and serves after a restart', async () => {
  await using server = await startTestServer({
    '/v1/models': ({ headers }) =>
      headers.authorization === `Bearer ${KEY}` ? { data: [{ id: 'hedge-3b' }] } : 401,
  });
  const folder = makeTestFolder();
  const project = path.join(folder, 'Garden');
  mkdirSync(project);
  const options = { folder, arguments: [project] };
  const first = await startApplication(options);
  const window = await first.window();
  const said: string[] = [];
  window.on('console', (message) => said.push(message.text()));
  await window.getByRole('button', { name: 'Settings' }).click();
  await window.getByRole('button', { name: 'Models' }).click();
  await window.getByRole('button', { name: 'Add', exact: true }).click();
  await window.getByRole('textbox', { name: 'Name' }).fill('Village office');
  await window.getByRole('textbox', { name: 'Key' }).fill(KEY);
  await window.getByRole('textbox', { name: 'Address' }).fill(server.baseUrl);
  await window.getByRole('button', { name: 'Save connection' }).click();
  await window.getByText('hedge-3b').waitFor();
  await window.getByRole('button', { name: 'Edit' }).click();
  const page = await window.evaluate(() =>
    [
      document.documentElement.outerHTML,
      ...Array.from(document.querySelectorAll('input'), ({ value }) => value),
      ...[localStorage, sessionStorage].flatMap((storage) => Object.values(storage)),
    ].join('\n'),
  );
  await first.end();

  expect([page, first.log(), ...said].filter((text) => text.includes(KEY))).toEqual([]);
  const files = globSync('**', { cwd: folder }).filter((file) => statSync(path.join(folder, file)).isFile());
  expect(files.some((file) => file.includes('credentials'))).toBe(true);
  const forms = [Buffer.from(KEY), Buffer.from(KEY, 'utf16le'), Buffer.from(btoa(KEY).replace(/=+$/u, ''))];
  const telling = files.filter((file) => {
    const bytes = readFileSync(path.join(folder, file));
    return forms.some((form) => bytes.includes(form));
  });
  expect(telling).toEqual([]);

  const second = await startApplication(options);
  const reopened = await second.window();
  await reopened.getByRole('button', { name: 'Settings' }).click();
  await reopened.getByRole('button', { name: 'Models' }).click();
  await reopened.getByRole('button', { name: 'Village office' }).click();
  await reopened.getByText('hedge-3b').waitFor();
});
