/*
 * Compares the time `unpackArchive` takes for a large archive with that of the `tar` command for
 * the same one. The archive is made once, of one big file and many small ones; then both unpack it
 * in turns, each into a new empty folder. Making and removing that folder stays outside the
 * measured time.
 */
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { unpackArchive } from '#local-api/downloads/unpack-archive.ts';
import { median, type Figure } from './parts/figure.ts';

const ROUNDS = 5;
const MOST = 2.5;
const PROGRAM_BYTES = 250 * 1024 * 1024;
const FILES = 500;

/** An agent that the application installs is one large program with a few hundred small files. */
export async function measure(): Promise<Figure> {
  const folder = mkdtempSync(path.join(tmpdir(), 'marrovek-bench-'));
  const content = path.join(folder, 'package');
  mkdirSync(content);
  // Half of it can be compressed, as in a program.
  const part = Buffer.concat([randomBytes(32 * 1024), Buffer.alloc(32 * 1024)]);
  // The 64 KB part is repeated 4,000 times. Its random half stays incompressible, because gzip
  // looks back only 32 KB and the previous copy lies 64 KB away. With 500 files of 64 KB, this
  // makes about 281 MB, counted in units of 1024 × 1024 bytes.
  writeFileSync(path.join(content, 'program'), Buffer.alloc(PROGRAM_BYTES, part));
  for (let index = 0; index < FILES; index += 1) writeFileSync(path.join(content, `file-${index}`), part);
  const archive = path.join(folder, 'agent.tgz');
  execFileSync('tar', ['czf', archive, '-C', folder, 'package']);
  rmSync(content, { recursive: true });

  const ours: number[] = [];
  const bare: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const target = path.join(folder, 'target');
    mkdirSync(target);
    const started = performance.now();
    // Nothing aborts this signal; the call just takes one.
    await unpackArchive(archive, target, new AbortController().signal);
    ours.push(performance.now() - started);
    rmSync(target, { recursive: true });

    mkdirSync(target);
    const called = performance.now();
    execFileSync('tar', ['xzf', archive, '-C', target]);
    bare.push(performance.now() - called);
    rmSync(target, { recursive: true });
  }
  rmSync(folder, { recursive: true });
  const [value, limit] = [median(ours), median(bare)];
  return {
    name: 'Unpacking an agent of 280 MB',
    unit: 'ms',
    value,
    limit: { value: limit, of: 'tar xzf' },
    wanted: { text: `at most ${MOST} times`, reached: value <= MOST * limit },
  };
}
