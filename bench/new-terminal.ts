/*
 * Opens terminals one by one and times each until its prompt appears, in turns with the start of
 * an empty Node program, which tells how fast the machine is at that moment. The medians of both
 * are compared.
 */
import { spawnSync } from 'node:child_process';
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { startTestTerminals } from '../main/terminals/test-terminals.ts';
import { median, type Figure } from './parts/figure.ts';

const MOST = 2.5;
const ROUNDS = 15;

/** From the wish for a terminal to its prompt. */
export async function measure(): Promise<Figure> {
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'marrovek-bench-')));
  // This prompt is the very text that each round waits for below, so the two must stay the same.
  writeFileSync(path.join(folder, '.bash_profile'), 'PS1="ready> "');
  // The path is resolved from the working directory, so the benchmark depends on where it is
  // started.
  const { open, lifecycle } = startTestTerminals(folder, path.resolve('out/utility/terminal.js'));
  const starts: number[] = [];
  const emptyStarts: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const wished = performance.now();
    const { shows, terminal } = await open();
    await shows('ready> ');
    starts.push(performance.now() - wished);
    await lifecycle.close(terminal.execution);

    const started = performance.now();
    // Returns only when the program has ended, so its whole life is in the time.
    spawnSync(process.execPath, ['--eval', '0']);
    emptyStarts.push(performance.now() - started);
  }
  rmSync(folder, { recursive: true, force: true });
  const [value, limit] = [median(starts), median(emptyStarts)];
  return {
    name: 'A new terminal to its prompt',
    unit: 'ms',
    value,
    limit: { value: limit, of: 'an empty program' },
    wanted: { text: `at most ${MOST} times`, reached: value <= MOST * limit },
  };
}
