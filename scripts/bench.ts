import { spawnSync } from 'node:child_process';
import { globSync } from 'node:fs';
import path from 'node:path';
import { buildIsCurrent } from './sources.mjs';

if (!buildIsCurrent() && !run('scripts/build.ts')) process.exit(1);

// `npm run bench -- paint` measures only what has "paint" in its file name.
const [word = ''] = process.argv.slice(2);
const files = globSync('bench/*.ts').filter((file) => path.basename(file).includes(word));
// Each has a process of its own, so that none pays for what another has left in memory.
const reached = files.toSorted().map((file) => run('bench/parts/print-figures.ts', file));
process.exit(reached.every(Boolean) ? 0 : 1);

function run(...command: readonly string[]): boolean {
  return spawnSync(process.execPath, command, { stdio: 'inherit' }).status === 0;
}
