/*
 * Runs the benchmark file named on the command line, prints a line for each figure and sets a
 * failing exit code if one misses its goal.
 */
import path from 'node:path';
import type { Figure } from './figure.ts';

const [file = ''] = process.argv.slice(2);
const { measure }: { measure(): Promise<Figure | readonly Figure[]> } = await import(path.resolve(file));
for (const { name, unit, value, limit, wanted } of [await measure()].flat()) {
  const ratio = limit.value === 0 ? '' : `; ratio ${format(value / limit.value)}`;
  const figures = `${format(value)} ${unit}; ${limit.of} ${format(limit.value)} ${unit}${ratio}`;
  console.log(`${wanted.reached ? 'ok  ' : 'SLOW'} ${name} ${figures}; wanted ${wanted.text}`);
  if (!wanted.reached) process.exitCode = 1;
}
// Ends the process even if something is still open, and keeps the exit code set above.
process.exit();

function format(value: number): string {
  // 1234.5 becomes 1.23e+3 and then 1230.
  return Number(value.toPrecision(3)).toString();
}
