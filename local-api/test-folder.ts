import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { onTestFinished } from 'vitest';

/** An empty folder, by its real path, that is gone after the test. */
export function makeTestFolder(): string {
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'marrovek-test-')));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
  return folder;
}
