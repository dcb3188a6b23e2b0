import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { openSharedItems } from './shared-items.ts';

test('what windows have shared outlives application and browser, until that has ended well', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'shared-items-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const restored = () => {
    const items = openSharedItems(folder);
    items.browserBegins();
    return items.listMissing();
  };
  const endBrowser = (type: string) => {
    mkdirSync(path.join(folder, 'Default'), { recursive: true });
    writeFileSync(path.join(folder, 'Default/Preferences'), JSON.stringify({ profile: { exit_type: type } }));
  };
  endBrowser('Normal');
  const items = openSharedItems(folder);
  items.change('draft', 'Sow the beans');
  expect(items.listMissing()).toEqual([]); // another window has the latest from the browser itself
  await expect.poll(restored).toEqual([['draft', 'Sow the beans']]);
  endBrowser('Crashed');
  expect(restored()).toEqual([['draft', 'Sow the beans']]);

  items.change('draft', 'Sow the peas');
  await items.close();
  expect(restored()).toEqual([['draft', 'Sow the peas']]);
  endBrowser('Normal');
  expect(restored()).toEqual([]);

  endBrowser('Crashed'); // as one says for ever that has died once
  items.forget();
  expect(restored()).toEqual([]);
});
