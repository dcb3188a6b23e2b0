import { spawnSync } from 'node:child_process';
import { globSync } from 'node:fs';
import path from 'node:path';
import type { Figure } from '../bench/parts/figure.ts';
import { buildIsCurrent } from './sources.mjs';

if (!buildIsCurrent()) {
  const { status } = spawnSync(process.execPath, ['scripts/build.ts'], { stdio: 'inherit' });
  if (status !== 0) process.exit(1);
}

// `npm run bench -- paint` measures only what has "paint" in its file name.
const [word = ''] = process.argv.slice(2);
for (const file of globSync('bench/*.ts').toSorted()) {
  if (!path.basename(file).includes(word)) continue;
  const { measure }: { measure(): Promise<Figure | readonly Figure[]> } = await import(path.resolve(file));
  for (const { name, unit, value, limit, wanted } of [await measure()].flat()) {
    const figures = `${format(value)} ${unit}; ${limit.of} ${format(limit.value)} ${unit}; ratio ${format(value / limit.value)}`;
    console.log(`${wanted.reached ? 'ok  ' : 'SLOW'} ${name} ${figures}; wanted ${wanted.text}`);
    if (!wanted.reached) process.exitCode = 1;
  }
}
process.exit();

function format(value: number): string {
  return value.toPrecision(3);
}
