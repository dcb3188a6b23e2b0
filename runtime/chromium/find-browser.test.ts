/*
 * Fills a temporary folder with fake browsers and checks which one `findBrowser` picks from a
 * `PATH` pointing there.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { findBrowser } from './find-browser.ts';

test('a snap is taken only where there is no other browser', () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'browsers-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const put = (place: string) => {
    const program = path.join(folder, place);
    mkdirSync(path.dirname(program), { recursive: true });
    // Empty is enough: the search only asks for a regular file with execute permission.
    writeFileSync(program, '', { mode: 0o755 });
    return program;
  };
  // The snap's folder comes first, as does its name, `chromium`, so only the final sort can prefer
  // Edge.
  const environment = { PATH: `${folder}/snap/bin${path.delimiter}${folder}/bin` };
  const snap = put('snap/bin/chromium');
  expect(findBrowser(environment)).toBe(snap);
  const edge = put('bin/microsoft-edge');
  expect(findBrowser(environment)).toBe(edge);
});
