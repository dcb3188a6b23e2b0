/*
 * Measures how long a flooding program lives on after Ctrl+C typed into its terminal, against the
 * same program stopped by SIGINT sent straight to its process. Each round starts the flood twice,
 * once per way of stopping, and takes the process number from the text on the screen. The median
 * of the keys is judged by a fixed limit; that of the signals is only shown beside it.
 */
import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setImmediate as nextTurn, setTimeout as delay } from 'node:timers/promises';
import { isAlive } from '#local-api/programs/is-alive.ts';
import { startTestTerminals } from '../main/terminals/test-terminals.ts';
import { median, type Figure } from './parts/figure.ts';

const MOST_MS = 100;
const ROUNDS = 10;

/** Ctrl+C while a program writes as fast as it can, in a terminal from which 6,000 lines have scrolled away. */
export async function measure(): Promise<Figure> {
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'marrovek-bench-')));
  const { open, service } = startTestTerminals(folder, path.resolve('out/utility/terminal.js'));
  const { type, shows, text } = await open();
  await type('seq 7000\r');
  const keys: number[] = [];
  const signals: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    for (const [times, stop] of [
      [keys, () => type('\x03')],
      [signals, (pid: number) => process.kill(pid, 'SIGINT')],
    ] as const) {
      const mark = `${round}-${times === keys ? 'key' : 'signal'}`;
      // `exec` lets `yes` take over the process number that `$$` printed. The quotes split the
      // mark in the typed command, so `-0-key>` appears in the output alone and not in the echo of
      // the command.
      await type(`sh -c 'echo "<$$"-${mark}">"; exec yes'\r`);
      await shows(`-${mark}>`);
      const pid = Number(new RegExp(`<(\\d+)-${mark}>`).exec(text())![1]);
      await delay(300);
      const stopped = performance.now();
      void stop(pid);
      // Polling by turns of the event loop leaves this process free to handle the terminal
      // meanwhile.
      while (isAlive(pid)) await nextTurn();
      times.push(performance.now() - stopped);
    }
  }
  await service.closeAll();
  rmSync(folder, { recursive: true, force: true });
  const value = median(keys);
  return {
    name: 'Ctrl+C to the end of a flood of output',
    unit: 'ms',
    value,
    limit: { value: median(signals), of: 'a bare signal' },
    wanted: { text: `at most ${MOST_MS} ms`, reached: value <= MOST_MS },
  };
}
