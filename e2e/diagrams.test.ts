/*
 * Opens a note with a Mermaid diagram whose own settings name a background picture at another
 * address. The listener is in place before the note is opened, so it also hears what the drawing
 * asks for. The diagram must appear without another window and without a request beyond the
 * application's own address.
 */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';

test('a diagram is drawn in a page that nobody sees, and asks for nothing outside', async () => {
  const project = makeTestFolder();
  const hostile = '%%{init: {"themeCSS": "svg { background: url(http://127.0.0.1:9/leak) }"}}%%';
  writeFileSync(path.join(project, 'plan.md'), `\`\`\`mermaid\n${hostile}\ngraph LR\nSow --> Reap\n\`\`\`\n`);
  const application = await startApplication({ arguments: [project] });
  const page = await application.window();
  const asked: string[] = [];
  page.context().on('request', (request) => asked.push(request.url()));
  await page.getByRole('treeitem', { name: 'plan' }).click();
  await page.locator('.cm-md-diagram-preview').getByText('Reap').waitFor();
  expect(application.windows()).toHaveLength(1);
  expect(asked.filter((address) => !address.startsWith('http://marrovek.localhost/'))).toEqual([]);
});
